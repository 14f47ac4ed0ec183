#include "engine/drive/slices.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <vector>

#include "engine/base/ordered_work.h"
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

/// The files of a run over one slice.
class SliceFiles {
  public:
    SliceFiles() {
        slots_.user = this;
        slots_.openForReading = [](void* user, const char*, int32_t, int32_t) { return Self(user).Open(kInput); };
        slots_.openForWriting = [](void* user, const char*, int32_t, int32_t) { return Self(user).Open(kOutput); };
        slots_.seek = [](void* user, int32_t file, uint32_t offset, int32_t origin) {
            return static_cast<uint32_t>(
                Self(user).Seek(file, origin ? static_cast<int32_t>(offset) : int64_t{offset}, origin));
        };
        slots_.seek64 = [](void* user, int32_t file, int64_t offset, int32_t origin) {
            return Self(user).Seek(file, offset, origin);
        };
        slots_.read = [](void* user, int32_t, void* buffer, uint32_t size) {
            SliceFiles& self = Self(user);
            const size_t got = std::min<size_t>(size, self.input.size() - std::min(self.at_[0], self.input.size()));
            std::memcpy(buffer, self.input.data() + self.at_[0], got);
            self.at_[0] += got;
            return static_cast<int64_t>(got);
        };
        slots_.write = [](void* user, int32_t, const void* data, uint32_t size) {
            Self(user).output.append(static_cast<const char*>(data), size);
            return int64_t{size};
        };
        slots_.close = [](void*, int32_t, int32_t) { return 0; };
        slots_.rename = [](void*, const char*, const char*, int32_t) { return 0; };
        slots_.remove = [](void*, const char*, int32_t) { return 0; };
        slots_.cardDone = [](void* user, int32_t file, uint32_t, uint32_t, uint16_t code) {
            (file == kInput ? Self(user).codes.input : Self(user).codes.output) = static_cast<RunCode>(code);
            return 1;
        };
        slots_.burstDone = [](void*, uint16_t, uint16_t) { return uint16_t{0}; };
        slots_.invalidObjects = [](void* user, int32_t file, const NotedObject* first, uint32_t shown, uint32_t count) {
            Self(user).faults[file == kInput ? kOfInput : kOfOutput].Take({first, shown}, count);
        };
        slots_.losses = [](void* user, int32_t, const NotedObject* first, uint32_t shown, uint32_t count) {
            Self(user).faults[kLosses].Take({first, shown}, count);
        };
    }
    SliceFiles(const SliceFiles&) = delete;
    SliceFiles& operator=(const SliceFiles&) = delete;

    MapEnvironment& Slots() { return slots_; }

    static SliceFiles& Self(void* user) { return *static_cast<SliceFiles*>(user); }

    std::string input, output;
    CardCodes codes;
    enum { kOfInput, kOfOutput, kLosses, kKinds };
    Faults faults[kKinds];
    bool endsRight = false;

  private:
    static constexpr int32_t kInput = 1, kOutput = 2;

    int32_t Open(int32_t file) {
        at_[file - 1] = 0;
        if (file == kOutput) output.clear();
        return file;
    }
    int64_t Seek(int32_t file, int64_t offset, int32_t origin) {
        size_t& at = at_[file - 1];
        const size_t size = file == kInput ? input.size() : output.size();
        at = static_cast<size_t>(offset + (origin == ENV_SEEK_START     ? 0
                                           : origin == ENV_SEEK_CURRENT ? static_cast<int64_t>(at)
                                                                        : static_cast<int64_t>(size)));
        return static_cast<int64_t>(at);
    }

    MapEnvironment slots_{};
    size_t at_[2] = {};
};

struct Slice {
    SliceFiles files;
    RunCode code = kMapCompleted;
    uint32_t found = 0, built = 0;
};

/// Whether the next slice begins with a record for certain: nothing in the last bytes of this one is wrong.
bool EndsRight(Card& card, uint32_t reach) {
    const uint32_t size = card.data.Size();
    if (card.consumed != size) return false;
    for (ObjectRef ref = card.objects.Before(card.root); ref; ref = card.objects.Before(ref)) {
        const Object object = card.objects.Get(ref);
        if (object.End() + reach < size) return true;
        if (object.IsInvalid()) return false;
    }
    return true;
}

RunCode ValidateSlice(Run& run, Card& card) {
    const RunCode code = ValidateInput(run, card);
    const std::optional<uint32_t> reach = run.map.output->Slices().Reach();
    SliceFiles::Self(run.environment.Slots().user).endsRight =
        code == kMapCompleted || (code == kMapInContainsErrWarn && reach && EndsRight(card, *reach));
    return code;
}

