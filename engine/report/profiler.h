// Times the functions and cards of a run, and writes a report when the run instance is freed.
//
//     ProfiledCall call(run.profiler, code, type);     // in the evaluator, for every function
//
// Costs one test of a pointer while nobody profiles. A map that a rule of a profiled run starts on the same thread is
// profiled with it.

#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/environment.h"
#include "engine/base/settings.h"
#include "formats/record_ids.h"

namespace weft::engine {

class LoadedMap;

/// Beside the opcodes of functions.
enum ProfileCode : uint16_t { kProfileValidation = 255, kProfileBuilding = 256 };

class Profiler {
  public:
    /// Entries that do not fit into memory go to a file behind `workPrefix`; without one they all stay.
    Profiler(ProfileOptions options, std::string workPrefix);
    ~Profiler();
    Profiler(const Profiler&) = delete;
    Profiler& operator=(const Profiler&) = delete;

    /// For the length of one run: whose types the calls are about. The outermost one lends its environment.
    class RunScope {
      public:
        RunScope(Profiler& profiler, Environment environment, const LoadedMap& map);
        ~RunScope();
        RunScope(const RunScope&) = delete;
        RunScope& operator=(const RunScope&) = delete;

      private:
        Profiler& profiler_;
        const LoadedMap* outerMap_;
        uint16_t outerRun_;
        ById<TypeId, uint32_t> outerTexts_;
    };

    /// The call's number.
    uint32_t Enter(uint16_t code, TypeId type);
    void Leave(uint32_t call);

    /// Tells people what the report is at; an answer of false stops it. The environment must outlive the profiler.
    using Progress = std::function<bool(const char* text)>;
    void WriteReport(Environment environment, const std::string& mapName, const Progress& progress);

  private:
    struct Entry {
        uint32_t text = 0;  // in texts_
        uint32_t iterations = 0;
        uint32_t time = 0;  // ticks of 10 microseconds
        uint16_t depth = 0;
        uint16_t code = 0;
        uint16_t run = 0;  // from 1
        bool building = false;
    };
    struct OpenCall {
        uint32_t number = 0;
        int64_t start = 0;
    };
    struct LateTime {
        uint32_t number = 0;
        uint32_t time = 0;
    };
    class Report;

    int64_t Now() const;
    uint32_t TextOf(uint16_t code, TypeId type);
    void Spill();
    std::string FileName() const { return workPrefix_ + ".prof1"; }
    void OpenAgain();
    /// All entries in their order; false when they could not be read back or `goOn` said no.
    template <class Look, class GoOn>
    bool ForEach(Look&& look, GoOn&& goOn);

    const ProfileOptions options_;
    const std::string workPrefix_;
    std::optional<Environment> environment_;  // of the current run, then of the report

    const LoadedMap* map_ = nullptr;
    uint16_t run_ = 0;
    uint16_t runCount_ = 0;
    bool building_ = false;
    ById<TypeId, uint32_t> textOfType_;  // of the current map; 0 not looked up yet
    std::vector<std::string> texts_;
    std::vector<std::string> mapNames_;  // by run

    std::vector<Entry> entries_;
    uint32_t firstEntry_ = 0;  // number of entries_[0]; those before it are in the file
    std::vector<OpenCall> open_;
    std::vector<LateTime> late_;  // of entries that were in the file when their call ended
    EnvironmentFile file_;
    int64_t spillTime_ = 0;
    bool lost_ = false;  // the file cannot be written: no more entries
};

class ProfiledCall {
  public:
    /// `type` is the one that is being validated or built.
    ProfiledCall(Profiler* profiler, uint16_t code, TypeId type) : profiler_(profiler) {
        if (profiler_) call_ = profiler_->Enter(code, type);
    }
    ~ProfiledCall() {
        if (profiler_) profiler_->Leave(call_);
    }
    ProfiledCall(const ProfiledCall&) = delete;
    ProfiledCall& operator=(const ProfiledCall&) = delete;

  private:
    Profiler* profiler_;
    uint32_t call_ = 0;
};

}  // namespace weft::engine
