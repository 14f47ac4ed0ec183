// Building that leaves nothing behind: it only shows whether there is something to build. Private to this folder.

#pragma once

#include "engine/output/output_state.h"
#include "host/remarks.h"

namespace weft::engine {

/// What is built while it lives goes into cards aside. Nobody hears of it, and what it has learned is forgotten.
class Trial {
  public:
    Trial(Run& run, OutputState& state)
        : run_(run),
          state_(state),
          cards_(state.cards),
          silence_(run.trace),
          debugger_(std::exchange(run.debugger, nullptr)),
          profiler_(std::exchange(run.profiler, nullptr)),
          objects_(run.status.dwObjectsBuilt),
          losses_(std::exchange(state.losses, {})),
          literals_(state.literals.Save()) {
        state.isTrial = true;
        state.literals.BeginScope();
    }
    ~Trial() {
        state_.isTrial = false;
        state_.literals.Undo(literals_);
        state_.losses = std::move(losses_);
        run_.status.dwObjectsBuilt = objects_;
        run_.profiler = profiler_;
        run_.debugger = debugger_;
    }
    Trial(const Trial&) = delete;
    Trial& operator=(const Trial&) = delete;

  private:
    Run& run_;
    OutputState& state_;
    const CalledCards::Scope cards_;
    const Trace::Silence silence_;
    const RemarksOfThread deaf_{nullptr};
    Debugger* const debugger_;
    Profiler* const profiler_;
    const uint32_t objects_;
    Losses losses_;
    const LiteralsInForce::State literals_;
};

}  // namespace weft::engine