/// For trials WEFT_SLICE says how large slices are, and then small cards are cut too.
struct SliceSize {
    SliceSize() {
        const char* const text = std::getenv("WEFT_SLICE");
        if (!text) return;
        slice = std::max<uint32_t>(static_cast<uint32_t>(std::strtoul(text, nullptr, 10)), 1);
        leastCard = 1;
    }

    uint32_t slice = 256 * 1024;
    uint32_t leastCard = 4 * 1024 * 1024;
};

}  // namespace

bool WantsSlices(const Run& run) {
    const MapRecord& map = run.map.file.Maps()[0];
    const CardSource& source = run.sources[map.firstInput];
    const RunSettings& settings = run.settings;
    return run.threads > 1 && run.map.output->Slices().IsUsable() && run.PassesRows() && !settings.trace.summary &&
           settings.stopOnError == 0 && !source.inBursts && !source.reusesWorkFile &&
           !run.map.file.Cards()[map.firstInput].usesGetAndSet && !run.sources[map.firstOutput].appendsToTarget;
}

std::optional<CardCodes> BuildInSlices(Run& run, const Stages& stages, Card& input) {
    if (input.data.Size() < SliceSize().leastCard) return std::nullopt;
    Card& output = run.Open(run.map.file.Maps()[0].firstOutput);
    const SlicePlan& plan = run.map.output->Slices();
    const uint32_t sliceSize = SliceSize().slice;
    RunSettings settings = run.settings;
    settings.workPrefix.clear();
    settings.isPart = true;
    const uint64_t size = input.data.Size();
    const std::shared_ptr<RuleState> rules = run.rules ? run.rules : std::make_shared<RuleState>(run);

    constexpr size_t kLongestRecord = 64;  // in slices: a card without any record in sight must not fill the memory
    uint64_t next = 0;
    std::string rest;
    bool isRight = true, hasRecords = true;
    CardCodes codes;
    Faults all[SliceFiles::kKinds];
    uint32_t done = 0;  // bytes of the slices that were taken
    DoInOrder<Slice>(
        run.threads,
        [&](Slice& slice) {
            std::string& data = slice.files.input;
            data = rest;
            if (next >= size && rest.empty()) return false;
            while (next < size) {
                const size_t before = data.size();
                data.resize(before + sliceSize);
                data.resize(before + input.data.Read(next, data.data() + before, sliceSize));
                if (data.size() == before) break;
                next += data.size() - before;
                const size_t start = next < size ? plan.LastStart(data) : data.size();
                hasRecords = start != 0 || data.size() < kLongestRecord * sliceSize;
                if (!hasRecords) return false;
                if (start == 0) continue;
                rest = data.substr(start);
                data.resize(start);
                return true;
            }
            rest.clear();
            return !data.empty();
        },
        [&](Slice& slice) {
            for (Faults& faults : slice.files.faults) faults = {};
            Run part(run.map, slice.files.Slots(), settings);
            part.rules = std::make_shared<RuleState>(part, *rules);
            slice.code = Drive(part, {ValidateSlice, stages.buildOutput});
            slice.found = part.status.dwObjectsFound;
            slice.built = part.status.dwObjectsBuilt;
        },
        [&](Slice& slice) {
            const CardCodes& own = slice.files.codes;
            isRight = slice.files.endsRight && slice.code == Graver(own.input, own.output) &&
                      RunCodeSeverity(slice.code) < Severity::Error;
            if (!isRight) return false;
            codes.input = static_cast<RunCode>(Graver(codes.input, own.input));
            codes.output = static_cast<RunCode>(Graver(codes.output, own.output));
            for (size_t kind = 0; kind < std::size(all); ++kind)
                all[kind].Add(slice.files.faults[kind], kind == SliceFiles::kOfInput ? done : output.data.Written(),
                              kind == SliceFiles::kLosses);
            done += static_cast<uint32_t>(slice.files.input.size());
            output.data.Append(slice.files.output);
            run.status.bInput = 1;
            run.CountObjects(slice.found);
            run.status.bInput = 0;
            run.CountObjects(slice.built);
            return true;
        });
    run.status.bInput = 1;
    isRight = isRight && hasRecords;
    if (isRight) {
        const MapEnvironment& slots = run.environment.Slots();
        output.data.Flush();  // who is told looks for the lines
        all[SliceFiles::kOfInput].Tell(run, input, slots.invalidObjects);
        all[SliceFiles::kOfOutput].Tell(run, output, slots.invalidObjects);
        all[SliceFiles::kLosses].Tell(run, output, slots.losses);
        return codes;
    }
    run.status.dwObjectsFound = run.status.dwObjectsBuilt = 0;  // all is counted again
    return std::nullopt;
}

}  // namespace weft::engine
