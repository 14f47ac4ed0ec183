// What the data of an item may be: values, ranges and character classes.
//
// A single value is a coded literal (literals.h). A range is an entry of its own form, and so are character classes.

#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "formats/record_fields.h"
#include "host/bytes.h"

namespace weft {

/// An entry of Pool::Restrictions whose item has RestrictionFlag::Ranges. The ends are coded literals; an empty one is
/// no limit.
struct RestrictionRange {
    bool excludesLow = false;  ///< the low end itself is outside
    bool excludesHigh = false;
    ByteView low;
    ByteView high;
};

/// Null when the entry is damaged.
std::optional<RestrictionRange> ReadRestrictionRange(ByteView entry);
std::vector<uint8_t> WriteRestrictionRange(const RestrictionRange& range, ByteOrder order = ByteOrder::Little);

/// Characters that an item allows, or (RestrictionFlag::Exclude) character pairs that take each other's place.
///
/// Inclusion: 256 bytes. In character sets below 12 one a character, with bit 0 for a value and bit 1 for the end of a
/// range; in others a pattern in UTF-16 that the conversion library understands. Both pair areas are empty.
/// Exclusion: 256 16-bit words, then the two pair areas.
struct CharacterClass {
    static constexpr size_t kHeadSize = 8;
    static constexpr size_t kInclusionSize = 256;
    static constexpr size_t kExclusionSize = 512;

    ByteView table;
    ByteView firstPairs;
    ByteView secondPairs;

    bool IsExclusion() const { return table.size() == kExclusionSize; }
    uint16_t Word(uint8_t character) const { return LoadLe16(table.data() + 2 * character); }
};

/// The record at the beginning of `records`, which then begins behind it. Null when it is damaged.
std::optional<CharacterClass> TakeCharacterClass(ByteView& records);
void AppendCharacterClass(std::vector<uint8_t>& records, const CharacterClass& characters,
                          ByteOrder order = ByteOrder::Little);

}  // namespace weft
