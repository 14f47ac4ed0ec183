// A compiled map ready to run: the file's content, and what each stage of a run has worked out from it once, so that no
// run has to decode a record, a rule or a program again. Nothing in here changes while instances run, and any number of
// threads may run the same map.

#pragma once

#include <memory>
#include <string>

#include "formats/compiled_map_reader.h"
#include "formats/map_environment.h"

namespace weft::engine {

class InputPlan;   // engine/input: types as the validator needs them
class RulePlan;    // engine/rules: rules as trees, references resolved to steps
class OutputPlan;  // engine/output: item programs and presentations as the builder needs them

class LoadedMap {
  public:
    explicit LoadedMap(CompiledMap file);
    ~LoadedMap();

    const CompiledMap file;
    const std::unique_ptr<const InputPlan> input;
    const std::unique_ptr<const RulePlan> rules;
    const std::unique_ptr<const OutputPlan> output;

    std::string path;
    MessageCallback callback = nullptr;
    ExitHook hook = nullptr;
};

}  // namespace weft::engine
