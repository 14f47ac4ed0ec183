#include "engine/drive/slices.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <vector>

#include "engine/base/ordered_work.h"
#include "engine/drive/invalid_objects.h"
#include "engine/input/validator.h"
#include "engine/output/output_plan.h"
#include "engine/rules/state.h"

namespace weft::engine {
namespace {

/// What is wrong in a card, gathered from its slices.
struct Faults {
    struct Fault {
        uint32_t offset;
        std::string text;
    };

    /// `isOnce`: the same text is told of one place only.
    void Add(const Faults& more, uint32_t offset, bool isOnce) {
        for (const Fault& fault : more.first) {
            const bool isTold = isOnce && std::ranges::find(first, fault.text, &Fault::text) != first.end();
            if (first.size() < kMost && !isTold) first.push_back({fault.offset + offset, fault.text});
        }
        count += more.count;
    }
    void Take(std::span<const NotedObject> some, uint32_t ofHowMany) {
        for (const NotedObject& object : some) first.push_back({object.dwOffset, object.lpszText});
        count += ofHowMany;
    }
    void Tell(Run& run, Card& card, decltype(MapEnvironment::losses) tell) const {
        if (count == 0 || !tell) return;
        std::vector<NotedObject> shown;
        for (const Fault& fault : first) shown.push_back({fault.offset, fault.text.c_str()});
        tell(run.environment.Slots().user, card.data.File().Handle(), shown.data(), static_cast<uint32_t>(shown.size()),
             count);
    }

    static constexpr size_t kMost = 5;
    std::vector<Fault> first;
    uint32_t count = 0;
};

/// One part of the card after the other, as if each were the whole. What it needs for one stays for the next.
class SliceRun {
  public:
    SliceRun(const Run& whole, const RunSettings& settings, const RuleState& rules, const Stages& stages)
        : stages_(stages), run_(whole.map, slots_, settings) {
        slots_.user = this;
        slots_.invalidObjects = [](void* user, int32_t, const NotedObject* first, uint32_t shown, uint32_t count) {
            SliceRun& self = *static_cast<SliceRun*>(user);
            self.faults[self.run_.status.bInput ? kOfInput : kOfOutput].Take({first, shown}, count);
        };
        slots_.losses = [](void* user, int32_t, const NotedObject* first, uint32_t shown, uint32_t count) {
            static_cast<SliceRun*>(user)->faults[kLosses].Take({first, shown}, count);
        };
        run_.sources = whole.sources;
        run_.rules = std::make_shared<RuleState>(run_, rules);
    }
    SliceRun(const SliceRun&) = delete;
    SliceRun& operator=(const SliceRun&) = delete;

    /// Room for so many bytes of input, to be filled before Do.
    char* Room(uint32_t size) {
        if (capacity_ < size) {
            capacity_ = size + size / 8;
            input_ = std::make_unique_for_overwrite<char[]>(capacity_ + CardData::kBehind);
        }
        size_ = size;
        return input_.get();
    }
    /// `isRead`: the room was filled.
    void Do(bool isRead) {
        const MapRecord& map = run_.map.file.Maps()[0];
        run_.status.dwObjectsFound = run_.status.dwObjectsBuilt = 0;
        run_.rules->errorTexts.clear();
        for (Faults& some : faults) some = {};
        isRight = false;
        if (!isRead) return;
        try {
            Card& input = Begin(map.firstInput);
            std::memset(input_.get() + size_, 0, CardData::kBehind);
            input.data.Lend(input_.get(), size_);
            codes.input = Told(input, stages_.validateInput(run_, input));
            if (RunCodeSeverity(codes.input) >= Severity::Error || !EndsRight(input)) return;
            Card& output = Begin(map.firstOutput);
            output.data.BeginBurst(0);
            codes.output = Told(output, stages_.buildOutput(run_, output));
            isRight = RunCodeSeverity(codes.output) < Severity::Error && run_.Noted() == kMapCompleted;
        } catch (...) {
            // Whoever reads the card as a whole meets it again, and tells.
        }
    }

