// All rules of a map, made ready once: expressions as trees of nodes, and the objects that they name as trees of steps.
//
// References that begin in the same way share steps, so `Qty:Order:In * Price:Order:In` has the steps
//
//     In ─ Order ─┬─ Qty
//                 └─ Price
//
// and both operands read the same order. Every step belongs to a series: the rule's own, or that of a function like
// COUNT, which goes through objects for itself: in `Id:Order:In + COUNT(Order:In)` there are two steps Order. Whoever
// owns a series moves its steps from object to object (rule_steps.h).

#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/map/loaded_map.h"
#include "engine/rules/functions.h"
#include "engine/rules/value.h"
#include "engine/types/row_form.h"
#include "formats/rule_code.h"

namespace weft::engine {

/// How an object lies to the one that the step before it stands on.
enum class Relation : uint8_t {
    Card,       ///< what a card stands for
    Component,  ///< one level below
    Partition,  ///< the same object seen as one of its partitions
    Anywhere,   ///< inside, however deep
    Comment,    ///< behind it, on the same level
};

struct RuleStep {
    static constexpr uint16_t kNone = 0xFFFF;

    uint16_t parent = kNone;  ///< steps stand behind their parents
    TypeId type{};
    Relation relation = Relation::Card;
    Pick pick = Pick::Every;
    uint16_t occurrence = 0;
    bool seesInvalid = false;  ///< the rule asks about errors, so invalid objects count
    bool repeats = false;      ///< there may be several in one whole
    uint16_t series = 0;
    uint16_t beside = kNone;  ///< this step stands where that one does,
    /// ... once the function with this RuleSeries::Lead::place has found any, or another one that leads there.
    uint16_t lead = kNone;
    RowField field;      ///< of a part of a row
    bool isCut = false;  ///< ... whose value can be cut out of its data: see row_fields.h

    bool Ranges() const { return repeats && pick == Pick::Every; }

    // Of a card's step: where the scope has the card. In component rules the one root is the group that is being read.
    MapId map{};
    uint16_t position = 0;
    bool isInput = false;
};

/// Whether the step is the other one or stands below it.
inline bool HangsOn(const std::vector<RuleStep>& steps, uint16_t step, uint16_t other) {
    while (step != RuleStep::kNone && step != other) step = steps[step].parent;
    return step != RuleStep::kNone;
}

/// The step itself, or the next one above it, that goes through several objects; kNone without one.
inline uint16_t RangeAbove(const std::vector<RuleStep>& steps, uint16_t step) {
    while (step != RuleStep::kNone && !steps[step].Ranges()) step = steps[step].parent;
    return step;
}

struct RuleNode;

/// The steps of an expression that has a value for each of their combinations: that of the rule, or that of which SUM,
/// COUNT and their like want every value. The first named moves fastest.
///
/// Functions that hand out members (EXTRACT, SORTUP ...) lead: `following` stands on the member in turn, on what that
/// one lies in, and on their parts. It moves faster than `members`, for each of whose combinations a function selects
/// anew.
struct RuleSeries {
    struct Member {
        uint16_t step;
        uint16_t end;             ///< the steps below this one end here, counted in members
        bool isLed = false;       ///< only a function moves it
        bool isNeeded = false;    ///< see `needed`
        bool mayBeEmpty = false;  ///< without any of what is needed in it, an object is passed over
    };
    using Members = std::vector<Member>;

    /// A step of the function that leads, and the one of the expression that follows it.
    struct Led {
        uint16_t from, to;
    };
    struct Lead {
        const RuleNode* function;
        uint16_t place;  ///< where the frame keeps what it has selected
        bool mayMiss;    ///< EITHER has something else when there is no member
        bool isOfRule;   ///< it leads the rule itself, not what a function goes through
        std::vector<Led> way;
    };
    struct Copies {
        uint16_t place;
        bool mayMiss;
    };

    uint16_t parent = 0;
    Members members;
    Members following;
    std::vector<Lead> leads;
    std::vector<Copies> copies;      ///< what CLONE gives several times
    std::vector<uint16_t> branches;  ///< series of parts that IF or EITHER may leave out, as functions lead there
    uint16_t inner = 0;              ///< one of `branches` that is never left out: of functions that follow `leads`
    /// A function goes through what is there: a combination counts when one of these steps stands on an object, or when
    /// there are no such steps.
    std::vector<uint16_t> needed;

    bool passesOver = false;  ///< some of `members` may be empty
    bool givesEach = false;   ///< there is more than `members`: leads, copies or branches
};

enum class NodeKind : uint8_t {
    Nothing,
    Literal,
    Reference,
    If,  ///< this and the next have a value that may be a map call's
    Either,
    MapCall,
    Function,
    TooDeep,  ///< a damaged or hostile rule
};

using Condition = bool (*)(Call& call);

/// A value that the rule's text has.
struct RuleLiteral {
    Value value;
    std::string text;          ///< what value.text refers to
    std::string coded;         ///< of a text: what it matches (formats/literals.h)
    bool isPlainText = false;  ///< it matches just its text
    bool isAscii = false;
};

struct RowSum;

/// Two values that are equal for the members that are wanted.
struct KeyComparison {
    const RuleNode* key = nullptr;     ///< depends on the member and nothing else: a field, or computed of some
    const RuleNode* wanted = nullptr;  ///< does not depend on it

