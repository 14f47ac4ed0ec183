// The records of earlier revisions were shorter, and their header too.

#include <algorithm>
#include <span>

#include "design/treestore/older/older_files.h"
#include "design/treestore/tree/file_header.h"

namespace weft::treestore {

namespace {

/// Bytes that lie elsewhere today.
struct Move {
    // Offsets within one record: `from` in the old form, `to` in today's.
    uint8_t from, size, to;
};

// `size` is the length in the file, which may be more than the moves carry over.
struct OldRecord {
    size_t size;
    std::span<const Move> moves;  ///< empty: all bytes keep their places
};

// The last two of the 32 bytes are dropped.
constexpr Move kTypes32[] = {{0, 30, 0}};
constexpr Move kItems32[] = {{0, 26, 0}};
// Gaps between the targets are fields that came later, and they stay zero. In the 40-byte numbers,
// bytes 36 and 37 go to 38, which leaves 36 and 37 empty; in the 24-byte items, bytes 14 to 19 go
// to 16, which leaves 14 and 15 empty.
constexpr Move kNumbers40[] = {{0, 36, 0}, {36, 2, 38}, {38, 2, 40}},
               kItems24[] = {{0, 14, 0}, {14, 6, 16}, {20, 4, 22}};
// Here the gaps are bytes 38 and 39 of numbers, and 16 to 19 of items.
constexpr Move kFirstNumbers[] = {{0, 38, 0}, {38, 2, 40}}, kFirstItems[] = {{0, 16, 0}, {16, 2, 20}, {18, 4, 22}};
constexpr Move kComponents16[] = {{0, 16, 0}};

constexpr OldRecord kType{TypeRecord::kSize, {}}, kNumber{NumberRecord::kSize, {}}, kItem{ItemRecord::kSize, {}},
    kComponent{ComponentRecord::kSize, {}};

/// Which records the files of these revisions hold: types, number items, other items, components. Where two fit, the
/// size of the file decides, as the versions in files are not always right.
struct Layout {
    // Both ends are included, and ranges overlap: revision 38 fits three rows. The first row that
    // also matches in size is taken, so the order of the rows counts.
    uint8_t first, last;
    OldRecord types, numbers, items, components;
    bool isOfFirstVersions = false;
};
constexpr Layout kLayouts[] = {
    {22, 39, {32, kTypes32}, {40, kFirstNumbers}, {22, kFirstItems}, {16, kComponents16}, true},
    {40, 51, kType, {40, kFirstNumbers}, {22, kFirstItems}, {16, kComponents16}, true},
    {50, 51, kType, kNumber, kItem, kComponent},
    {37, 49, kType, kNumber, {32, kItems32}, kComponent},
    {37, 39, {32, kTypes32}, kNumber, {32, kItems32}, kComponent},
    {30, 36, {32, kTypes32}, {40, kNumbers40}, {24, kItems24}, kComponent},
};

// Tables lie in the file with their unused slots, so the capacity counts and not the number of
// records in use.
size_t TableBytes(const FileHeader& header, const Layout& layout) {
    return header.types.capacity * layout.types.size + header.groups.capacity * GroupRecord::kSize +
           header.syntaxes.capacity * SyntaxRecord::kSize + header.numbers.capacity * layout.numbers.size +
           header.items.capacity * layout.items.size + header.components.capacity * layout.components.size +
           header.xml.capacity * XmlRecord::kSize;
}

/// Everything between the header and the tables keeps its form.
size_t TextBytes(const FileHeader& header) {
    size_t size = size_t{header.restrictionLists.size} + header.componentLists.size;
    for (const PoolHead& pool : header.pools) {
        // A pool takes its bytes and two more for each entry. One of size 0 takes nothing,
        // whatever its entry count says.
        if (pool.size != 0) size += pool.size + size_t{pool.entries} * sizeof(uint16_t);
    }
    return size;
}

void Append(std::vector<uint8_t>& file, ByteView bytes) {
    file.insert(file.end(), bytes.begin(), bytes.end());
}

// Copies one table from `in`, whose position must be at its start. `size` is the length of today's
// record.
void AppendTable(std::vector<uint8_t>& file, ByteReader& in, const TableHead& head, const OldRecord& old, size_t size) {
    const ByteView bytes = in.Take(head.capacity * old.size);
    if (old.moves.empty()) return Append(file, bytes);
    for (size_t at = 0; at < bytes.size(); at += old.size) {
        const size_t to = file.size();
        // The new bytes are zero, which is what fields without an old counterpart keep.
        file.resize(to + size);
        for (const Move& move : old.moves) std::copy_n(&bytes[at + move.from], move.size, &file[to + move.to]);
    }
}

/// A header of today's size, with the pools that came later empty.
std::vector<uint8_t> AdoptHeader(ByteView file, size_t size) {
    constexpr size_t kLateShifts = 168, kLatePools = 4;
    constexpr uint8_t kDefaultShift = 4;
    std::vector<uint8_t> header(file.begin(), file.begin() + static_cast<std::ptrdiff_t>(size));
    header.resize(FileHeader::kSize);
    // A short header ends before these bytes, and growing it left them zero. The pools themselves
    // stay at size 0.
    if (size < FileHeader::kSize) std::fill_n(&header[kLateShifts], kLatePools, kDefaultShift);
    return header;
}

}  // namespace

// Picks the layout by arithmetic: the header's counts, multiplied by a row's record sizes, must
// give the length of the file to the byte. The result has today's header and record sizes, with
// the tables in their old order.
std::optional<std::vector<uint8_t>> AdoptLayout(ByteView file, FileAge& age) {
    constexpr uint8_t kFirstWithXml = 48;
    constexpr size_t kHeaderBeforeXml = 128;
    const size_t headerSize = age.revision < kFirstWithXml ? kHeaderBeforeXml : FileHeader::kSize;
    if (file.size() < headerSize) return std::nullopt;
    std::vector<uint8_t> adopted = AdoptHeader(file, headerSize);
    // Read from the adopted copy, as the file itself may have just the 128 bytes.
    const FileHeader header = ReadRecord<FileHeader>(adopted.data());
    const size_t textBytes = TextBytes(header), rest = file.size() - headerSize;
    const auto layout = std::ranges::find_if(kLayouts, [&](const Layout& candidate) {
        return age.revision >= candidate.first && age.revision <= candidate.last &&
               !(candidate.isOfFirstVersions && age.version == kVersion) &&
               textBytes + TableBytes(header, candidate) == rest;
    });
    if (layout == std::end(kLayouts)) return std::nullopt;
    // The size has shown that the file is not of the first versions, whatever it says. Upgrade
    // picks its steps by this corrected version.
    if (!layout->isOfFirstVersions) age.version = kVersion;

    // What follows reads the file front to back without offsets, so the order of the calls is the
    // order of the tables. TextBytes and TableBytes must count the same parts.
    ByteReader in(file.subspan(headerSize));
    Append(adopted, in.Take(textBytes));
    AppendTable(adopted, in, header.types, layout->types, TypeRecord::kSize);
    Append(adopted, in.Take(header.groups.capacity * GroupRecord::kSize));
    Append(adopted, in.Take(header.syntaxes.capacity * SyntaxRecord::kSize));
    AppendTable(adopted, in, header.numbers, layout->numbers, NumberRecord::kSize);
    AppendTable(adopted, in, header.items, layout->items, ItemRecord::kSize);
    AppendTable(adopted, in, header.components, layout->components, ComponentRecord::kSize);
    Append(adopted, in.Take(header.xml.capacity * XmlRecord::kSize));
    return adopted;
}

/// The first version went on for a while when the second one was there. Nothing tells what its items held.
static bool HasOneItemTable(FileAge age) {
    return age.version == 1 && age.revision > 25;
}

// The file must reach past byte 13, as both bytes are read without a check. Older is the answer
// for revisions that are refused, an empty result for files whose layout or contents do not fit.
ReadTree ReadOlderTree(ByteView file) {
    constexpr size_t kVersionAt = 12, kRevisionAt = 13;
    constexpr uint8_t kOldest = 22;
    FileAge age{file[kVersionAt], file[kRevisionAt]};
    if (age.revision < kOldest || HasOneItemTable(age)) return {ReadResult::Older, nullptr};
    std::optional<std::vector<uint8_t>> adopted = AdoptLayout(file, age);
    if (!adopted) return {};
    (*adopted)[kRevisionAt] = kRevision;
    // The copy now bears the present revision, or DecodeTree would call it older again. The true
    // one lives on in `age`, which Upgrade needs.
    ReadTree read = DecodeTree(*adopted);
    try {
        if (read.result == ReadResult::Ok && !Upgrade(*read.tree, age)) return {ReadResult::Older, nullptr};
    } catch (const TreeFailure&) {
        return {};  // its texts do not fit any more
    } catch (const TreeRefusal&) {
        return {};
    }
    return read;
}

}  // namespace weft::treestore
