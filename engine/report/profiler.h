// Times the functions and cards of a run and writes a report when the outermost profiled run instance is freed.
//
//     ProfiledCall call(run.profiler, static_cast<uint16_t>(code), type);     // in the evaluator, for every function
//
// Costs one test of a pointer while nobody profiles.

#pragma once

#include <cstdint>

namespace weft::engine {

class Profiler;

/// Beside the opcodes of functions.
enum ProfileCode : uint16_t { kProfileValidation = 255, kProfileBuilding = 256 };

class ProfiledCall {
  public:
    /// `type` is the one that is being validated or built.
    ProfiledCall(Profiler* profiler, uint16_t code, uint16_t type) : profiler_(profiler) {
        if (profiler_) call_ = Enter(*profiler_, code, type);
    }
    ~ProfiledCall() {
        if (profiler_) Leave(*profiler_, call_);
    }
    ProfiledCall(const ProfiledCall&) = delete;
    ProfiledCall& operator=(const ProfiledCall&) = delete;

  private:
    static uint32_t Enter(Profiler& profiler, uint16_t code, uint16_t type);
    static void Leave(Profiler& profiler, uint32_t call);

    Profiler* profiler_;
    uint32_t call_ = 0;
};

}  // namespace weft::engine
