// The same map for machines with other byte orders and character sets.

#include <algorithm>
#include <functional>

#include "tests/compiler/workshop.h"
#include "tests/support/hex.h"

namespace weft::test {
namespace {

// Checks what a target machine changes in a compiled map: the file extension, the byte order and
// the character set. AddRichMap fills a shop with a map that uses many sections of the file, and
// two tests compile it for different platforms. The big-endian file is compared with the
// little-endian one record by record, at offsets computed from the little-endian header. The host
// file is searched for byte sequences in its own character set.
TEST(Platforms, TellTheirExtensionAndWhetherTheyDiffer) {
    // The extension does not tell whether a platform differs: 0 and 1 both have qmc, but only 1
    // differs. A number such as ~0u gets qmc and no difference.
    const struct {
        uint32_t platform;
        const char* extension;
        int32_t differs;
    } cases[] = {{0, "qmc", 0},  {1, "qmc", 1},  {4, "hp", 1},   {5, "vld", 1},  {17, "ftx", 1},
                 {16, "qmc", 0}, {23, "lnx", 1}, {26, "qra", 0}, {27, "qmc", 0}, {~0u, "qmc", 0}};
    for (const auto& c : cases) {
        char16_t extension[10] = {};
        EXPECT_EQ(GetPlatformInfo(extension, c.platform), c.differs) << c.platform;
        EXPECT_EQ(ToUtf8(extension), c.extension);
    }
}

TEST(Platforms, CharactersWithoutAPlaceFindASubstitute) {
    // ICU calls do nothing once the error code holds a failure, so a single check after the last
    // call covers all of them. The length of -1 means that the text ends at its null character.
    const auto convert = [](const char* name, UConverterFromUCallback callback, const char16_t* text) {
        UErrorCode error = U_ZERO_ERROR;
        UConverter* converter = ucnv_open(name, &error);
        ucnv_setFromUCallBack(converter, callback, nullptr, nullptr, nullptr, &error);
        char bytes[20];
        const int32_t length = ucnv_fromUChars(converter, bytes, sizeof bytes, text, -1, &error);
        ucnv_close(converter);
        EXPECT_TRUE(U_SUCCESS(error));
        return std::string(bytes, static_cast<size_t>(length));
    };
    // The euro sign has no place in Latin-1 and gets 0x80, its position in windows-1252.
    EXPECT_EQ(convert("latin1", lumo_cnvCallback, u"a\u20AC"), "a\x80");
    // The digit 1 is F1 in EBCDIC. The letter o in the expected text is the byte 6F, which is a
    // question mark in EBCDIC, so the character without a place becomes three of them.
    EXPECT_EQ(convert(ConverterName(kCharsetEbcdic).c_str(), lumo_cnvEBCDICCallback, u"1\u6F22"), "\xF1ooo");
}

/// A map with something in every part of the file.
void AddRichMap(Workshop& shop) {
    // The umlaut and the sharp s take two bytes each in UTF-8 and one in a single-byte set, so a
    // name like this shows whether lengths are converted together with the text.
    shop.Item("Größe");
    shop.Allow("Größe", {"S", "XL"});
    shop.Item("Count");
    shop.Group("Row", {{"Größe", 2, 2}, {"Count", 0, 0, "$ != \"0\""}}, kFormatDelimited);
    shop.Delimit("Row", ",");
    shop.Control("Row", kControlTerminator, "<NL>");
    shop.Group("File", {{"Row", 0, 0}});
    const uint16_t map = shop.Map("Main", {{"Source", "File"}}, {{"Größen", "File"}},
                                  {{"Row:Größen", "=Each(Row:Source, TEXT(INDEX($)))"}});
    shop.source.AddAudit(map, "Größe:Row:Source");
    shop.Map("Each", {{"Given", "Row"}, {"Place", "Count"}}, {{"Made", "Row"}},
             {{"Größe[1]:Made", "=Größe[LAST]:Given"}, {"Count:Made", "=Place"}});
}

template <class Record>
void ExpectSameRecords(const std::vector<Record>& little, ByteView file, size_t at, const char* what) {
    for (size_t i = 0; i < little.size(); ++i) {
        Record record = little[i];
        // The big-endian file is expected to have zero in this field, so the value from the
        // little-endian map is cleared before the comparison.
        if constexpr (std::is_same_v<Record, MapRecord>) record.compiled = 0;
        Bytes bytes(Record::kSize);
        WriteRecord(record, bytes.data(), ByteOrder::Big);
        // The subspan is only valid if the file is long enough, which the caller has to check
        // first.
        EXPECT_TRUE(std::ranges::equal(bytes, file.subspan(at + i * Record::kSize, Record::kSize))) << what << ' ' << i;
    }
}

TEST(Platforms, BigEndianMapsHoldTheSameInOtherOrder) {
    Workshop shop;
    AddRichMap(shop);
    const CompiledMap little = shop.Compile("Main");
    const Bytes file = shop.TryCompile("Main", kBigEndian).file;
    ASSERT_GT(file.size(), kMapHeadSize);
    const CompiledMapHeader& header = little.Header();
    const MapLayout layout(header);
    // Offsets from the little-endian header are used on the big-endian file below. That holds only
    // if both have the same layout, so the computed end must match the file's size.
    ASSERT_EQ(layout.end, file.size());
    EXPECT_EQ(std::string(file.begin(), file.begin() + 11), kMapMagic);

    ExpectSameRecords(little.Types(), file, layout.types, "type");
    ExpectSameRecords(little.Cards(), file, layout.cards, "card");
    ExpectSameRecords(little.Maps(), file, layout.maps, "map");
    ExpectSameRecords(little.Components(), file, layout.components, "component");
    ExpectSameRecords(little.Audits(), file, layout.audits, "audit");
    // A copy, because ReverseItemPrograms changes the bytes in place.
    Bytes programs(little.ItemPrograms().begin(), little.ItemPrograms().end());
    ASSERT_TRUE(ReverseItemPrograms(programs));
    EXPECT_TRUE(
        std::equal(programs.begin(), programs.end(), file.begin() + static_cast<ptrdiff_t>(layout.itemPrograms)));

    // The entry of an id: mark, length, data.
    const auto entry = [&](Pool pool, uint32_t id) {
        // Ids start at 1 and entries have a size that is a power of two. With an exponent of 4, id
        // 3 begins (3 - 1) << 4 = 32 bytes into its pool.
        const size_t at = layout.pools[static_cast<size_t>(pool)] + ((id - 1) << header[pool].exponent);
        const size_t lengthAt = at + LayoutOf(pool).lengthAt;
        return ByteView(file).subspan(lengthAt + 2, LoadBe16(&file[lengthAt]));
    };
    // Types are numbered from the card's type downwards, so the one after File is Row. Its second
    // component is Count, which carries the rule.
    const size_t row = static_cast<size_t>(little.Cards()[0].type) + 1;
    const uint16_t rule = little.Components()[little.Types()[row].group.firstComponent + 1].rule;
    // An id of 0 means no rule, and entry would compute a wrong position from it.
    ASSERT_NE(rule, 0);
    const ByteView code = entry(Pool::Rules, rule);
    // The last part is the text "0": 0005 counts the five bytes after it, which are the character
    // set 0B, the mark 01, the length 01, the digit 30 and a closing 00.
    EXPECT_EQ(Bytes(code.begin(), code.end()), Hex("0102 0013 010C 0000 0105 0002 0005 0107 0005 0B 01 01 30 00"));
    EXPECT_EQ(entry(Pool::CardNames, little.Cards()[1].name)[1], 0);
}

TEST(Platforms, HostsHaveTheirOwnCharacters) {
    Workshop shop;
    AddRichMap(shop);
    const Bytes file = shop.TryCompile("Main", kHost).file;
    ASSERT_GT(file.size(), kMapHeadSize);
    // The cast is needed where char is signed, because EBCDIC letters lie above 7F and would
    // compare as negative numbers.
    EXPECT_TRUE(std::ranges::equal(ByteView(file).first(kMapMagicEbcdic.size()), kMapMagicEbcdic,
                                   [](uint8_t a, char b) { return a == static_cast<uint8_t>(b); }));
    const auto has = [&file](std::string_view hex) {
        const Bytes bytes = Hex(hex);
        return std::search(file.begin(), file.end(), bytes.begin(), bytes.end()) != file.end();
    };
    // The length 0005 counts the letters and not the closing 00. In the card name below, 0008
    // covers two leading zero bytes and six letters, where UTF-8 would need eight bytes for the
    // letters alone.
    EXPECT_TRUE(has("0101 0100 0005 C3 96 A4 95 A3 00"));          // the type name Count
    EXPECT_TRUE(has("0101 0100 0008 0000 C7 99 CC 59 85 95 00"));  // the card Größen, shorter than in UTF-8
    EXPECT_TRUE(has("0101 0003 01 01 6B 00"));                     // the comma
    EXPECT_TRUE(has("0101 0003 01 01 15 00"));                     // the line end
    EXPECT_TRUE(has("0107 0005 02 01 01 F0 00"));                  // "0" in a rule
}

}  // namespace
}  // namespace weft::test
