// Evaluates the rules of a map.
//
// A rule that fills an output object goes through the combinations of the objects that it names:
//
//     RuleWalk walk(run, rule, scope);
//     while (walk.Next()) {
//         RuleResult result = walk.Evaluate();
//         if (result.call) ... run the called map here; if it built nothing: result = walk.EvaluateOther();
//         if (result.value.IsNone()) continue;      // nothing for this combination
//         ...
//     }
//
// References that share the beginning of their path stand on the same object there and move together. Objects inside
// the series argument of a function (COUNT, EXTRACT, ...) belong to the function, unless the rule names them outside
// too. Functions that hand out members (EXTRACT, SORTUP ...) lead: each Next puts all references to such objects on the
// next member, and when there are no more, the others move on. There is always at least one combination: a rule without
// references is evaluated once.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/rules/value.h"
#include "engine/run/run.h"

namespace weft::engine {

class RuleFrame;
struct InputType;

/// An output object that is being built: it is no object of its card yet, its finished parts are.
struct OpenObject {
    TypeId type{};
    uint8_t level = 0;
    ObjectRef before;                 ///< the last object that was recorded when it began
    uint32_t occurrence = 1;          ///< its number among its like
    const InputType* form = nullptr;  ///< tells of what type it is a partition; may be missing
    ObjectRef end{UINT32_MAX};        ///< what was recorded from here on is no part of it
};

/// What a card of the map being run stands for. Without a card and a value: nothing.
struct CardBinding {
    Card* card = nullptr;
    /// An object in the card, such as the argument of a map call; none: the card's own object.
    ObjectRef object;
    /// Of a card that is being built: its open objects, the outermost first, and which of them the card stands for.
    /// The output builder keeps the list, for an argument whoever calls the map. `object` is none then.
    const std::vector<OpenObject>* open = nullptr;
    size_t openIndex = 0;
    /// Where the object stands among its like, from 1: valid ones only, and all. 0 when INDEX has to count.
    uint32_t index = 0;
    uint32_t indexOfAll = 0;
    /// A computed argument: the card alone means this value, and nothing lies inside it.
    const Value* value = nullptr;
};

/// The cards that the rules of one map see. The compiled map has one for the whole run, every map call its own.
struct Scope {
    MapId map{};
    uint16_t depth = 0;  ///< of nested calls
    std::vector<CardBinding> inputs;
    std::vector<CardBinding> outputs;  ///< of a call: bound by the output builder before it runs the called map
};

/// All own cards of the compiled map, once they are open. Made anew for each burst.
Scope OwnScope(Run& run);

/// An object of a series that is there without a value, such as a blank line. No object: there is none.
struct EmptyMember {
    Card* card = nullptr;
    ObjectRef object;
};

struct RuleResult {
    Value value;
    /// The rule's value is what this map builds: its first output card's program runs in place of a value. Owned by the
    /// walk, valid until its next step.
    Scope* call = nullptr;
    /// What the rule copies or calls the map with, when the object that it fills is one of a series, too: it stays
    /// there if nothing else comes of it.
    EmptyMember member;
};

/// What a rule fills with its values.
enum class Filled : uint8_t {
    Once,    ///< what occurs once: nobody wants a second value
    InTurn,  ///< the same, but the group around it occurs again with the next value
    Series,  ///< one object after the other
};

class RuleWalk {
  public:
    /// `rule` is an id in Pool::Rules, `type` that of the object that the rule fills. `scope` outlives the walk.
    RuleWalk(Run& run, uint32_t rule, const Scope& scope, TypeId type = kNoType);
    ~RuleWalk();
    RuleWalk(const RuleWalk&) = delete;
    RuleWalk& operator=(const RuleWalk&) = delete;

    /// Which occurrence of the output object is to be filled, from 1: what INDEX($) tells.
    void SetOccurrence(uint32_t occurrence, Filled filled = Filled::Once);

    /// The next combination; false when there is none left.
    bool Next();
    /// The rule's value for the current combination. Its texts are valid until the walk rests or goes on.
    RuleResult Evaluate();
    /// The called map has built nothing: what stands in its place, the next operand of EITHER, else NONE.
    RuleResult EvaluateOther();
    /// The value was used: its texts may go. Walks that rest may go on in any order.
    void Rest() { texts_.reset(); }
    RuleFrame& Frame() { return *frame_; }

  private:
    Run& run_;
    std::unique_ptr<RuleFrame> frame_;
    std::optional<Arena::Scope> texts_;
};

/// Runs a called map apart from the output, for a call inside an expression: the value is the root object that it
/// built, or NONE. The output builder sets it before it asks for the first rule; without it such a call ends the run.
using CalledMapBuilder = Value (*)(Run& run, Scope& scope);
void SetCalledMapBuilder(Run& run, CalledMapBuilder builder);

/// Whether a component rule holds, asked while its group is being read.
struct ComponentQuestionScope {
    Card* card = nullptr;
    TypeId group{};           ///< type of the group being read
    uint32_t groupStart = 0;  ///< only objects from here on count
    ObjectRef groupMark;      ///< ... and recorded after this one
    TypeId component{};       ///< type of the component whose rule it is
    ObjectRef object;         ///< its occurrence, none when it was not recorded
    uint32_t occurrence = 0;  ///< from 1
    uint8_t level = 0;        ///< of the group's components
};
/// Whether the rule looks at other parts of the group only: where it does not hold, the component is not there at all.
/// `byNumber`: so does one that asks how many there are, as INDEX($) <= Rows.
bool TellsPresence(const Run& run, uint16_t rule, TypeId component, bool byNumber = false);
bool ComponentRuleHolds(Run& run, uint16_t rule, const ComponentQuestionScope& scope);

/// What the failed rule of an invalid object says about it (ONERROR); empty when nothing.
std::string_view ErrorTextOf(Run& run, Card& card, ObjectRef object);

}  // namespace weft::engine
