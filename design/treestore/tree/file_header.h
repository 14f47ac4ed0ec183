// What stands at the front of a type-tree file.

#pragma once

#include "design/treestore/tree/tree.h"
#include "formats/record_fields.h"

namespace weft::treestore {

inline constexpr char kMagic[12] = "QILTYPE.MAP";
// Leaves out the terminating zero, which takes the twelfth place in the array.
inline constexpr size_t kMagicLength = 11;
inline constexpr uint8_t kVersion = 3;
inline constexpr uint8_t kRevision = 52;

struct TableHead {
    uint16_t used = 0, capacity = 0, firstFree = 0;
};

struct PoolHead {
    uint16_t entries = 0, gapHead = 0;
    uint32_t size = 0;
    uint8_t recordShift = 0;
};

enum class TreeFlag : uint8_t { KeepsOldFile = 0x10, Other = 0x20 };
inline constexpr uint8_t kAccessBits = 0x07;
enum class ConversionFlag : uint8_t { WantsNameCheck = 0x01, CurrentCharSets = 0x02 };
enum class AnalysisFlag : uint8_t { Passed = 0x02 };

// The head of a file as plain values. Fields does not visit the magic, nor the entries of
// restrictionLists and componentLists, which keep the value they have.
struct FileHeader {
    static constexpr size_t kSize = 172;

    uint8_t version = 0, revision = 0;
    TableHead types, components, groups, syntaxes, numbers, items, xml;
    PoolHead pools[std::size(kPools)];
    PoolHead restrictionLists, componentLists;
    Flags<TreeFlag> flags;
    uint8_t blankSubstitute = 0;
    uint8_t language = 0, charSet = 0;
    Flags<ConversionFlag> conversion;
    uint32_t schemaStamp = 0;
    Flags<AnalysisFlag> analysis;

    // Calls field(offset, member) for each stored value, so one layout can serve both a const
    // header and one that is being filled. The offsets are bytes from the start of the file;
    // changing one makes existing files read wrongly.
    template <class Self, class Io>
    static void Fields(Self& header, Io&& field) {
        // Three 16-bit values, 6 bytes in all: the types at 14 end where the components begin at
        // 20.
        auto table = [&](size_t at, auto& head) {
            field(at, head.used);
            field(at + 2, head.capacity);
            field(at + 4, head.firstFree);
        };
        // The pools of XML texts came later and stand at the end.
        auto pools = [&](size_t first, size_t count, size_t entries, size_t sizes, size_t shifts) {
            // For i = 2 in the first call, entries lies at 34, gapHead at 36, size at 64 and
            // recordShift at 90.
            for (size_t i = 0; i < count; ++i) {
                auto& pool = header.pools[first + i];
                field(entries + 4 * i, pool.entries);
                field(entries + 4 * i + 2, pool.gapHead);
                field(sizes + 4 * i, pool.size);
                field(shifts + i, pool.recordShift);
            }
        };
        field(12, header.version);
        field(13, header.revision);
        table(14, header.types);
        table(20, header.components);
        pools(0, 6, 26, 56, 88);
        field(50, header.restrictionLists.gapHead);
        field(52, header.componentLists.gapHead);
        field(54, header.flags);
        field(55, header.blankSubstitute);
        field(80, header.restrictionLists.size);
        field(84, header.componentLists.size);
        // The order turns round here: component lists come before restriction lists, unlike their
        // gap heads and sizes.
        field(94, header.componentLists.recordShift);
        field(95, header.restrictionLists.recordShift);
        table(96, header.groups);
        table(102, header.syntaxes);
        table(108, header.numbers);
        table(114, header.items);
        field(120, header.language);
        field(121, header.charSet);
        field(122, header.conversion);
        // Four bytes at an odd offset, so field cannot count on alignment.
        field(123, header.schemaStamp);
        field(127, header.analysis);
        table(128, header.xml);
        // The last shift lies at 168 + 3 = 171, which gives kSize its 172. Both calls together
        // need ten pools.
        pools(6, 4, 134, 152, 168);
    }
};

}  // namespace weft::treestore
