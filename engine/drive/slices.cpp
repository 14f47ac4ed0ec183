#include "engine/drive/slices.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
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

/// Bytes of an input card, one part after the other.
class PartBytes {
  public:
    /// Room for so many, to be filled.
    char* Room(uint32_t size) {
        if (capacity_ < size) {
            capacity_ = size + size / 8;
            // Written to at once: a system call that meets new memory lets all threads wait for each other.
            bytes_ = std::make_unique<char[]>(capacity_ + CardData::kBehind);
        }
        return bytes_.get();
    }

  private:
    std::unique_ptr<char[]> bytes_;
    uint32_t capacity_ = 0;
};

/// A part of the card, and what has come of it.
struct Slice {
    uint64_t start = 0;
    uint32_t size = 0;
    PartBytes bytes;      // where only the caller's thread can read them
    bool isRead = false;  // whole

    bool isRight = false;
    CardCodes codes;
    enum { kOfInput, kOfOutput, kLosses, kKinds };
    Faults faults[kKinds];
    uint32_t found = 0, built = 0;  // objects
    std::string output;
};

/// One part of the card after the other, as if each were the whole. What it needs for one stays for the next.
class SliceRun {
  public:
    SliceRun(const Run& whole, const RunSettings& settings, const RuleState& rules, const Stages& stages)
        : stages_(stages), run_(whole.map, slots_, settings) {
        slots_.user = this;
        slots_.invalidObjects = [](void* user, int32_t, const NotedObject* first, uint32_t shown, uint32_t count) {
            SliceRun& self = *static_cast<SliceRun*>(user);
            const auto kind = self.run_.status.bInput ? Slice::kOfInput : Slice::kOfOutput;
            self.slice_->faults[kind].Take({first, shown}, count);
        };
        slots_.losses = [](void* user, int32_t, const NotedObject* first, uint32_t shown, uint32_t count) {
            static_cast<SliceRun*>(user)->slice_->faults[Slice::kLosses].Take({first, shown}, count);
        };
        run_.sources = whole.sources;
        run_.rules = std::make_shared<RuleState>(run_, rules);
    }
    SliceRun(const SliceRun&) = delete;
    SliceRun& operator=(const SliceRun&) = delete;

    /// For parts that the thread which works on them can read itself.
    PartBytes bytes;

    /// `input` are the slice's bytes. Whether nothing is wrong that concerns more than single records.
    bool Do(Slice& slice, char* input) {
        bool isRight = false;
        slice_ = &slice;
        for (Faults& some : slice.faults) some = {};
        run_.status.dwObjectsFound = run_.status.dwObjectsBuilt = 0;
        run_.rules->errorTexts.clear();
        try {
            isRight = Build(slice, input);
        } catch (...) {
            // Whoever reads the card as a whole meets it again, and tells.
        }
        slice.found = run_.status.dwObjectsFound;
        slice.built = run_.status.dwObjectsBuilt;
        return isRight;
    }

  private:
    bool Build(Slice& slice, char* bytes) {
        const MapRecord& map = run_.map.file.Maps()[0];
        Card& input = Begin(map.firstInput);
        std::memset(bytes + slice.size, 0, CardData::kBehind);
        input.data.Lend(bytes, slice.size);
        slice.codes.input = Told(input, stages_.validateInput(run_, input));
        if (RunCodeSeverity(slice.codes.input) >= Severity::Error || !EndsRight(input)) return false;
        Card& output = Begin(map.firstOutput);
        output.data.BeginBurst(0);
        slice.codes.output = Told(output, stages_.buildOutput(run_, output));
        slice.output = output.data.Gathered();
        return RunCodeSeverity(slice.codes.output) < Severity::Error && run_.Noted() == kMapCompleted;
    }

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
        if (slice_->codes.input == kMapCompleted) return true;
        if (slice_->codes.input != kMapInContainsErrWarn || !reach || card.consumed != slice_->size) return false;
        for (ObjectRef ref = card.objects.Before(card.root); ref; ref = card.objects.Before(ref)) {
            const Object object = card.objects.Get(ref);
            if (object.End() + *reach < slice_->size) return true;
            if (object.IsInvalid()) return false;
        }
        return true;
    }

    const Stages& stages_;
    MapEnvironment slots_{};
    Slice* slice_ = nullptr;
    Run run_;
};

/// As many as threads work at the same time. The latest used comes first: its memory is still near the processor.
class SliceRuns {
  public:
    template <class Make>
    std::unique_ptr<SliceRun> Take(const Make& make) {
        {
            const std::lock_guard guard(lock_);
            if (!idle_.empty()) {
                std::unique_ptr<SliceRun> run = std::move(idle_.back());
                idle_.pop_back();
                return run;
            }
        }
        return make();
    }
    void GiveBack(std::unique_ptr<SliceRun> run) {
        const std::lock_guard guard(lock_);
        idle_.push_back(std::move(run));
    }

  private:
    std::mutex lock_;
    std::vector<std::unique_ptr<SliceRun>> idle_;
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

    SliceRuns runs;
    bool isRight = true;
    CardCodes codes;
    Faults all[Slice::kKinds];
    DoInOrder<Slice>(
        std::min<size_t>(run.threads, size / SliceSize().slice + 1),
        [&](Slice& slice) {
            if (!cutter.Next(slice.start, slice.size)) return false;
            if (!readsAside)
                slice.isRead = file.ReadAt(slice.start, slice.bytes.Room(slice.size), slice.size) == slice.size;
            return true;
        },
        [&](Slice& slice) {
            auto part = runs.Take([&] { return std::make_unique<SliceRun>(run, settings, *rules, stages); });
            char* const bytes = (readsAside ? part->bytes : slice.bytes).Room(slice.size);
            if (readsAside) slice.isRead = file.ReadAside(slice.start, bytes, slice.size) == slice.size;
            slice.isRight = slice.isRead && part->Do(slice, bytes);
            runs.GiveBack(std::move(part));
        },
        [&](Slice& part) {
            isRight = part.isRight;
            if (!isRight) return false;
            codes.input = static_cast<RunCode>(Graver(codes.input, part.codes.input));
            codes.output = static_cast<RunCode>(Graver(codes.output, part.codes.output));
            for (size_t kind = 0; kind < std::size(all); ++kind)
                all[kind].Add(part.faults[kind],
                              kind == Slice::kOfInput ? static_cast<uint32_t>(part.start) : output.data.Written(),
                              kind == Slice::kLosses);
            output.data.AppendBlock(part.output);
            run.status.bInput = 1;
            run.CountObjects(part.found);
            run.status.bInput = 0;
            run.CountObjects(part.built);
            return true;
        });
    run.status.bInput = 1;
    if (isRight && cutter.IsDone()) {
        const MapEnvironment& slots = run.environment.Slots();
        output.data.Flush();  // who is told looks for the lines
        all[Slice::kOfInput].Tell(run, input, slots.invalidObjects);
        all[Slice::kOfOutput].Tell(run, output, slots.invalidObjects);
        all[Slice::kLosses].Tell(run, output, slots.losses);
        return codes;
    }
    run.status.dwObjectsFound = run.status.dwObjectsBuilt = 0;  // all is counted again
    return std::nullopt;
}

}  // namespace weft::engine