    uint32_t Found() const { return run_.status.dwObjectsFound; }
    uint32_t Built() const { return run_.status.dwObjectsBuilt; }
    std::string_view Output() const { return run_.cards[run_.map.file.Maps()[0].firstOutput]->data.Gathered(); }

    // Of the latest part.
    bool isRight = false;
    CardCodes codes;
    enum { kOfInput, kOfOutput, kLosses, kKinds };
    Faults faults[kKinds];

  private:
    Card& Begin(uint16_t index) {
        std::unique_ptr<Card>& card = run_.cards[index];
        const CardRecord& record = run_.map.file.Cards()[index];
        run_.BeginPhase(record.IsInput());
        if (!card) {
            card = std::make_unique<Card>(index, record, run_.pages, run_.map.file.Types().size(),
                                          CardObjects::OpenWorkFile());
            card->number = 1;
            card->source = run_.sources[index];
        }
        card->objects.Clear();
        card->root = {};
        return *card;
    }
    RunCode Told(Card& card, RunCode code) {
        if (code != kMapCompleted) TellInvalidObjects(run_, card);
        return code;
    }
    /// Whether the next slice begins with a record for certain: nothing in the last bytes of this one is wrong.
    bool EndsRight(Card& card) const {
        const std::optional<uint32_t> reach = run_.map.output->Slices().Reach();
        if (codes.input == kMapCompleted) return true;
        if (codes.input != kMapInContainsErrWarn || !reach || card.consumed != size_) return false;
        for (ObjectRef ref = card.objects.Before(card.root); ref; ref = card.objects.Before(ref)) {
            const Object object = card.objects.Get(ref);
            if (object.End() + *reach < size_) return true;
            if (object.IsInvalid()) return false;
        }
        return true;
    }

    const Stages& stages_;
    MapEnvironment slots_{};
    std::unique_ptr<char[]> input_;
    uint32_t size_ = 0, capacity_ = 0;
    Run run_;
};

struct Slice {
    uint64_t start = 0;
    uint32_t size = 0;
    bool isRead = false;            // whole
    std::unique_ptr<SliceRun> run;  // made by the first thread that needs it
};

/// For trials WEFT_SLICE says how large slices are, and then small cards are cut too.
struct SliceSize {
    SliceSize() {
        const char* const text = std::getenv("WEFT_SLICE");
        if (!text) return;
        slice = std::max<uint32_t>(static_cast<uint32_t>(std::strtoul(text, nullptr, 10)), 1);
        leastCard = 1;
    }

    uint32_t slice = 128 * 1024;
    uint32_t leastCard = 4 * 1024 * 1024;
};

/// Says where the next slice lies: from one record's beginning to another's.
class SliceCutter {
  public:
    SliceCutter(const SlicePlan& plan, EnvironmentFile& file, uint32_t size) : plan_(plan), file_(file), size_(size) {}

    bool IsDone() const { return next_ == size_; }
    /// False at the card's end, and when no record begins for too long: a card without any must not fill the memory.
    bool Next(uint64_t& start, uint32_t& size) {
        constexpr uint64_t kLongestRecord = 2;  // in slices: longer ones take more memory than one thread
        if (IsDone()) return false;
        start = next_;
        const uint64_t least = SliceSize().slice;
        uint64_t end = size_;
        for (uint64_t wanted = least; start + wanted < size_; wanted *= 2) {
            if (wanted > kLongestRecord * least) return false;
            if (const uint64_t found = LastStart(start, start + wanted)) {
                end = found;
                break;
            }
        }
        next_ = end;
        size = static_cast<uint32_t>(end - start);
        return true;
    }

  private:
    /// Between the two, looked for from behind; 0 when no record begins there.
    uint64_t LastStart(uint64_t start, uint64_t end) {
        constexpr uint64_t kLook = 4096;
        for (uint64_t look = kLook;; look *= 8) {
            const uint64_t from = end - std::min(look, end - start);
            text_.resize(end - from);
            if (file_.ReadAt(from, text_.data(), static_cast<uint32_t>(text_.size())) != int64_t(text_.size()))
                return 0;
            if (const size_t at = plan_.LastStart(text_)) return from + at;
            if (from == start) return 0;
        }
    }

