/*
 * Follows calls of functional maps through compiled code in both directions. From caller to
 * callee, a worklist over item programs finds the maps that a card reaches. From callee back to
 * caller, the position of an input card picks the argument in each call, whose expression gives
 * the cards behind it. Arguments are looked into with a copy of the rule reader, so the outer scan
 * keeps its place and still meets calls nested in them. MarkCallingCards reads item programs, so
 * these have to be compiled before it runs.
 */
#include "design/compiler/map_calls.h"

#include <algorithm>

#include "design/compiler/model/type_names.h"
#include "formats/item_program.h"
#include "formats/rule_code.h"

namespace weft::compiler {
namespace {

/// Calls `visit` with the number of every map that rules of the card's program call.
template <class Visit>
void ForEachCall(const Compilation& c, const CompiledCard& card, Visit visit) {
    size_t at = card.record.program;
    while (const auto item = ReadItemInstruction(c.itemPrograms, at)) {
        if (item->code == ItemCode::End) return;
        // Moves on before the code is tested, as the `continue` for other instructions would
        // otherwise read the same one for ever.
        at += item->Length();
        if (item->code != ItemCode::Rule) continue;
        RuleReader rule(c.In(Pool::Rules).Data(item->second));
        while (const auto record = rule.Next()) {
            if (record->Is(Opcode::MapName)) visit(LoadLe16(record->data.data()));
        }
    }
}

// Whether the card reaches `map`, directly or through output cards of the maps it calls. A map is
// queued only when first met, so maps that call each other do not loop. If the card calls map 2
// and an output of map 2 calls map 5, the search for 5 ends once map 2 has been expanded.
bool CallsMap(const Compilation& c, const CompiledCard& start, uint16_t map) {
    std::vector<bool> isKnown(c.maps.size());
    std::vector<uint16_t> left;
    const auto add = [&](uint16_t called) {
        if (!isKnown[called]) left.push_back(called);
        isKnown[called] = true;
    };
    ForEachCall(c, start, add);
    while (!left.empty() && !isKnown[map]) {
        const MapRecord& called = c.maps[left.back()].record;
        left.pop_back();
        for (const CardId card : called.Outputs()) ForEachCall(c, c.cards[card], add);
    }
    return isKnown[map];
}

/// The expression at the reader's place.
ByteView NextExpression(ByteView code, RuleReader& reader) {
    // Positions count from the start of `code`, so the reader has to be one that reads this same
    // code.
    const size_t start = reader.Position();
    reader.SkipExpression();
    return code.subspan(start, reader.Position() - start);
}

/// Cards that the argument's value may come from: that of its first object, or of those of both results of an IF.
void AddSources(ByteView argument, std::vector<CardId>& cards) {
    std::vector<ByteView> left = {argument};
    while (!left.empty()) {
        const ByteView code = left.back();
        left.pop_back();
        RuleReader reader(code);
        while (const auto record = reader.Next()) {
            if (record->Is(Opcode::TypeName)) {
                cards.push_back(CardId{LoadLe16(record->data.data())});
                break;
            }
            // The condition gives no value and is skipped. The first result is queued, and this
            // loop reads on into the second, so IF(x, A, B) adds the cards of A and B but none of
            // x.
            if (record->Is(Opcode::If)) {
                reader.SkipExpression();
                left.push_back(NextExpression(code, reader));
            }
        }
    }
}

/// The argument at `position`, from 0, of a call whose record the reader has just passed; false when there are fewer.
bool FindArgument(RuleReader& call, size_t position) {
    // `pending` counts the parameters or lists still to come; a list stands for two of them. For
    // position 1 of a call with a and b, the list makes it 2, the first parameter is passed and a
    // skipped, which leaves 1, and the second parameter returns true with the reader in front of
    // b.
    for (size_t pending = 1; pending > 0;) {
        const auto record = call.Next();
        if (record && record->Is(Opcode::MapParameterList)) {
            ++pending;
            continue;
        }
        if (!record || !record->Is(Opcode::MapParameter)) return false;
        if (position-- == 0) return true;
        if (!call.SkipExpression()) return false;
        --pending;
    }
    return false;
}

/// The type of the object that the reader's next expression stands for; 0 when it is a value.
TypeId ObjectType(const Compilation& c, RuleReader expression) {
    static constexpr Opcode kSelections[] = {Opcode::Extract,  Opcode::Lookup, Opcode::Unique,   Opcode::SortUp,
                                             Opcode::SortDown, Opcode::Choose, Opcode::SearchUp, Opcode::SearchDown};
    // Selections are stepped over because the object they select from comes right after them. The
    // reader is a copy, so the caller's stays in front of the argument.
    auto record = expression.Next();
    while (record && std::ranges::find(kSelections, static_cast<Opcode>(record->code)) != std::end(kSelections))
        record = expression.Next();
    if (!record || !record->Is(Opcode::TypeName)) return kNoType;
    const std::vector<ObjectStep> steps = ReadObjectSteps(record->data).value_or(std::vector<ObjectStep>(1));
    return TypeReached(c, steps);
}

}  // namespace

void CheckArguments(const Compilation& c) {
    for (const uint16_t id : c.In(Pool::Rules).Ids()) {
        RuleReader rule(c.In(Pool::Rules).Data(id));
        while (const auto record = rule.Next()) {
            if (!record->Is(Opcode::MapName)) continue;
            const CompiledMapEntry& called = c.maps[LoadLe16(record->data.data())];
            for (size_t i = 0; i < called.record.inputCount; ++i) {
                RuleReader argument = rule;
                if (!FindArgument(argument, i)) break;
                const CompiledCard& card = c.cards[called.record.Inputs()[i]];
                const TypeId type = ObjectType(c, argument);
                // Only two groups can be in conflict here; values and items pass whatever their
                // tree.
                const bool areGroups =
                    type != kNoType && c.types[type].record.IsGroup() && c.types[card.record.type].record.IsGroup();
                if (areGroups && c.types[type].tree != card.tree)
                    throw CompileError{kCompileBadReference, u"Card " + card.name + u" in map " + called.name};
            }
        }
    }
}

void MarkCallingCards(Compilation& c) {
    const size_t ownCards = size_t{c.maps[0].record.inputCount} + c.maps[0].record.outputCount;
    // Relies on the cards of map 0 standing first. Flags are read from the other maps' cards and
    // cleared on map 0's alone, so the order of the passes does not change the result.
    for (size_t i = ownCards; i < c.cards.size(); ++i) {
        const CompiledCard& called = c.cards[i];
        if (called.record.IsInput() || called.record.flags.Has(CardFlag::Unreferenced)) continue;
        for (const CardId own : c.maps[0].record.Outputs()) {
            Flags<CardFlag>& flags = c.cards[own].record.flags;
            if (flags.Has(CardFlag::Unreferenced) && !c.cards[own].record.IsInput() &&
                CallsMap(c, c.cards[own], called.map)) {
                flags.Clear(CardFlag::Unreferenced);
            }
        }
    }
}

void MarkChangedCards(Compilation& c) {
    const size_t ownCards = size_t{c.maps[0].record.inputCount} + c.maps[0].record.outputCount;
    std::vector<CardId> left;
    for (const CardId card : c.cards.Ids()) {
        if (c.cards[card].record.usesGetAndSet != 0) left.push_back(card);
    }
    ById<CardId, bool> isKnown(c.cards.size());
    while (!left.empty()) {
        const CardId number = left.back();
        left.pop_back();
        if (isKnown[number]) continue;
        isKnown[number] = true;
        CompiledCard& card = c.cards[number];
        // Moves the mark from called maps to the compiled one: a card from `ownCards` on loses it,
        // an earlier one gets it. The starting cards therefore have to be collected before this
        // loop. With two own cards, a marked input card 2 called with an object of card 0 ends as
        // 0 and card 0 as 1.
        card.record.usesGetAndSet = static_cast<size_t>(number) < ownCards;
        if (!card.record.IsInput()) continue;
        const size_t position = c.maps[card.map].record.Inputs().PositionOf(number);
        for (const uint16_t id : c.In(Pool::Rules).Ids()) {
            const ByteView code = c.In(Pool::Rules).Data(id);
            RuleReader rule(code);
            while (const auto record = rule.Next()) {
                if (!record->Is(Opcode::MapName) || LoadLe16(record->data.data()) != card.map) continue;
                RuleReader argument = rule;
                if (FindArgument(argument, position)) AddSources(NextExpression(code, argument), left);
            }
        }
    }
}

}  // namespace weft::compiler
