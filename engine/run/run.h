// One run of a map, and everything that belongs to it. The stages get it by reference and keep their own state in it:
//
//     ValidateInput(run, card)     engine/input     card data become objects
//     run.rules                    engine/rules     expressions over objects become values
//     BuildOutput(run, card)       engine/output    item programs place values in the card
//     run.trace                    engine/report    what happened, as text
//
// The run driver (run_driver.h) calls them card by card and burst by burst. A test of one stage does without it:
//
//     test::MemoryEnvironment files;
//     files["in.txt"] = "A1,miller\n";
//     LoadedMap map(CompiledMap(builder.Build()));
//     map.input = PlanInput(map);
//     map.sources[0].resource = "in.txt";
//     Run run(map, files.Slots());
//     Card& card = run.Open(0);
//     EXPECT_EQ(ValidateInput(run, card), kMapCompleted);

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/abort.h"
#include "engine/base/arena.h"
#include "engine/base/environment.h"
#include "engine/base/settings.h"
#include "engine/engine.h"
#include "engine/map/loaded_map.h"
#include "engine/report/profiler.h"
#include "engine/report/trace.h"
#include "engine/values/charset.h"
#include "engine/workspace/card.h"
#include "engine/workspace/page_pool.h"
#include "formats/calls/map_status.h"
#include "formats/run_codes.h"
#include "host/threads.h"

namespace weft::engine {

// What a stage keeps from one call to the next. Each defines its own class in its own folder and makes it when it is
// first needed: if (!run.output) run.output = std::make_shared<OutputState>(run);
class RuleState;
class FunctionState;
class OutputState;
class Debugger;
class Services;

class InputState;
class LiteralsInForce;

/// What stages have worked out for the map's types alone. The next run of the same instance goes on with it.
struct KeptStates {
    std::shared_ptr<const InputPlan> plan;  ///< that all is made of
    std::shared_ptr<InputState> input;
    std::shared_ptr<LiteralsInForce> output;  ///< see OutputState
};

/// What outlives the run; both missing in tests of a stage.
struct RunOwner {
    InstanceContext* instance = nullptr;
    std::shared_ptr<Services> services;
};

class Run {
  public:
    Run(const LoadedMap& loadedMap, MapEnvironment& slots, RunSettings runSettings = {}, RunOwner owner = {});
    ~Run();
    Run(const Run&) = delete;
    Run& operator=(const Run&) = delete;

    const LoadedMap& map;
    const RunSettings settings;
    const size_t threads;             ///< that work on one card
    InstanceContext* const instance;  ///< what hooks of the caller get to see

    Environment environment;
    MAPSTATUS status{};
    TextState texts;
    Arena arena;
    Trace trace{{map, settings.trace, status, environment, arena}};
    Profiler* profiler = nullptr;        ///< null unless the run is profiled; see ProfiledCall
    Debugger* debugger = nullptr;        ///< null unless the run is debugged (engine/rules/debugger.h)
    std::shared_ptr<Services> services;  ///< what exits inside the map may call; see ServicesOf

    PagePool pages;
    /// By card index, the compiled map's own cards only: those of called maps have none, their objects lie in these.
    /// Null until a card is opened. Runs for slices of a card share the others (engine/drive/slices.h).
    ById<CardId, std::shared_ptr<Card>> cards;
    ById<CardId, CardSource> sources;  ///< what the cards are opened with

    EnvironmentFile handleInFile;  ///< opened by the HANDLEIN function; closed and removed when the run ends

    KeptStates kept;
    std::shared_ptr<RuleState> rules;
    std::shared_ptr<FunctionState> functions;
    std::shared_ptr<OutputState> output;

    /// Opens a card's source or target and makes room for its objects. Aborts with kMapOpenInputFailed or
    /// kMapOpenOutputFailed when the caller cannot open it.
    Card& Open(CardId cardIndex);

    /// A warning or error that does not end the run at once. The gravest one becomes the run's result.
    void Note(RunCode code) { noted_ = static_cast<RunCode>(Graver(noted_, code)); }
    RunCode Noted() const { return noted_; }

    /// For every object found or built: counts it, and asks the caller now and then whether to go on. Aborts if not.
    /// `text` tells people what takes so long.
    void CountObject(const char* text = nullptr) {
        ++(status.bInput ? status.dwObjectsFound : status.dwObjectsBuilt);
        CountStep(text);
    }
    void CountObjects(uint32_t count, const char* text = nullptr) {
        uint32_t& total = status.bInput ? status.dwObjectsFound : status.dwObjectsBuilt;
        while (count >= untilStatusCall_ && untilStatusCall_ != 0) {
            total += untilStatusCall_;
            count -= untilStatusCall_;
            CallStatus(text);
        }
        total += count;
        untilStatusCall_ -= count;
    }
    /// For steps that find no object, when there may be many of them.
    void CountStep(const char* text = nullptr) {
        if (--untilStatusCall_ == 0) CallStatus(text);
    }
    /// For whoever is busy with one object for long: asks when a moment has passed since the last time.
    void CountTime() {
        constexpr std::chrono::milliseconds kMoment(100);
        const auto now = std::chrono::steady_clock::now();
        if (now - lastTimeCall_ < kMoment) return;
        lastTimeCall_ = now;
        CallStatus();
    }
    /// For those who call themselves as often as data or rules want: ends the run before their stack does. `local` is
    /// on it.
    void CheckStack(const void* local) const {
        if (stackEnd_.IsNear(local)) [[unlikely]]
            Abort(kMapNoMemory, "Data or rules lie deeper in themselves than the stack of the thread reaches");
    }
    /// Asks at once.
    void CallStatus(const char* text = nullptr);
    /// The same, but the answer is the caller's business: false to stop.
    bool TellStatus(const char* text = nullptr);
    void BeginPhase(bool input);

    /// Whether plain records may be read and written the short ways (engine/input/record_runs.h, flat_reader.h,
    /// engine/output/row_plan.h, engine/drive/slices.h). They give the same bytes as the long way, but nobody can watch
    /// them: a trace, a profile or a debugger turns all of them off.
    bool TakesFastWays() const { return !isTraced_ && !profiler && !debugger; }
    /// Whether searches and series keep what they have found. Whoever watches a run should not wait for it longer, so
    /// only a switch for trials turns that off.
    bool TakesIndexes() const { return takesIndexes_; }
    /// ... and records may be objects without parts (engine/output/row_plan.h).
    bool PassesRows() const { return TakesFastWays() && !settings.auditLogOpen && !settings.keepsWorkFiles; }

    /// Ends the run with kMapFailFunction and a text for its caller.
    [[noreturn]] void Fail(std::string text);
    const std::string& FailText() const { return failText_; }

    /// Foreign code stands between a callback and the run driver, so no exception may pass: a callback keeps the abort
    /// and fails, and whoever called the foreign code raises it again when that has returned.
    void Hold(const RunAbort& abort) {
        if (!held_) held_ = abort;
    }
    bool HoldsAbort() const { return held_.has_value(); }
    void Rethrow() {
        if (held_) throw *std::exchange(held_, std::nullopt);
    }

  private:
    const bool isTraced_;
    const bool takesIndexes_;
    StackEnd stackEnd_;  ///< of the thread that works in this phase
    RunCode noted_ = kMapCompleted;
    uint32_t untilStatusCall_ = MAPSTATUS_INPUT_INTERVAL;
    std::chrono::steady_clock::time_point lastTimeCall_ = std::chrono::steady_clock::now();
    std::string failText_;
    std::optional<RunAbort> held_;
};

}  // namespace weft::engine
