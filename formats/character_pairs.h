// Items whose characters take each other's place: what the data has, "&amp;" for example, and the value it stands for.
// These are the pair areas of a CharacterClass (restrictions.h) and the words of its table.
//
//   writing a value:  word & kBeginsValue    look for the longest value in secondPairs; when there is none,
//                     word & kValueIsPlain   the one character becomes the data at the word's offset
//   reading data:     word & kBeginsData     look for the longest data in firstPairs
//
// The word is that of the character's first byte; in UTF-16 of the unit's low byte.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "formats/restrictions.h"

namespace weft {

inline constexpr uint16_t kBeginsData = 0x2000;
inline constexpr uint16_t kBeginsValue = 0x4000;
inline constexpr uint16_t kValueIsPlain = 0x8000;
inline constexpr uint16_t kPairOffset = 0x1FFF;

struct CharacterPair {
    ByteView from;  ///< what is looked for: the data in firstPairs, the value in secondPairs
    ByteView to;
};

/// The longest `from` that the text begins with.
std::optional<CharacterPair> FindCharacterPair(ByteView pairs, ByteView text);
/// What the character stands for whose word has kValueIsPlain: `from` is the data.
std::optional<CharacterPair> PlainCharacterPair(const CharacterClass& characters, uint16_t word);

struct CharacterSubstitute {
    std::string value, data;
};

/// Owns what a CharacterClass refers to.
struct SubstitutionTable {
    /// `unitBytes` is the size of a character that is a value of its own; `isBigEndian` tells where its low byte is.
    SubstitutionTable(std::span<const CharacterSubstitute> substitutes, size_t unitBytes, bool isBigEndian);

    CharacterClass View() const { return {table, firstPairs, secondPairs}; }

    std::vector<uint8_t> table, firstPairs, secondPairs;
};

}  // namespace weft
