// Properties of types: items as the engine reads them, and texts with their symbols.

#include <algorithm>

#include "formats/character_pairs.h"
#include "formats/presentations.h"
#include "tests/compiler/workshop.h"
#include "tests/support/hex.h"

namespace weft::test {
namespace {

// Sets the properties of items and groups through the tree functions, compiles a map that copies
// the type to itself, and compares the stored record and its pool entries byte by byte. The
// fixture keeps one shop for the whole test and only the latest compiled map. A record returned by
// Compile lives inside that map, so the next Compile ends its life; what is needed longer must be
// copied or checked first. Entry also reads from the latest map.
std::string HexText(ByteView bytes) {
    std::string text;
    for (const uint8_t byte : bytes) text += FormatTemplate(text.empty() ? "%02X" : " %02X", unsigned{byte});
    return text;
}

/// Compiles a map that copies the item and gives its record.
class CompiledTypes : public testing::Test {
  protected:
    const TypeRecord& Compile(const std::string& item, uint32_t platform = kLinux) {
        // Earlier maps stay in the shop, so the counter gives each one its own name: Map1, Map2
        // and so on.
        const std::string name = "Map" + std::to_string(++count_);
        shop.Map(name, {{"Source", item}}, {{"Target", item}}, {{"Target", "=Source"}});
        Workshop::Result result = shop.TryCompile(name, platform);
        // ASSERT_EQ cannot be used here, because it returns without a value and this method has to
        // return a reference.
        EXPECT_EQ(result.status, kCompiled) << result.object;
        // Replaces the previous map, which invalidates any reference from an earlier Compile.
        map.emplace(std::move(result.file));
        return map->Types()[map->Cards()[0].type];
    }
    std::string Entry(Pool pool, uint32_t id) const { return HexText(map->Entry(pool, id)); }

    Workshop shop;
    // Empty until the first Compile, so Entry must not be called before it.
    std::optional<CompiledMap> map;

