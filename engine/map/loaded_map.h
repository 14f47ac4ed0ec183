// A compiled map ready to run: the file's content, and what each stage of a run has worked out from it once, so that no
// run has to decode a record, a rule or a program again. Nothing in here changes while instances run, and any number of
// threads may run the same map.
//
//     LoadedMap map(CompiledMap(std::move(bytes)));
//     map.MakePlans();

#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/card_source.h"
#include "engine/base/settings.h"
#include "engine/map/text_sets.h"
#include "formats/calls/debug_session.h"
#include "formats/calls/map_environment.h"
#include "formats/compiled_map_reader.h"
#include "host/threads.h"

namespace weft::engine {

class InputPlan;    // engine/types: types as the validator needs them
class RulePlan;     // engine/rules: rules as trees, references resolved to steps
class OutputTypes;  // engine/types: types as the builder needs them
class OutputPlan;   // engine/output: item programs, and which short ways they may take

/// What is recorded of an input card's objects of a type that is a plain record; see engine/output/row_plan.h.
enum class RowUse : uint8_t {
    None,  ///< the object with all in it
    Also,  ///< the record is marked as a row: its parts are there for those who look for them
    Only,  ///< the row alone, as nobody asks for its parts
};

class LoadedMap {
  public:
    explicit LoadedMap(CompiledMap compiled);

    CompiledMap file;
    const TextSets texts;

    std::shared_ptr<const InputPlan> input;
    std::shared_ptr<const RulePlan> rules;
    std::shared_ptr<const OutputTypes> outputTypes;
    std::shared_ptr<const OutputPlan> output;
    ById<TypeId, RowUse> rows;  ///< empty in tests without an output plan

    /// Asks every stage for its plan, in the order above. A stage's own test may set only the plans that it needs.
    void MakePlans();

    std::string path;
    MessageCallback callback = nullptr;
    ExitHook hook = nullptr;
    uint32_t number = 0;  ///< names the map in DatabaseKey; 0 for a map that nobody looks up
    /// A run has found that work files can be written.
    std::shared_ptr<std::atomic<bool>> hasWorkFolder = std::make_shared<std::atomic<bool>>(false);
    RunSettings settings;              ///< for runs that bring none
    ById<CardId, CardSource> sources;  ///< of the compiled map's own cards, inputs first
    std::vector<BreakpointRecord> breakpoints;

    uint16_t InputCount() const { return file.Maps().empty() ? 0 : file.Maps()[0].inputCount; }
    uint16_t OutputCount() const { return file.Maps().empty() ? 0 : file.Maps()[0].outputCount; }
    CharsetCode NativeCharset() const { return NativeCharsetOf(file); }
};

// Defined by the stages. Each gets the map with the plans of those before it; it may keep pointers into map.file.
std::shared_ptr<const InputPlan> PlanInput(const LoadedMap& map);
std::shared_ptr<const RulePlan> PlanRules(const LoadedMap& map);
std::shared_ptr<const OutputTypes> PlanOutputTypes(const LoadedMap& map);
std::shared_ptr<const OutputPlan> PlanOutput(const LoadedMap& map);
ById<TypeId, RowUse> FindRows(const LoadedMap& map);

inline void LoadedMap::MakePlans() {
    // The operands of a sum lie in each other, and there may be thousands.
    constexpr size_t kStack = size_t{48} << 10, kStackOfByte = 64;
    RunWithStack(kStack + kStackOfByte * file.LongestEntry(Pool::Rules), [this] {
        input = PlanInput(*this);
        rules = PlanRules(*this);
        outputTypes = PlanOutputTypes(*this);
        output = PlanOutput(*this);
        rows = FindRows(*this);
    });
}

}  // namespace weft::engine
