// Stages of a run for tests of what is around them. An input card is a file of lines; each line is an object, and its
// first character can say what becomes of it:
//
//   ?...   an invalid object          ~...   unknown data: the card ends before it
//   #...   what the output does when it comes to the line:
//          #invalid  #fail TEXT  #memory  #fault, or it writes a line #unknown to a reader, or a #bad one
//
// An output card gets the lines of all input cards, in the order of their cards.

#pragma once

#include "tests/support/map_builder.h"

namespace weft::test {

inline constexpr TypeId kFileType{1};
inline constexpr TypeId kLineType{2};

/// Two input cards "in" and "more" and an output card "out", each with a file of its name.
inline MapBuilder LineMap() {
    MapBuilder map = SmallMap();
    map.types.resize(3);
    TypeRecord& line = map.types[kLineType];
    line = map.types[kFileType];
    line.name = map.Add(Pool::TypeNames, "Line");
    line.parent = kFileType;

    CardRecord in = map.cards[0];
    CardRecord out = map.cards[1];
    in.settings.Set(CardSetting::Whole);
    out.settings.Set(CardSetting::Whole);
    in.resource = map.Add(Pool::Texts, "in");
    out.resource = map.Add(Pool::Texts, "out");
    CardRecord more = in;
    more.name = map.AddCardName(0, "More");
    more.resource = map.Add(Pool::Texts, "more");
    map.cards = {in, more, out};
    map.maps[0].inputCount = 2;
    map.maps[0].firstOutput = CardId{2};
    map.header.ownCardCount = 3;
    return map;
}

/// Audits the lines of a card: all of them with their data, and how many there are.
inline void AuditLines(MapBuilder& map, uint16_t card) {
    std::vector<uint8_t> path;
    for (const uint16_t word : {uint16_t{2}, card, static_cast<uint16_t>(kLineType)}) AppendLe(path, word);
    const auto id = static_cast<uint16_t>(map.Add(Pool::AuditPaths, path) - 1);
    AuditRecord audit;
    audit.path = id;
    audit.track.Set(AuditTrack::Occurrence);
    audit.detail.Set(AuditDetail::Occurrence);
    audit.detail.Set(AuditDetail::DataOfOccurrence);
    map.audits.push_back(audit);
    audit.track.bits = static_cast<uint8_t>(AuditTrack::Count);
    map.audits.push_back(audit);
}

}  // namespace weft::test