    /// Whether the key is a field, not computed.
    bool HasField() const;
};

/// The part of a condition by which the members of a series can be found for which it holds (key_index.h). UNIQUE asks
/// for all: what it wants of each is the key, and there is no condition. MEMBER has none either.
struct KeyedCondition : KeyComparison {
    const RuleNode* member = nullptr;     ///< what is wanted of each
    const RuleNode* condition = nullptr;  ///< of a search, or of SUM(IF(condition, member)) and the like
    const RuleNode* selected = nullptr;   ///< by this condition, too, EXTRACT gives MEMBER its members
    std::vector<uint16_t> steps;          ///< all that go through several objects, each inside the one before
    std::vector<KeyComparison> others;    ///< must hold, too: both sides are fields, and few members are left
    /// A field that has to be a literal tells the members, too, when what is computed of some of them does not.
    std::optional<KeyComparison> instead;
    /// Parts of the condition that are the same for all members. Unless they hold, nobody asks for the wanted value.
    std::vector<const RuleNode*> guards;
    /// That both are equal is all of the condition, and nobody else asks for the key, which is a field of a row.
    bool isAll = false;
    /// ... and what is wanted is another one, of rows that lie in one object (row_groups.h).
    bool isOfRows = false;
};

/// A function whose value is always the same for the same members and the same other values.
struct LastingCall {
    uint16_t around = RuleStep::kNone;   ///< the members lie in the object that this step stands on
    uint16_t member = RuleStep::kNone;   ///< the outermost one that goes through several
    std::vector<const RuleNode*> named;  ///< the others: what is the same for all members
    bool asksOthers = false;             ///< about one member it also asks other ones, of which there may be more soon
};

struct RuleNode {
    Opcode code = Opcode::None;
    NodeKind kind = NodeKind::Nothing;
    uint16_t operandCount = 0;
    uint16_t step = RuleStep::kNone;  ///< of Reference: the last one of its path; of what leads: its member in turn
    uint16_t series = 0;              ///< of functions that go through one: theirs
    uint16_t selection = 0;           ///< 1 + RuleSeries::Lead::place or Copies::place; 0 when it gives one value
    uint16_t branch = 0;              ///< the series that begins with this part; 0 for none
    bool isList = false;              ///< a function that selects, and all of its members are wanted
    bool mayBeNone = false;           ///< the rule has something else when this gives nothing, or asks whether it does
    uint16_t number = 0;              ///< a map, a type, a database entry, or a ComponentQuestion
    uint32_t site = 0;
    uint16_t place = 0;                  ///< of its record in the rule's code
    const RuleNode* operands = nullptr;  ///< of a literal series its members
    const RuleNode* next = nullptr;      ///< of an operator in a row such as a + b - c: the one behind it
    const RuleLiteral* literal = nullptr;
    const KeyedCondition* keyed = nullptr;
    const RowSum* rowSum = nullptr;
    const LastingCall* lasting = nullptr;
    Function function = nullptr;
    Condition condition = nullptr;

    /// What functions that select do so from, one inside the other: mostly a reference.
    const RuleNode& Source() const {
        const RuleNode* source = this;
        while (source->kind == NodeKind::Function && source->operandCount != 0) source = source->operands;
        return *source;
    }
};

inline bool KeyComparison::HasField() const {
    return key->kind == NodeKind::Reference;
}

struct Rule {
    uint32_t id = 0;              ///< in Pool::Rules
    std::vector<RuleNode> nodes;  ///< the first is the whole expression
    std::vector<RuleStep> steps;
    std::vector<RuleSeries> series;  ///< the first is the rule's own
    std::deque<KeyedCondition> keyed;
    std::deque<LastingCall> lasting;
    std::vector<std::shared_ptr<const RowSum>> rowSums;
    uint16_t leadCount = 0;
    uint16_t copiesCount = 0;
    bool everyCombination = false;  ///< a component rule that must hold for each
    bool takesFields = false;       ///< the values of fields of rows are enough for it: see row_fields.h
    bool givesPartition = false;    ///< its value may be a field that is one of several partitions

    /// Whether that is so when the rule fills an object of such a type.
    bool TakesFieldsFor(const InputType& filled) const {
        return takesFields && !(givesPartition && !filled.partitions.empty());
    }

    /// Whether the rule has a value for each member that a function hands out.
    bool GivesEach() const { return series[0].givesEach; }
    /// The steps of a series that go through several objects, but for those inside of them. The first moves fastest.
    std::vector<uint16_t> OuterSteps(uint16_t ofSeries) const;
};

/// A type as readers of its objects need it.
struct TypeForm {
    Value::Kind kind = Value::Kind::Text;
    CharsetCode charset = 0;
    Flags<ItemFormat> format;
    bool isGroup = false;
    bool hasNoneText = false;  ///< some text stands for no value
    bool varies = false;       ///< its partitions have forms of their own: see FoundType
    /// Numbers of this type that consist of digits, with this character between them or none, mean just that. 0 when
    /// only their format can tell.
    char plainPoint = 0;
    std::unique_ptr<NumberFormat> number;
    std::unique_ptr<DateItem> date;
};

class RulePlan {
  public:
    explicit RulePlan(const LoadedMap& map);

    /// Null for an id that no component and no item program has.
    const Rule* Find(uint32_t id) const { return id < byId_.size() ? byId_[id].get() : nullptr; }
    const TypeForm& FormOf(TypeId type) const { return forms_[type]; }

  private:
    void AddRule(uint32_t id, const FunctionTable& functions);

    const LoadedMap& map_;
    TextState texts_;
    std::vector<std::unique_ptr<const Rule>> byId_;
    ById<TypeId, TypeForm> forms_;
    std::deque<RuleLiteral> literals_;
    uint32_t sites_ = 0;
};

}  // namespace weft::engine
