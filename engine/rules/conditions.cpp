/*
 * Answers the tests of a rule with true or false. FindCondition turns an opcode into one of the
 * functions here through a table, and the function takes its operands from the Call, as values or
 * as further conditions. Comparisons of values share one three-way result: negative, zero or
 * positive. Tests over a series, and MEMBER on computed members, first ask KeyIndex for candidates
 * and walk through the combinations when it gives no list. The frame's state keeps for later what
 * a series has answered and the texts of failed ONERROR conditions.
 */
#include "engine/rules/conditions.h"

#include <algorithm>
#include <array>

#include "engine/rules/bits.h"
#include "engine/rules/frame.h"
#include "engine/rules/key_index.h"
#include "engine/rules/places.h"
#include "engine/rules/state.h"
#include "engine/values/text_case.h"
#include "engine/values/text_compare.h"
#include "engine/values/text_convert.h"

namespace weft::engine {
namespace {

// -------------------------------------------------------------------------------------------------------- comparisons

/// A text of the rule is a pattern: it may hold white space and quotes that match more than one character, and it has
/// to match the whole value.
int CompareWithLiteral(Run& run, const Value& value, const RuleLiteral& literal) {
    // Only texts and bytes are matched as patterns. Where either side is NONE, or the value is a
    // number or a date, the order comes from CompareValues, as for two computed values.
    if (value.IsNone() || value.IsNumeric() || value.IsDate() || literal.value.IsNone())
        return CompareValues(run, value, literal.value);
    const std::string_view text = TextOf(run, value);
    const CharsetCode charset = CharsetOf(run, value);
    const Charset& set = run.texts.Set(charset);
    // The literal may be used as it is coded when both are in one set, or when it is pure ASCII
    // and the value's set has ASCII unchanged.
    const bool fits = charset == literal.value.charset || (set.plainAscii && literal.isAscii);
    // Spares the matching for the common case. A literal with special white space or quotes has to
    // go on, since equal bytes say nothing about it.
    if (fits && literal.isPlainText && text == literal.text) return 0;

    // If the two sets have to be compared in a third one, both sides go to UTF-8, so the lengths
    // below count bytes of the converted value and not of the original.
    if (!fits && SetToCompareIn(run, value, literal.value) != charset) {
        const Charset& unicode = run.texts.Set(kCharsetUtf8);
        const std::string_view all = TextOf(run, value, kCharsetUtf8);
        const TextMatch match = MatchLiteral(
            run.texts, unicode, all, ConvertLiteral(run.texts, literal.value.charset, kCharsetUtf8, literal.coded));
        // A match that ends before the value does makes the value the greater one: with the
        // literal AB and the value ABC, 2 < 3 gives 1. A match of the whole value gives 0.
        return match ? int{match.length < all.size()} : match.order;
    }
    const std::string converted =
        fits ? std::string() : ConvertLiteral(run.texts, literal.value.charset, charset, literal.coded);
    const TextMatch match = MatchLiteral(run.texts, set, text, fits ? literal.coded : converted);
    return match ? int{match.length < text.size()} : match.order;
}

// The right operand is not evaluated when it is a text of the rule, because its value alone would
// lose what makes it a pattern. A text on the left gets no such treatment and is compared as a
// plain value.
int CompareOperands(Call& call) {
    const Value left = call.Argument(0);
    const RuleNode& right = call.Node().operands[1];
    if (right.code == Opcode::StringLiteral) return CompareWithLiteral(call.run, left, *right.literal);
    return CompareValues(call.run, left, call.Argument(1));
}

bool IsEqual(Call& call) {
    // Conditions are equal when both hold or neither does.
    const RuleNode* operands = call.Node().operands;
    // One operand that is a condition is enough to ask both as conditions. Two that fail give
    // false == false, so they are equal.
    if (operands[0].condition || operands[1].condition) return call.Holds(0) == call.Holds(1);
    return CompareOperands(call) == 0;
}
bool IsUnequal(Call& call) {
    return CompareOperands(call) != 0;
}
bool IsLess(Call& call) {
    return CompareOperands(call) < 0;
}
bool IsGreater(Call& call) {
    return CompareOperands(call) > 0;
}
bool IsLessOrEqual(Call& call) {
    return CompareOperands(call) <= 0;
}
bool IsGreaterOrEqual(Call& call) {
    return CompareOperands(call) >= 0;
}

// ------------------------------------------------------------------------------------------------------- combinations

bool Both(Call& call) {
    // The second condition is not asked when the first fails, so a rule can guard it with the
    // first.
    return call.Holds(0) && call.Holds(1);
}
bool Either(Call& call) {
    return call.Holds(0) || call.Holds(1);
}
bool OnlyOne(Call& call) {
    // Both sides have to be asked here, whatever the first one says. The variable fixes their
    // order, which the operands of != would leave open.
    const bool first = call.Holds(0);
    return first != call.Holds(1);
}
bool Not(Call& call) {
    return !call.Holds(0);
}
bool When(Call& call) {
    // The first operand chooses between the other two, and the one not chosen is never asked.
    return call.Holds(call.Holds(0) ? 1 : 2);
}

bool FindAnswer(Call& call, bool answer) {
    RuleFrame& frame = call.Frame();
    const uint16_t series = call.Node().series;
    if (std::optional<Candidates> candidates = KeyIndex::Find(frame, call.Node())) {
        while (candidates->Next())
            if (candidates->Holds()) return true;
        return false;
    }
    // A series without combinations has none with the wanted answer: ForAll then holds and ForOne
    // fails.
    if (!frame.BeginSeries(series)) return false;
    do {
        // Made anew for each combination, so that the texts of one do not pile up in the arena
        // over a long series.
        const Arena::Scope scope(call.run.arena);
        if (call.Holds(0) == answer && frame.HasMember(series)) return true;
    } while (frame.NextCombination(series));
    return false;
}
/// Whether a combination of the series has this answer.
bool AnyGives(Call& call, bool answer) {
    // Null when nothing is kept for this node. What is kept is whether the search found something,
    // before ForAll turns it round, so both callers can read it the same way.
    LastingValues* const lasting = call.Frame().state.FindLasting(call.Frame(), call.Node());
    const LastingValue* const known = lasting ? lasting->Find() : nullptr;
    if (known) return known->holds;
    const bool holds = FindAnswer(call, answer);
    if (lasting) lasting->Keep({}, holds);
    return holds;
}
bool ForAll(Call& call) {
    // Looks for a counterexample: with the answers true, false, true the search ends at the second
    // combination and the third is not asked.
    return !AnyGives(call, false);
}
bool ForOne(Call& call) {
    return AnyGives(call, true);
}

// ------------------------------------------------------------------------------------------------------------- values

/// Objects are present when they have data, whatever their size; nobody has to read them for that.
bool IsPresent(Call& call) {
    const RuleNode& argument = call.Node().operands[0];
    if (argument.kind == NodeKind::Reference) {
        const Place& place = call.Frame().At(argument);
        // The length of the data decides only for a whole object whose type has no text for NONE.
        // Otherwise data may be there and still mean NONE, so the value has to be read.
        const bool isPlain =
            place.object && place.field == kNoType && !call.run.map.rules->FormOf(call.TypeOfArgument(0)).hasNoneText;
        if (isPlain) {
            const Object object = place.card->objects.Get(place.object);
            // An object with a value of its own is not judged by its length but by that value,
            // further down.
            if (!object.flags.Has(ObjectFlag::OwnValue)) return object.length != 0;
        }
    }
    const Value value = call.Argument(0);
    const bool hasText = value.kind == Value::Kind::Text || value.kind == Value::Kind::Bytes;
    // An empty text counts as absent, but a number 0 is present, since it has no text to be empty.
    return !value.IsNone() && (!hasText || !value.text.empty());
}
bool IsAbsent(Call& call) {
    return !IsPresent(call);
}

// NONE fails, and kinds other than text are judged by their kind alone. In a text each character
// has to be a digit, so a sign is enough to fail; an empty text has no character that could.
bool IsNumber(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return false;
    if (value.kind != Value::Kind::Text) return value.IsNumeric();
    const Charset& set = call.Set(value);
    // Declared outside the loop, so that what FirstDigit leaves in it after one character is still
    // there for the next.
    bool doubleByte = false;
    for (std::string_view rest = value.text; !rest.empty();) {
        size_t length = 0;
        // A length of 0 has to end the loop, as nothing would be removed from the rest and it
        // would never get shorter.
        if (FirstDigit(set, rest, length, doubleByte) < 0 || length == 0) return false;
        rest.remove_prefix(length);
    }
    return true;
}

// The class is a template argument because a table entry holds a plain function, which has no
// place for a further parameter.
template <CharClass Wanted>
bool IsOfClass(Call& call) {
    const Value value = call.Argument(0);
    return !value.IsNone() && AllCharacters(call.Set(value), call.Text(value), Wanted);
}

// NONE, empty data and a bit outside the data fail for both opcodes, so TestOff is not simply the
// opposite of TestOn.
bool TestBit(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return false;
    const std::string bytes = BytesOfValue(call.run, value);
    const auto bit = bytes.empty() ? std::nullopt : FindBit(bytes.size(), call.WholeArgument(1).value_or(0));
    if (!bit) return false;
    // With the mask 0x80 and the byte 0x01 the bit is off: false == true fails for TestOn, and
    // false == false holds for TestOff.
    return ((bytes[bit->byte] & bit->mask) != 0) == (call.Code() == Opcode::TestOn);
}

/// Whether EXTRACT or UNIQUE, whose members MEMBER asks for, has the one that the series stands on.
bool IsListed(RuleFrame& frame, const RuleNode& call) {
    const Arena::Scope scope(frame.run.arena);
    const KeyedCondition& keyed = *call.keyed;
    // The object is checked first, then the selecting condition, if there is one. UNIQUE in
    // addition leaves out members that are NONE, which EXTRACT keeps.
    return frame.At(*keyed.key).object && (!keyed.selected || frame.Holds(*keyed.selected)) &&
           (call.operands[1].code != Opcode::Unique || !frame.Evaluate(*keyed.key).IsNone());
}

bool IsMember(Call& call) {
    Run& run = call.run;
    RuleFrame& frame = call.Frame();
    const RuleNode& node = call.Node();
    const RuleNode& members = node.operands[1];
    const Value value = call.Argument(0);
    if (value.IsNone()) return false;
    if (members.code == Opcode::LiteralSeries) {
        // Literals are compared one by one and need no series; texts among them are patterns here
        // too.
        return std::any_of(members.operands, members.operands + members.operandCount, [&](const RuleNode& member) {
            if (member.code == Opcode::StringLiteral) return CompareWithLiteral(run, value, *member.literal) == 0;
            return CompareValues(run, value, member.literal->value) == 0;
        });
    }
    // The cheaper question comes first: whether the combination is a member is asked only once its
    // value is equal.
    const auto isEqual = [&](const RuleNode& member) {
        const MemberScope scope(frame.state);
        return CompareValues(run, value, frame.Evaluate(member)) == 0 && frame.HasMember(node.series);
    };
    if (std::optional<Candidates> candidates = KeyIndex::Find(frame, node)) {
        const RuleNode& key = *node.keyed->key;
        // A candidate is only a suggestion, so its key is compared again. For a list the candidate
        // must also be one that the list would give.
        while (candidates->Next())
            if (isEqual(key) && (!members.isList || IsListed(frame, node))) return true;
        return false;
    }
    if (members.isList) {
        // The callback answers false at the first equal member to stop the walk, hence the
        // negation: a walk that was cut short means a member was found.
        return !ForEachMember(frame, members, node.series, [&](const Place& place) {
            const Arena::Scope scope(run.arena);
            return CompareValues(run, value, ReadPlace(run, place)) != 0;
        });
    }
    if (!frame.BeginSeries(node.series)) return false;
    do {
        if (isEqual(members)) return true;
    } while (frame.NextCombination(node.series));
    return false;
}

// ------------------------------------------------------------------------------------------------------------ objects

/// The object that an argument stands for; none for computed values.
Place ObjectOf(Call& call) {
    const RuleNode& argument = call.Node().operands[0];
    if (argument.kind == NodeKind::Reference) return call.Frame().At(argument);
    const Value value = call.Argument(0);
    // A value that is not a reference may still carry the object it came from.
    return {value.card, value.object};
}

/// Whether something inside an object is invalid.
bool ContainsErrors(Call& call) {
    const Place place = ObjectOf(call);
    if (!place.object) return false;
    CardObjects& objects = place.card->objects;
    const Object whole = objects.Get(place.object);
    // Walks backwards from the object, since what lies inside it stands before it. The object's
    // own state is not looked at; that is what IsError asks.
    for (ObjectRef ref = objects.Before(place.object); ref; ref = objects.Before(ref)) {
        const Object object = objects.Get(ref);
        if (object.level > whole.level) {
            // Deeper, but it begins before the whole: with a whole from 10, an object from 7
            // belongs to something earlier, and so does all that stands before it.
            if (object.start < whole.start) return false;
            if (object.IsInvalid()) return true;
        } else if (object.start != whole.start || object.length != whole.length) {
            return false;  // not one of its partitions
        }
    }
    return false;
}

bool IsError(Call& call) {
    const Place place = ObjectOf(call);
    return place.object && place.card->objects.Get(place.object).IsInvalid();
}

bool IsPartition(Call& call) {
    const Place place = ObjectOf(call);
    // The second operand is not evaluated; its number is the type of the partition.
    const TypeId partition{call.Node().operands[1].number};
    return place.object && FindPartition(*place.card, place.object, partition);
}

/// A condition with a text for people, which stays with the object when the condition fails.
bool OnError(Call& call) {
    if (call.Holds(0)) return true;
    const ComponentQuestionScope* question = call.Frame().component;
    // Evaluated only after the condition has failed, so a text that is costly to build costs
    // nothing when all is well.
    const std::optional<std::string_view> text = call.TextArgument(1, kCharsetUtf8);
    if (!question || !text) return false;
    CardObjects& objects = question->card->objects;
    // While the object is not there yet, the text is filed under the reference that the next one
    // will get, with the start of its group. A later failure for the same object replaces the
    // text.
    const ObjectRef object = question->object ? question->object : objects.Upcoming();
    const uint32_t start = question->object ? objects.Get(object).start : question->groupStart;
    call.Frame().state.errorTexts[{question->card, object}] = {start, std::string(*text)};
    return false;
}

struct Entry {
    Opcode code;
    Condition condition;
};

constexpr Entry kConditions[] = {
    {Opcode::EqOp, IsEqual},
    {Opcode::NeOp, IsUnequal},
    {Opcode::LeOp, IsLessOrEqual},
    {Opcode::GeOp, IsGreaterOrEqual},
    {Opcode::LtOp, IsLess},
    {Opcode::GtOp, IsGreater},
    {Opcode::BoolOrOp, Either},
    {Opcode::BoolAndOp, Both},
    {Opcode::BoolXorOp, OnlyOne},
    {Opcode::BoolNotOp, Not},
    {Opcode::Not, Not},
    {Opcode::When, When},
    {Opcode::All, ForAll},
    {Opcode::Or, ForOne},
    {Opcode::Present, IsPresent},
    {Opcode::Absent, IsAbsent},
    {Opcode::IsNumber, IsNumber},
    {Opcode::IsAlpha, IsOfClass<kLetter>},
    {Opcode::IsUpper, IsOfClass<kUpper>},
    {Opcode::IsLower, IsOfClass<kLower>},
    {Opcode::TestOn, TestBit},
    {Opcode::TestOff, TestBit},
    {Opcode::MemberOp, IsMember},
    {Opcode::ContainsErrors, ContainsErrors},
    {Opcode::IsError, IsError},
    {Opcode::PartitionOp, IsPartition},
    {Opcode::OnError, OnError},
};

// Filled at compile time, where an opcode outside the range would not compile. Opcodes without an
// entry stay null, and if one were listed twice the later entry would win.
constexpr auto kByOpcode = [] {
    std::array<Condition, kLastOpcode - kFirstOpcode + 1> table{};
    for (const Entry& entry : kConditions) table[static_cast<uint16_t>(entry.code) - kFirstOpcode] = entry.condition;
    return table;
}();

}  // namespace

Condition FindCondition(Opcode code) {
    const auto number = static_cast<uint16_t>(code);
    // The number is checked first, because one outside the known range would index beyond the
    // table.
    return FindOpcode(number) ? kByOpcode[number - kFirstOpcode] : nullptr;
}

}  // namespace weft::engine
