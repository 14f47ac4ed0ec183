// A console tool as a shell sees it.
#pragma once

#include <string>
#include <vector>

#include "host/process.h"

namespace weft::test {

struct Outcome {
    int status = -1;
    std::string output;  ///< both streams
};

inline Outcome Start(const std::vector<std::string>& command, const std::string& folder) {
    Outcome outcome;
    outcome.status = RunCommand(command, {.folder = folder, .output = &outcome.output}).value_or(-1);
    return outcome;
}

}  // namespace weft::test
