/*
 * Reads and writes the two records of restriction data: ranges with two length-prefixed ends, and
 * character classes with a fixed table and two pair areas. The writers lay out what the readers
 * take apart, but only little-endian output can be read back here. The readers return views into
 * the caller's bytes, which must outlive them.
 */
#include "formats/restrictions.h"

namespace weft {
namespace {

constexpr uint8_t kExcludesHigh = 0x01;
constexpr uint8_t kExcludesLow = 0x02;

void Append(std::vector<uint8_t>& out, ByteView bytes) {
    out.insert(out.end(), bytes.begin(), bytes.end());
}

}  // namespace

std::optional<RestrictionRange> ReadRestrictionRange(ByteView entry) {
    ByteReader in(entry);
    RestrictionRange range;
    const uint8_t flags = in.U8();
    range.excludesLow = (flags & kExcludesLow) != 0;
    range.excludesHigh = (flags & kExcludesHigh) != 0;
    in.Skip(1);
    range.low = in.Take(in.Le16());
    // The low end is padded to an even length: after 3 bytes comes one zero, and the second length
    // stands at offset 8.
    in.Skip(range.low.size() % 2);
    range.high = in.Take(in.Le16());
    return in.Ok() ? std::optional(range) : std::nullopt;
}

std::vector<uint8_t> WriteRestrictionRange(const RestrictionRange& range, ByteOrder order) {
    std::vector<uint8_t> entry;
    entry.push_back(
        static_cast<uint8_t>((range.excludesLow ? kExcludesLow : 0) | (range.excludesHigh ? kExcludesHigh : 0)));
    entry.push_back(0);
    AppendOrdered(entry, static_cast<uint16_t>(range.low.size()), order);
    Append(entry, range.low);
    if (range.low.size() % 2 != 0) entry.push_back(0);
    AppendOrdered(entry, static_cast<uint16_t>(range.high.size()), order);
    Append(entry, range.high);
    return entry;
}

std::optional<CharacterClass> TakeCharacterClass(ByteView& records) {
    ByteReader in(records);
    const uint32_t size = in.Le32();
    const size_t firstPairs = in.Le16();
    const size_t secondPairs = in.Le16();
    // The size alone tells the kind: 8 + 256 = 264 bytes is an inclusion, as an exclusion takes at
    // least 8 + 512 = 520.
    const bool inclusion = size == CharacterClass::kHeadSize + CharacterClass::kInclusionSize;

    CharacterClass characters;
    characters.table = in.Take(inclusion ? CharacterClass::kInclusionSize : CharacterClass::kExclusionSize);
    characters.firstPairs = in.Take(firstPairs);
    characters.secondPairs = in.Take(secondPairs);
    // Padding may leave the position below the size, but contents that run past it mean damage;
    // `records` moves on only for a whole record.
    if (!in.Ok() || in.Position() > size || size > records.size()) return std::nullopt;
    records = records.subspan(size);
    return characters;
}

void AppendCharacterClass(std::vector<uint8_t>& records, const CharacterClass& characters, ByteOrder order) {
    const size_t start = records.size();
    const size_t bytes = CharacterClass::kHeadSize + characters.table.size() + characters.firstPairs.size() +
                         characters.secondPairs.size();
    // Rounded up to a multiple of 4, so 526 bytes become 528; the resize at the end adds the
    // zeros.
    const size_t size = (bytes + 3) / 4 * 4;
    AppendOrdered(records, static_cast<uint32_t>(size), order);
    AppendOrdered(records, static_cast<uint16_t>(characters.firstPairs.size()), order);
    AppendOrdered(records, static_cast<uint16_t>(characters.secondPairs.size()), order);
    if (characters.IsExclusion()) {
        for (int i = 0; i < 256; ++i) AppendOrdered(records, characters.Word(static_cast<uint8_t>(i)), order);
    } else {
        Append(records, characters.table);
    }
    Append(records, characters.firstPairs);
    Append(records, characters.secondPairs);
    records.resize(start + size);
}

}  // namespace weft
