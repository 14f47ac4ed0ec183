/*
 * Works out three things about the bytes of one item: what is left without its pads, whether its
 * characters are allowed, and where its data end when some of them are written as others. The
 * functions take views of the caller's data and give back a shorter view, a yes or no, or an
 * offset, and they keep nothing between calls.
 */
#include "engine/types/item_rules.h"

#include <bit>
#include <string>

#include "engine/values/charset_reader.h"
#include "engine/values/text_convert.h"
#include "formats/character_pairs.h"
#include "host/bytes.h"

namespace weft::engine {

namespace {

/// How often the byte is repeated at one end of the data. Looks at eight together.
size_t CountRepeated(std::string_view data, char byte, bool left) {
    // Multiplying by this puts the byte in all eight places: 0x20 gives 0x2020202020202020.
    constexpr uint64_t kEachByte = 0x0101010101010101;
    const uint64_t repeated = kEachByte * static_cast<uint8_t>(byte);
    size_t count = 0;
    for (; data.size() - count >= sizeof repeated; count += sizeof repeated) {
        const char* const word = data.data() + (left ? count : data.size() - count - sizeof repeated);
        const uint64_t others = LoadLe64(word) ^ repeated;
        // Equal bytes become zero. The first byte in memory is the lowest of the word, so zero
        // bits are counted from the low end for the left and from the high end for the right: 17
        // zero bits are 2 whole bytes.
        if (others != 0)
            return count + static_cast<size_t>(left ? std::countr_zero(others) : std::countl_zero(others)) / 8;
    }
    while (count < data.size() && data[left ? count : data.size() - count - 1] == byte) ++count;
    return count;
}

/// Bytes of whole pads at one end of the data, `most` at most.
size_t SizeOfPads(std::string_view data, const std::string& pad, bool left, size_t most) {
    if (pad.size() == 1) return std::min(CountRepeated(data, pad[0], left), most);
    size_t size = 0;
    while (size + pad.size() <= most && data.substr(left ? size : data.size() - size - pad.size(), pad.size()) == pad)
        size += pad.size();
    return size;
}

}  // namespace

std::string_view WithoutPads(const InputItem& item, std::string_view data) {
    const std::string& pad = item.pad.text;
    // A value of zeros must keep a digit, so with a zero pad at least one pad's size stays, more
    // if minBytes asks for it. With other pads nothing is held back, and data of pads alone become
    // empty.
    const size_t least = item.pad.isZero ? std::max<size_t>(item.minBytes, pad.size()) : 0;
    const size_t pads = SizeOfPads(data, pad, item.pad.left, data.size() - std::min(least, data.size()));
    size_t size = data.size() - pads;
    if (size != 0 && size < item.minBytes) {
        // Rounded up to whole pads: with minBytes 5, a pad of 2 bytes and 2 bytes left, (5 - 2 +
        // 1) / 2 = 2 pads go back, which makes 6 bytes. No more go back than were taken off.
        const size_t missing = (item.minBytes - size + pad.size() - 1) / pad.size();
        size += std::min(missing * pad.size(), pads);
    }
    return data.substr(item.pad.left ? data.size() - size : 0, size);
}

bool FitsCharacters(const TextState& state, const InputRestriction& restriction, const Charset& set,
                    std::string_view value) {
    if (restriction.sets) {
        std::u16string text;
        // Text that cannot be decoded does not fit.
        return DecodeText(state, set, value, text) && restriction.sets->Fit(text);
    }
    // The first character needs one bit in its table entry, those after it the other. Characters
    // beyond the table are refused, and an empty value fits.
    constexpr uint8_t kMayBegin = 1, kMayFollow = 2;
    const ByteView table = restriction.characters->table;
    uint8_t wanted = kMayBegin;
    for (CharacterReader reader(set, value); !reader.AtEnd(); wanted = kMayFollow) {
        reader.Next();
        const std::string_view bytes = reader.Bytes();
        const char32_t character = set.form == CharForm::Byte ? static_cast<uint8_t>(bytes[0]) : reader.CodePoint();
        if (character >= table.size() || !(table[character] & wanted)) return false;
    }
    return true;
}

size_t EndOfSubstituted(TextState& state, const CharacterClass& characters, const Charset& set, const StopSet& stops,
                        std::string_view data) {
    bool doubleByte = false;
    for (size_t at = 0; at < data.size();) {
        const std::string_view rest = data.substr(at);
        std::optional<CharacterPair> pair;
        if (characters.Word(KeyOf(set, data, at)) & kBeginsData)
            pair = FindCharacterPair(characters.firstPairs, AsBytes(rest));
        // Pairs come before stops: in \" the whole pair is stepped over, so the quote in it is not
        // taken for the end.
        if (pair && !pair->from.empty()) {
            at += pair->from.size();
            continue;
        }
        if (stops.Keys().Has(data[at]) && stops.LongestAt(state, rest) != 0) return at;
        // At least one byte, so that the loop moves on even when no character is recognised.
        at += std::max<size_t>(FirstCharacter(set, rest, doubleByte), 1);
    }
    return data.size();
}

}  // namespace weft::engine
