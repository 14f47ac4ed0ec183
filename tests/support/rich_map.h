// A compiled map in which every kind of record and entry occurs at least once.

#pragma once

#include <string_view>
#include <vector>

#include "formats/literals.h"
#include "formats/presentations.h"
#include "tests/support/map_builder.h"

namespace weft::test {

inline std::vector<uint8_t> TextLiteral(std::string_view text) {
    std::vector<uint8_t> literal;
    AppendLiteralText(literal, AsBytes(text));
    return literal;
}

/// Beside the types of SmallMap: 2 a delimited group of 3 to 5, which are a number, a date and a text with a character
/// class; 6 a partitioned text with the partitions 7 and 8, which 5 has as its comment.
inline MapBuilder RichMap() {
    MapBuilder map = SmallMap();
    const uint16_t comma = map.Add(Pool::Literals, TextLiteral(","));
    // All nine records exist before references into the vector are taken; growing it later could
    // move them and leave group, number, date and letters dangling.
    map.types.resize(9);

    TypeRecord& group = map.types[2];
    group.name = map.Add(Pool::TypeNames, "Order");
    group.classes.Set(TypeClass::Group);
    group.classes.Set(TypeClass::DelimitedGroup);
    group.state.Set(TypeState::HasComponents);
    group.initiator = 1;
    group.initiatorFlags.Set(SyntaxFlag::Variable);
    group.defaultInitiator = comma;
    group.group.delimiter = comma;
    group.group.place.Set(DelimiterPlace::Infix);
    // Has to agree with the number of entries put into map.components below.
    group.group.componentCount = 3;
    group.group.commentType = TypeId{6};

    TypeRecord& number = map.types[3];
    number.name = map.Add(Pool::TypeNames, "Amount");
    number.classes.Set(TypeClass::Item);
    number.item.format.Set(ItemFormat::Number);
    number.item.maxIntDigits = 9;
    std::vector<uint8_t> presentation;
    AppendNumberElement(presentation, {NumberCode::None, AsBytes("n/a")});
    AppendNumberElement(presentation, {NumberCode::ItemThousands, AsBytes(","), true, false, 1});
    AppendNumberElement(presentation, {NumberCode::Decimal, AsBytes("."), true});
    AppendNumberElement(presentation, {});
    number.item.presentation = map.Add(Pool::Presentations, presentation);
    number.item.restrictionFlags.Set(RestrictionFlag::Ranges);
    const auto one = TextLiteral("1");
    const auto nine = TextLiteral("9");
    number.item.restriction = map.Add(Pool::Restrictions, WriteRestrictionRange({true, false, one, nine}));

    TypeRecord& date = map.types[4];
    date.name = map.Add(Pool::TypeNames, "Day");
    date.classes.Set(TypeClass::Item);
    date.item.format.Set(ItemFormat::DateTime);
    // The buffer still holds the number elements; without clearing it the date would begin with
    // them.
    presentation.clear();
    AppendDateElement(presentation, {DateCode::Year4});
    AppendDateElement(presentation, {DateCode::Literal, false, AsBytes("-")});
    AppendDateElement(presentation, {DateCode::Month2, true});
    date.item.presentation = map.Add(Pool::Presentations, presentation);
    date.state.Set(TypeState::RestrictionList);
    // The texts go into the pool first, since the list is made of the numbers that Add returns for
    // them.
    date.item.restriction = map.AddRestrictionList(
        {map.Add(Pool::Restrictions, TextLiteral("2024")), map.Add(Pool::Restrictions, TextLiteral("2025"))});

    TypeRecord& letters = map.types[5];
    letters.name = map.Add(Pool::TypeNames, "Letters");
    letters.classes.Set(TypeClass::Item);
    letters.item.format.Set(ItemFormat::Text);
    letters.item.restrictionFlags.Set(RestrictionFlag::Characters);
    const std::vector<uint8_t> table(CharacterClass::kInclusionSize, 1);
    letters.item.restriction = map.AddCharacterClass({table, {}, {}});

    for (uint16_t type : {6, 7, 8}) {
        // Each starts as a copy of type 1, so whatever is not set below is as in that type. The
        // links between 6, 7 and 8 have to come after the copying, which would overwrite them.
        map.types[type] = map.types[1];
        map.types[type].name = map.Add(Pool::TypeNames, type == 6 ? "Note" : type == 7 ? "Short" : "Long");
    }
    map.types[6].classes.Set(TypeClass::Partitioned);
    map.types[6].firstSubtype = TypeId{7};
    map.types[6].lastSubtype = TypeId{8};
    map.types[6].subtypeCount = 2;
    // Both partitions name 6 as their parent and are chained to each other in both directions, in
    // agreement with the first, last and count held in 6.
    map.types[7].parent = map.types[8].parent = TypeId{6};
    map.types[7].nextSibling = TypeId{8};
    map.types[8].previousSibling = TypeId{7};

    RuleWriter rule;
    const size_t frame = rule.Begin(Opcode::StartOfRule);
    // The operator comes before its two operands, so this compares the last occurrence of type 3
    // with the text x.
    rule.Add(Opcode::EqOp);
    const ObjectStep steps[] = {{3, Pick::Last}};
    rule.AddObject(steps);
    const auto text = TextLiteral("x");
    rule.AddString({1, text});
    rule.End(frame);
    // The order follows types 3, 4 and 5. Only the first component has a rule; the others have 0
    // in its place.
    map.components = {{TypeId{3}, map.AddRule(std::move(rule)), {}, 0, 1, 1},
                      {TypeId{4}, 0, {}, 0, 0, 0},
                      {TypeId{5}, 0, {}, 0, 0, 7}};

    AuditRecord audit;
    const uint16_t words[] = {2, 0, 2};
    std::vector<uint8_t> path;
    // Three little-endian words of two bytes each, then the five letters of the name, make 11
    // bytes.
    for (uint16_t word : words) AppendLe(path, word);
    path.insert(path.end(), {'O', 'r', 'd', 'e', 'r'});
    // The record holds one less than the number Add returns, unlike the other pool numbers stored
    // in this map.
    audit.path = static_cast<uint16_t>(map.Add(Pool::AuditPaths, path) - 1);
    audit.track.Set(AuditTrack::Count);
    map.audits = {audit};

    map.typePrograms.resize(9);
    map.typePrograms[5] = kTrivialTypeProgram;
    // The program of type 2 starts at the present end of the shared bytes, so the size has to be
    // read before its first instruction is appended.
    map.typePrograms[2] = static_cast<uint32_t>(map.itemPrograms.size());
    std::vector<uint8_t>& program = map.itemPrograms;
    AppendItemInstruction(program, {ItemCode::ComponentsStart, 2});
    AppendItemInstruction(program, {ItemCode::ChoiceStart});
    // The distance in AlternativeEnd is not known until the choice is complete, so its place is
    // kept and 0 is written for now.
    const size_t alternative = program.size();
    AppendItemInstruction(program, {ItemCode::AlternativeEnd, 0});
    AppendItemInstruction(program, {ItemCode::RepeatStart, 3});
    // Taken behind RepeatStart, so the repeat refers back to the call of type 5 and not to the
    // instruction that opens the repetition.
    const size_t counted = program.size();
    AppendItemInstruction(program, {ItemCode::CallType, 5});
    AppendRepeat(program, ItemCode::RepeatShared, counted);
    AppendItemInstruction(program, {ItemCode::ChoiceEnd});
    // The distance runs from the start of AlternativeEnd to the byte behind ChoiceEnd, and the + 1
    // steps over the instruction's code. If they lay at 20 and 45, then 25 would be stored in
    // bytes 21 to 24.
    StoreLe32(program.data() + alternative + 1, static_cast<uint32_t>(program.size() - alternative));
    // The repeat refers back to here, so both Optional and DelimiterBefore lie inside what is
    // repeated.
    const size_t open = program.size();
    AppendItemInstruction(program, {ItemCode::Optional});
    AppendItemInstruction(program, {ItemCode::DelimiterBefore, comma});
    AppendRepeat(program, ItemCode::RepeatWhilePresent, open);
    AppendItemInstruction(program, {ItemCode::ComponentsEnd, 2});
    AppendItemInstruction(program, {ItemCode::End});

    map.settings.auditPath = map.Add(Pool::Texts, "/var/log/audit");
    map.settings.options.wPageCount = 8;
    return map;
}

}  // namespace weft::test
