// What reading works out on its way: it serves all cards of a run, and the next runs of the same instance. Private to
// this folder.
#pragma once

#include "engine/input/record_runs.h"
#include "engine/types/literals_in_force.h"

namespace weft::engine {

class InputState {
  public:
    explicit InputState(const InputPlan& plan) : literals(plan) {}

    LiteralsInForce literals;
    KnownRecords records;
};

}  // namespace weft::engine