    const SlicePlan& plan_;
    EnvironmentFile& file_;
    const uint64_t size_;
    uint64_t next_ = 0;
    std::string text_;
};

}  // namespace

bool WantsSlices(const Run& run) {
    const MapRecord& map = run.map.file.Maps()[0];
    const CardSource& source = run.sources[map.firstInput];
    const RunSettings& settings = run.settings;
    const SlicePlan& plan = run.map.output->Slices();
    // One thread gains less by them than it loses where a wrong record makes it begin anew.
    const bool isWorthIt = run.threads > 1 || plan.Reach();
    return isWorthIt && plan.IsUsable() && run.PassesRows() && !settings.trace.summary && settings.stopOnError == 0 &&
           !source.inBursts && !source.reusesWorkFile && !run.map.file.Cards()[map.firstInput].usesGetAndSet &&
           !run.sources[map.firstOutput].appendsToTarget;
}

std::optional<CardCodes> BuildInSlices(Run& run, const Stages& stages, Card& input) {
    const uint32_t size = input.data.Size();
    if (size < SliceSize().leastCard) return std::nullopt;
    Card& output = run.Open(run.map.file.Maps()[0].firstOutput);
    RunSettings settings = run.settings;
    settings.workPrefix.clear();
    settings.isPart = true;
    const std::shared_ptr<RuleState> rules = run.rules ? run.rules : std::make_shared<RuleState>(run);
    EnvironmentFile& file = input.data.File();
    SliceCutter cutter(run.map.output->Slices(), file, size);
    char first = 0;
    const bool readsAside = file.ReadAside(0, &first, 1) == 1;  // then whoever works on a slice reads it, too

    const auto runOf = [&](Slice& slice) -> SliceRun& {
        if (!slice.run) slice.run = std::make_unique<SliceRun>(run, settings, *rules, stages);
        return *slice.run;
    };
    bool isRight = true;
    CardCodes codes;
    Faults all[SliceRun::kKinds];
    DoInOrder<Slice>(
        std::min<size_t>(run.threads, size / SliceSize().slice + 1),
        [&](Slice& slice) {
            if (!cutter.Next(slice.start, slice.size)) return false;
            if (!readsAside)
                slice.isRead = file.ReadAt(slice.start, runOf(slice).Room(slice.size), slice.size) == slice.size;
            return true;
        },
        [&](Slice& slice) {
            SliceRun& part = runOf(slice);
            if (readsAside) slice.isRead = file.ReadAside(slice.start, part.Room(slice.size), slice.size) == slice.size;
            part.Do(slice.isRead);
        },
        [&](Slice& slice) {
            const SliceRun& part = *slice.run;
            isRight = part.isRight;
            if (!isRight) return false;
            codes.input = static_cast<RunCode>(Graver(codes.input, part.codes.input));
            codes.output = static_cast<RunCode>(Graver(codes.output, part.codes.output));
            for (size_t kind = 0; kind < std::size(all); ++kind)
                all[kind].Add(part.faults[kind],
                              kind == SliceRun::kOfInput ? static_cast<uint32_t>(slice.start) : output.data.Written(),
                              kind == SliceRun::kLosses);
            output.data.AppendBlock(part.Output());
            run.status.bInput = 1;
            run.CountObjects(part.Found());
            run.status.bInput = 0;
            run.CountObjects(part.Built());
            return true;
        });
    run.status.bInput = 1;
    if (isRight && cutter.IsDone()) {
        const MapEnvironment& slots = run.environment.Slots();
        output.data.Flush();  // who is told looks for the lines
        all[SliceRun::kOfInput].Tell(run, input, slots.invalidObjects);
        all[SliceRun::kOfOutput].Tell(run, output, slots.invalidObjects);
        all[SliceRun::kLosses].Tell(run, output, slots.losses);
        return codes;
    }
    run.status.dwObjectsFound = run.status.dwObjectsBuilt = 0;  // all is counted again
    return std::nullopt;
}

}  // namespace weft::engine
