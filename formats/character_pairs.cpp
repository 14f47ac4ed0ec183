/*
 * Builds and searches the areas by which data such as "&amp;" and the values behind it replace
 * each other. The constructor of SubstitutionTable sorts the pairs by data into firstPairs and
 * decides on the way which values a table word can answer with an offset; the rest go to
 * secondPairs. FindCharacterPair walks an area for the longest match, while PlainCharacterPair
 * jumps straight to an offset in firstPairs. Both read through TakePair, which must agree with
 * BuildArea on the form of an entry.
 */
#include "formats/character_pairs.h"

#include <algorithm>
#include <map>

namespace weft {
namespace {

// An area holds groups {first byte, length of the entries in two bytes with the high one first, entries, 0} and ends
// with zeros. An entry is {length, from, length, to}. Longer entries stand before those that they begin with.
constexpr size_t kGroupHead = 3;

std::optional<CharacterPair> TakePair(ByteReader& entries) {
    CharacterPair pair;
    pair.from = entries.Take(entries.U8());
    pair.to = entries.Take(entries.U8());
    // An empty `from` counts as no entry, since it would match every text.
    return entries.Ok() && !pair.from.empty() ? std::optional(pair) : std::nullopt;
}

using Pairs = std::map<std::string, std::string, std::greater<>>;

/// Calls `placed` with each entry and its offset.
template <class Placed>
std::vector<uint8_t> BuildArea(const Pairs& pairs, Placed placed) {
    std::vector<uint8_t> area;
    // The descending order puts "ab" before "a" and keeps equal first bytes together, so each
    // first byte gets a single group.
    for (auto pair = pairs.begin(); pair != pairs.end();) {
        const char first = pair->first.front();
        const size_t group = area.size();
        area.resize(group + kGroupHead);
        for (; pair != pairs.end() && pair->first.front() == first; ++pair) {
            // Called before the entry is added: the offset is that of its first length byte, where
            // PlainCharacterPair starts to read.
            placed(*pair, area.size());
            for (const std::string* text : {&pair->first, &pair->second}) {
                area.push_back(static_cast<uint8_t>(text->size()));
                area.insert(area.end(), text->begin(), text->end());
            }
        }
        area[group] = static_cast<uint8_t>(first);
        // "&amp;" for "&" takes 1 + 5 + 1 + 1 = 8 bytes, so the head is 26 00 08. With its closing
        // 0 the group has 12 bytes, the final zeros make 15, and rounding up gives 16.
        StoreBe16(&area[group + 1], static_cast<uint16_t>(area.size() - group - kGroupHead));
        area.push_back(0);
    }
    if (area.empty()) return area;
    area.resize(area.size() + kGroupHead);
    area.resize((area.size() + 1) / 2 * 2);
    return area;
}

}  // namespace

std::optional<CharacterPair> FindCharacterPair(ByteView pairs, ByteView text) {
    ByteReader groups(pairs);
    while (!text.empty() && groups.Remaining() > kGroupHead) {
        const uint8_t first = groups.U8();
        const ByteView entries = groups.Take(groups.Be16());
        groups.Skip(1);
        // A first byte of 0 ends the area only when no entries follow, as data may itself begin
        // with a zero byte.
        if (!groups.Ok() || (first == 0 && entries.empty())) break;
        if (first != text.front()) continue;
        ByteReader reader(entries);
        while (const auto pair = TakePair(reader)) {
            if (pair->from.size() <= text.size() && std::ranges::equal(pair->from, text.first(pair->from.size()))) {
                return pair;
            }
        }
        break;
    }
    return std::nullopt;
}

std::optional<CharacterPair> PlainCharacterPair(const CharacterClass& characters, uint16_t word) {
    ByteReader reader(characters.firstPairs);
    reader.Seek(word & kPairOffset);
    return TakePair(reader);
}

SubstitutionTable::SubstitutionTable(std::span<const CharacterSubstitute> substitutes, size_t unitBytes,
                                     bool isBigEndian)
    : table(CharacterClass::kExclusionSize) {
    constexpr size_t kLongest = UINT8_MAX;
    Pairs byData, byValue;
    for (const auto& [value, data] : substitutes) {
        // Each length must fit the single byte that an entry has for it.
        if (value.empty() || data.empty() || value.size() > kLongest || data.size() > kLongest) continue;
        byData.emplace(data, value);
    }
    const auto mark = [&](std::string_view character, uint16_t bits) {
        // "&" in big-endian UTF-16 is 00 26, so low is 1 and the word stands at 2 * 0x26 = 0x4C.
        const size_t low = isBigEndian ? std::min(unitBytes, character.size()) - 1 : 0;
        uint8_t* word = &table[2 * static_cast<uint8_t>(character[low])];
        StoreLe16(word, static_cast<uint16_t>(LoadLe16(word) | bits));
    };
    const auto hasOffset = [&](std::string_view value) {
        const size_t low = isBigEndian ? std::min(unitBytes, value.size()) - 1 : 0;
        return (LoadLe16(&table[2 * static_cast<uint8_t>(value[low])]) & kValueIsPlain) != 0;
    };
    firstPairs = BuildArea(byData, [&](const auto& pair, size_t offset) {
        const auto& [data, value] = pair;
        mark(data, kBeginsData);
        // A word has room for one offset of 13 bits, and a second one ORed into it would garble
        // both. Longer values, entries beyond 0x1FFF and values whose word is taken therefore go
        // to secondPairs.
        if (value.size() == unitBytes && offset <= kPairOffset && !hasOffset(value)) {
            // The offset and kBeginsData share no bit.
            mark(value, static_cast<uint16_t>(kValueIsPlain | offset));
        } else {
            byValue.emplace(value, data);
        }
    });
    // Has to follow firstPairs, whose callback fills byValue.
    secondPairs = BuildArea(byValue, [&](const auto& pair, size_t) { mark(pair.first, kBeginsValue); });
}

}  // namespace weft