  private:
    int count_ = 0;
};

TEST_F(CompiledTypes, TextsOfSyntaxHaveSymbols) {
    struct Case {
        const char* text;
        CharsetCode charset;
        uint32_t platform;
        const char* literal;
    };
    const std::string longText(150, 'x');
    // A run of text is cut after 100 bytes, so 150 characters become a part of hex 64 and a part
    // of hex 32, which is 100 and 50.
    const std::string longLiteral =
        "01 64 " + HexText(ByteView(Bytes(100, 'x'))) + " 01 32 " + HexText(ByteView(Bytes(50, 'x')));
    // The mark 01 is followed by a length and that many bytes; symbols such as <WSP> are single
    // marks that interrupt the text. IGNORE is 06 and three literals, each after its own length:
    // for /a/ that is 03, then 01 01 61, and an empty one is 00. <NL> depends on the platform, 0A
    // on Linux and 0D 0A on platform 0. Names that are not symbols, like <CRX>, and bad hex, like
    // <<0G>>, stay ordinary text.
    const Case cases[] = {
        {"a<cr>b", 0, kLinux, "01 03 61 0D 62"},
        {"<SO><SOH><CRX>", 0, kLinux, "01 07 0E 01 3C 43 52 58 3E"},
        {"<NL>", 0, kLinux, "01 01 0A"},
        {"<NL>", 0, 0, "01 02 0D 0A"},
        {"<<0d>><<0G>>", 0, kLinux, "01 07 0D 3C 3C 30 47 3E 3E"},
        {"a<WSP><OWSP>b<ANYQUOTE><QUOTE>", 0, kLinux, "01 01 61 02 03 01 01 62 04 05"},
        {"<IGNORE>", 0, kLinux, "06 00 00 00"},
        {"<IGNORE/a/<SP>/<CR>>", 0, kLinux, "06 03 01 01 61 03 01 01 20 03 01 01 0D"},
        {"€é", 0, kLinux, "01 02 80 E9"},
        {"é", kCharsetUtf8, kLinux, "01 02 C3 A9"},
        {"a<KSP>", kCharsetUtf16Be, kLinux, "01 03 00 61 20"},
        {"A1<SP>", kCharsetEbcdic, kLinux, "01 03 C1 F1 40"},
        {longText.c_str(), 0, kLinux, longLiteral.c_str()},
    };
    int number = 0;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        const std::string name = "T" + std::to_string(++number);
        shop.Item(name);
        StructControlChar control{};
        // The structure takes a pointer to writable characters, so the literal is copied into a
        // string that lives until SetControl is done.
        std::string text = c.text;
        control.byInput = text.data();
        control.nInputLen = static_cast<int32_t>(text.size());
        control.byCharSet = c.charset;
        control.bFind = 1;
        ASSERT_TRUE(SetControl(shop.tree, shop.tree.At(name), kControlInitiator, &control));
        const TypeRecord& type = Compile(name, c.platform);
        EXPECT_EQ(Entry(Pool::Literals, type.initiator), c.literal);
        // The upper four bits of the flags hold the character set.
        EXPECT_EQ(type.initiatorFlags.bits >> 4, c.charset);
    }
}

TEST_F(CompiledTypes, LongJapaneseTextsKeepTheirSegments) {
    std::string text;
    // At 120 characters the text is longer than the 100 that fit into one part, so it is stored in
    // several. Reading it back must join them without losing or splitting a character.
    for (int i = 0; i < 120; ++i) text += "漢";
    shop.Item("Text", kCharsetUtf8);
    shop.Allow("Text", {text});
    const TypeRecord& type = Compile("Text");
    const ByteView literal = map->Entry(Pool::Restrictions, type.item.restriction);
    EXPECT_EQ(LiteralText(literal), text);
}

TEST_F(CompiledTypes, NumbersAndDates) {
    char point[] = ".", comma[] = ",", none[] = "N/A", star[] = "*";
    uint16_t type = shop.tree.Add("", "Plain", kClassItem);
    // The same structure serves all three number items, and each keeps the values set for the one
    // before unless they are overwritten.
    StructNumberAttributes number{};
    number.wMin = 1;
    number.wMax = 5;
    ASSERT_TRUE(SetNumberAttributes(shop.tree, type, &number));
    // Copies the fields, since the next Compile replaces the map they come from.
    const ItemFields plain = Compile("Plain").item;
    // Each sign is stored as a code, a length and the character: 05 01 2D is the minus.
    EXPECT_EQ(Entry(Pool::Presentations, plain.presentation), "03 05 01 2D 06 01 2B 04 01 2B 00");
    EXPECT_EQ(plain.maxIntDigits, 5);

    type = shop.tree.Add("", "Money", kClassItem);
    number.wPresent = 1;
    number.wRightMin = number.wRightMax = 2;
    number.lpbyDecSep = point;
    number.lpbyNumSep = comma;
    number.nDecSepLen = number.nNumSepLen = 1;
    number.byDecSepFlags = 0x09;
    number.byNumSepFlags = 0x01;
    number.lpbyBuildNone = none;
    number.nBuildNoneLen = 3;
    number.paPad = {star, 1, 12, 1, 0x10, 0xA0, 1};
    ASSERT_TRUE(SetNumberAttributes(shop.tree, type, &number));
    const ItemFields money = Compile("Money").item;
    // Compared with Plain, the text N/A comes first with its length 03 00, and the two separators
    // are appended as 07 01 2C for the comma and 0F 01 2E for the point.
    EXPECT_EQ(Entry(Pool::Presentations, money.presentation),
              "01 03 00 4E 2F 41 03 05 01 2D 06 01 2B 04 01 2B 07 01 2C 0F 01 2E 00");
    EXPECT_EQ(Entry(Pool::Literals, money.pad), "01 00 2A");
    EXPECT_EQ(money.padFlags.bits, 0x03);
    EXPECT_EQ(money.paddedSize, 12);
    EXPECT_EQ(money.maxFracDigits, 2);

    // Every value of a fixed number has its size: 1,234,567.89 with a sign.
    type = shop.tree.Add("", "Fixed", kClassItem);
    number.wMin = number.wMax = 9;
    number.byNumSepFlags = 0x09;
    number.bySign = 2;
    // Removes the padding left over from Money, so that the size follows from the digits alone.
    number.paPad = {};
    ASSERT_TRUE(SetNumberAttributes(shop.tree, type, &number));
    // Nine digits, two of them after the point, need two commas and one point, which makes 12
    // characters, and the sign makes 13.
    EXPECT_EQ(Compile("Fixed").item.maxSize, 13);

    type = shop.tree.Add("", "Day", kClassItem);
    // The high bit of 0x81 marks a separator, and the low bits give its length of one byte.
    uint8_t format[] = {2, 0x81, '-', 7, 0x40 | 13};
    StructDateTimeAttributes date{};
    date.byDTDString = format;
    date.nDTLen = sizeof format;
    date.byCharset = kCharsetUtf16Le;
    ASSERT_TRUE(SetDateTimeAttributes(shop.tree, type, &date));
    const ItemFields day = Compile("Day").item;
    // In UTF-16 the hyphen takes two bytes, so 81 2D becomes 82 2D 00. The sizes count bytes as
    // well: 12 to 18 are six to nine characters.
    EXPECT_EQ(Entry(Pool::Presentations, day.presentation), "02 82 2D 00 07 4D 00");
    EXPECT_EQ(day.minSize, 12);
    EXPECT_EQ(day.maxSize, 18);
}

TEST_F(CompiledTypes, RestrictionsAreOrderedByLength) {
    shop.Item("Text");
    // The longer values must come first in the compiled list. Values of equal length keep their
    // order, so b stays before a, and the empty value is left out.
    shop.Allow("Text", {"b", "ccc", "a", "", "dd"});
    shop.Item("One");
    shop.Allow("One", {"x"});
    std::string values;
    const TypeRecord& text = Compile("Text");
    // The values are collected before One is compiled, because the list belongs to the current
    // map.
    for (const uint16_t id : map->RestrictionsOf(text)) values += LiteralText(map->Entry(Pool::Restrictions, id)) + ' ';
    EXPECT_EQ(values, "ccc dd b a ");
    const TypeRecord& one = Compile("One");
    // A single value needs no list, so the restriction points straight to its literal.
    EXPECT_FALSE(one.state.Has(TypeState::RestrictionList));
    EXPECT_EQ(Entry(Pool::Restrictions, one.item.restriction), "01 01 78");
}

TEST_F(CompiledTypes, CharactersAreAllowedOrTakeEachOthersPlace) {
    const auto addItem = [this](const std::string& name, CharsetCode charset, bool isExclusion,
                                std::initializer_list<std::pair<const char*, const char*>> pairs) {
        const uint16_t type = shop.Item(name, charset);
        StructTypeInfo info{};
        // Read first, so that only the two restriction fields change and the rest of the item
        // stays as it was.
        EXPECT_TRUE(GetTypeInfo(shop.tree, type, &info));
        info.byRestrictionType = kRestrictCharacters;
        info.bRuleExclude = isExclusion;
        EXPECT_TRUE(SetTypeInfo(shop.tree, type, &info));
        for (const auto& [low, high] : pairs) {
            auto member = std::make_unique<StructMember>();
            *member = {};
            // Copies at most 100 bytes and returns how many, which becomes the length; no
            // terminator is written.
            member->memberLen = static_cast<int16_t>(std::string_view(low).copy(member->member, 100));
            member->member2Len = static_cast<int16_t>(std::string_view(high).copy(member->member2, 100));
            EXPECT_TRUE(AddMember(shop.tree, type, member.get()));
        }
    };
    addItem("Host", kCharsetEbcdic, false, {{"<LETTERUPPER>", "<DIGIT>"}, {"<CR>", "."}, {"ä", ""}});
    const TypeRecord& host = Compile("Host");
    const CharacterClass* characters = map->CharacterClassOf(host);
    ASSERT_NE(characters, nullptr);
    // Value 1 marks characters from the first column: 26 capital letters, the carriage return and
    // ä make 28. Value 2 marks those from the second: ten digits and the full stop make 11.
    EXPECT_EQ(std::ranges::count(characters->table, 1), 28);
    EXPECT_EQ(std::ranges::count(characters->table, 2), 11);
    // In EBCDIC, C1 is A, 43 is ä and F9 is 9.
    EXPECT_EQ(characters->table[0xC1], 1);
    EXPECT_EQ(characters->table[0x43], 1);
    EXPECT_EQ(characters->table[0xF9], 2);

    addItem("Converted", 30, false, {{"<CR>", ""}, {"<LETTER>", "[ab]"}});
    const TypeRecord& converted = Compile("Converted");
    const auto expectPattern = [&](const TypeRecord& type, std::u16string_view pattern) {
        const ByteView table = map->CharacterClassOf(type)->table;
        // For these character sets the table holds a pattern in UTF-16 instead of one value per
        // byte, so unit i starts at byte 2 * i.
        for (size_t i = 0; i < pattern.size(); ++i) EXPECT_EQ(LoadLe16(&table[2 * i]), pattern[i]) << i;
    };
    expectPattern(converted, u"\\u000d+[:L:][ab]+");
    addItem("Price", kCharsetUtf8, false, {{"€", "<DIGIT>"}});
    expectPattern(Compile("Price"), u"€[:N:]+");
    // Too many to stand one by one.
    addItem("Many", 30, false,
            {{"<CR>", "<DIGIT>"},
             {"<LF>", "<DIGIT>"},
             {"<HT>", "<DIGIT>"},
             {"<FF>", "<DIGIT>"},
             {"<VT>", "<DIGIT>"},
             {"<SP>", "<DIGIT>"},
             {"<FS>", "<DIGIT>"},
             {"<GS>", "<DIGIT>"},
             {"<RS>", "<DIGIT>"},
             {"<US>", "<DIGIT>"},
             {"a", "a"},
             {"c", "a"},
             {"b", "-"}});
    // Longer lists are gathered into one set for each column. Repeated members appear once, such
    // as <DIGIT>, which is given ten times. The letters a, c and b arrive out of order and still
    // become the range a-c, and the hyphen is escaped so that it is not read as a range.
    expectPattern(Compile("Many"),
                  u"[\\u000d\\u000a\\u0009\\u000c\\u000b\\u0020\\u001c\\u001d\\u001e\\u001fa-c][[:N:]\\u002da]+");

    // With exclusion set, the columns are a value and the text that replaces it in the data.
    // <<3C>> is the character < in hex.
    addItem("Web", kCharsetUtf8, true, {{"&", "&amp;"}, {"<<3C>>", "&lt;"}, {"--", "&dash;"}});
    const TypeRecord& web = Compile("Web");
    const CharacterClass& pairs = *map->CharacterClassOf(web);
    const auto textOf = [](ByteView bytes) { return std::string(bytes.begin(), bytes.end()); };
    const Bytes data = Hex("26 6C 74 3B 61");  // &lt;a
    ASSERT_TRUE((pairs.Word('&') & kBeginsData) != 0);
    // firstPairs leads from data to value: the bytes spell &lt;a, the pair matches the first four,
    // and the a is left alone.
    EXPECT_EQ(textOf(FindCharacterPair(pairs.firstPairs, data)->to), "<");
    EXPECT_EQ(textOf(PlainCharacterPair(pairs, pairs.Word('<'))->from), "&lt;");
    // A single hyphen can begin the value -- but is no value itself, so it has the one flag and
    // not the other.
    EXPECT_EQ(pairs.Word('-') & (kValueIsPlain | kBeginsValue), kBeginsValue);
    // secondPairs leads back from value to data. Of three hyphens the first two match, while a
    // lone hyphen finds no pair.
    EXPECT_EQ(textOf(FindCharacterPair(pairs.secondPairs, Hex("2D 2D 2D"))->to), "&dash;");
    EXPECT_FALSE(FindCharacterPair(pairs.secondPairs, Hex("2D")));
}

TEST_F(CompiledTypes, VariableSyntaxNamesItsItem) {
    const uint16_t separator = shop.tree.Add("", "Separator", kClassItem);
    StructTypeInfo info{};
    ASSERT_TRUE(GetTypeInfo(shop.tree, separator, &info));
    StructSyntaxAttributes syntax{};
    ASSERT_TRUE(SetSyntaxAttributes(shop.tree, separator, &syntax));
    shop.Item("A");
    // Separator is an ordinary component of Row and also supplies the delimiter, so it comes
    // before the A values that it separates.
    shop.Group("Row", {{"Separator"}, {"A", 0, 0}}, kFormatDelimited);
    StructDelimitedAttributes delimited{};
    char standIn[] = "*", comment[] = "";
    delimited.ccDelimiter.hType = separator;
    delimited.ccDelimiter.bTypeName = 1;
    // The text to use when the item gives no delimiter; it ends up in defaultDelimiter.
    delimited.ccDelimiter.byOutput = standIn;
    delimited.ccDelimiter.nOutputLen = 1;
    delimited.lpszComment = comment;
    ASSERT_TRUE(SetDelimitedAttributes(shop.tree, shop.tree.At("Row"), &delimited));
    const TypeRecord& row = Compile("Row");
    // With a variable delimiter the field holds the id of a type and not of a literal, so it must
    // be read as a TypeId. The flags tell the two apart.
    EXPECT_EQ(map->TypeName(TypeId{row.group.delimiter}), "Separator");
    EXPECT_EQ(LiteralOf(*map, row.group.defaultDelimiter), "*");
    EXPECT_EQ(row.group.delimiterFlags.bits & 3, 3);
}

}  // namespace
}  // namespace weft::test
