// What the entries of compiled maps hold: literals, presentations, restrictions, item programs, database keys.

#include <gtest/gtest.h>

#include "formats/character_pairs.h"
#include "formats/database_key.h"
#include "formats/item_program.h"
#include "formats/literals.h"
#include "formats/presentations.h"
#include "formats/restrictions.h"
#include "tests/support/hex.h"

namespace weft {
namespace {

using test::Bytes;
using test::Hex;

// Copies the bytes, so the returned string stays valid even when they belong to a temporary.
std::string Text(ByteView bytes) {
    return {bytes.begin(), bytes.end()};
}

// ------------------------------------------------------------------------------------------------------- literals

TEST(Literals, ElementsAndTheirLengths) {
    Bytes literal;
    AppendLiteralText(literal, AsBytes("AB"));
    AppendLiteralSymbol(literal, LiteralCode::WhiteSpace);
    AppendLiteralSymbol(literal, LiteralCode::OptionalWhiteSpace);
    AppendLiteralSymbol(literal, LiteralCode::OpeningQuote);
    // Ignored text is code 06 and then three counted strings, in the order of the arguments: 00
    // for the empty one, 05 for 01 03 616263, and 01 for 02.
    EXPECT_TRUE(AppendIgnoredText(literal, {}, Hex("01 03 616263"), Hex("02")));
    // A byte that is no element code stands for itself, without a length. '#' is 0x23, so the
    // reader reports code 35 with the byte as its text.
    literal.push_back('#');
    EXPECT_EQ(literal, Hex("01 02 4142  02  03  04  06 00 05 01 03 616263 01 02  23"));

    std::string seen;
    for (LiteralReader reader(literal); auto element = reader.Next();) {
        // Code 6 adds no text to the result: the strings of ignored text do not come out through
        // this member.
        seen += std::to_string(static_cast<int>(element->code)) + Text(element->text) + ' ';
    }
    EXPECT_EQ(seen, "1AB 2 3 4 6 35# ");
    // The terms follow the elements: 2 for "AB", 512 for each white-space symbol, 1 for the quote,
    // 5 for the ignored text, 1 for '#'.
    EXPECT_EQ(LiteralWidth(literal), 2u + 512 + 512 + 1 + 5 + 1);
}

TEST(Literals, LongTextTakesSeveralElements) {
    Bytes literal;
    AppendLiteralText(literal, Bytes(300, 'x'));
    // One length byte counts to 255 at most, so 300 characters need two elements, each with a code
    // and a length byte: 300 + 2 * 2 = 304.
    EXPECT_EQ(literal.size(), 304u);
    EXPECT_EQ(LiteralWidth(literal), 300u);
    // 256 is the first length that one length byte cannot hold. Ignored text is not split as plain
    // text is, so the call reports failure.
    EXPECT_FALSE(AppendIgnoredText(literal, Bytes(256), {}, {}));
}

TEST(Literals, DamagedOnesEndWithoutTheBadElement) {
    // Behind the good element 01 01 41 come a text that claims 5 bytes and has 1, an ignored text
    // whose second string claims 9 and has none, and a text code without a length.
    for (const char* hex : {"01 01 41 01 05 42", "01 01 41 06 01 41 09", "01 01 41 01"}) {
        const Bytes literal = Hex(hex);
        LiteralReader reader(literal);
        EXPECT_TRUE(reader.Next());
        EXPECT_FALSE(reader.Next()) << hex;
        // Next() gives nothing at the plain end of a literal too; Ok() is what tells damage from
        // the end.
        EXPECT_FALSE(reader.Ok()) << hex;
    }
}

TEST(Literals, PadTexts) {
    EXPECT_EQ(WritePadText(AsBytes("*"), ByteOrder::Big), Hex("0001 2A"));
    EXPECT_EQ(Text(ReadPadText(WritePadText(AsBytes("*")))), "*");
    // The count, read as little-endian, is 2 but one byte follows: the result is empty, not the
    // shorter text.
    EXPECT_TRUE(ReadPadText(Hex("0200 2A")).empty());
}

// -------------------------------------------------------------------------------------------------- presentations

TEST(Presentations, NumberElements) {
    // The flags are folded into the code byte: the first turns Thousands from 07 into 08, the
    // second ItemThousands from 09 into 0A, and both together give 0C. Type numbers follow the
    // byte order (0x0102 is 0201 or 0102), but the count of a None text is 0300 in both.
    const struct {
        NumberElement element;
        const char* little;
        const char* big;
    } cases[] = {
        {{NumberCode::None, AsBytes("n/a")}, "01 0300 6E2F61", "01 0300 6E2F61"},
        {{NumberCode::Zero, AsBytes("-")}, "02 01 2D", "02 01 2D"},
        {{NumberCode::LeadingSign}, "03", "03"},
        {{NumberCode::LeadingMinus, AsBytes("-")}, "05 01 2D", "05 01 2D"},
        {{NumberCode::Thousands, AsBytes(",")}, "07 01 2C", "07 01 2C"},
        {{NumberCode::Thousands, AsBytes(","), true}, "08 01 2C", "08 01 2C"},
        {{NumberCode::ItemThousands, AsBytes(","), false, false, 0x0102}, "09 0201 01 2C", "09 0102 01 2C"},
        {{NumberCode::ItemThousands, {}, false, true, 3}, "0A 0300 00", "0A 0003 00"},
        {{NumberCode::ItemThousands, {}, true, true, 3}, "0C 0300 00", "0C 0003 00"},
        {{NumberCode::Decimal, AsBytes("."), true}, "0F 01 2E", "0F 01 2E"},
        {{NumberCode::ItemDecimal, AsBytes("."), true, false, 3}, "12 0300 01 2E", "12 0003 01 2E"},
        {{NumberCode::ImpliedPlaces, {}, false, false, 0, 4}, "14 04", "14 04"},
        {{NumberCode::TrailingPlusToo, AsBytes("+")}, "1B 01 2B", "1B 01 2B"},
    };
    Bytes all = {kBeforeDecimal};
    for (const auto& c : cases) {
        Bytes big;
        AppendNumberElement(big, c.element, ByteOrder::Big);
        EXPECT_EQ(big, Hex(c.big));
        // An offset and not an iterator, because appending may move the buffer.
        const size_t start = all.size();
        AppendNumberElement(all, c.element);
        EXPECT_EQ(Bytes(all.begin() + static_cast<ptrdiff_t>(start), all.end()), Hex(c.little));
        all.push_back(kAfterDecimal);
    }
    all.push_back(0);

    // Markers stand before, between and behind the elements, and a 0 ends the bytes. The reader
    // has to pass over all of these and hand out the elements alone.
    NumberPresentationReader reader(all);
    for (const auto& c : cases) {
        const auto element = reader.Next();
        ASSERT_TRUE(element);
        EXPECT_EQ(element->code, c.element.code);
        EXPECT_EQ(Text(element->text), Text(c.element.text));
        EXPECT_EQ(element->required, c.element.required);
        EXPECT_EQ(element->atCursor, c.element.atCursor);
        EXPECT_EQ(element->type, c.element.type);
        EXPECT_EQ(element->places, c.element.places);
    }
    EXPECT_FALSE(reader.Next());
    EXPECT_TRUE(reader.Ok());
}

TEST(Presentations, DateElements) {
    // A literal has no code of its own in the bytes: 0x80 is set and the low bits hold the length,
    // so "-" is 81 2D. Optional elements add 0x40: Month2 goes from 06 to 46, and the optional ",
    // " is 80 + 40 + 2 = C2. A None text has a one-byte length here, not the two bytes of number
    // presentations.
    const struct {
        DateElement element;
        const char* bytes;
    } cases[] = {
        {{DateCode::None, false, AsBytes("?")}, "01 01 3F"},
        {{DateCode::Zero, false, AsBytes("00")}, "1E 02 3030"},
        {{DateCode::Year4}, "02"},
        {{DateCode::Literal, false, AsBytes("-")}, "81 2D"},
        {{DateCode::Month2, true}, "46"},
        {{DateCode::Literal, true, AsBytes(", ")}, "C2 2C20"},
        {{DateCode::Fraction, false, {}, 1, 3}, "13 0103"},
        {{DateCode::ZoneOffsetColon}, "20"},
    };
    Bytes all;
    for (const auto& c : cases) {
        const size_t start = all.size();
        AppendDateElement(all, c.element);
        EXPECT_EQ(Bytes(all.begin() + static_cast<ptrdiff_t>(start), all.end()), Hex(c.bytes));
    }
    DatePresentationReader reader(all);
    for (const auto& c : cases) {
        const auto element = reader.Next();
        ASSERT_TRUE(element);
        EXPECT_EQ(element->code, c.element.code);
        EXPECT_EQ(element->optional, c.element.optional);
        EXPECT_EQ(Text(element->text), Text(c.element.text));
        EXPECT_EQ(element->maxDigits, c.element.maxDigits);
    }
    EXPECT_FALSE(reader.Next());
    EXPECT_TRUE(reader.Ok());

    // Digit counts may also be stored as the characters '0' and '9' (30 39); they must read as 0
    // and 9, not as 48 and 57.
    const Bytes digitsAsCharacters = Hex("13 3039");
    EXPECT_EQ(DatePresentationReader(digitsAsCharacters).Next()->maxDigits, 9);
}

TEST(Presentations, DamagedOnes) {
    // Among these are texts shorter than their counts (2 claimed, 1 there), a type number cut
    // after one byte, and implied places without their number.
    for (const char* hex : {"05 02 2D", "01 0200 41", "1C 00", "09 01", "14"}) {
        const Bytes bytes = Hex(hex);
        NumberPresentationReader reader(bytes);
        EXPECT_FALSE(reader.Next()) << hex;
        EXPECT_FALSE(reader.Ok()) << hex;
    }
    // 82 claims a literal of two bytes and has one, 13 lacks its second digit count, and 40 is the
    // optional bit with no code below it.
    for (const char* hex : {"82 2D", "13 01", "01 05 41", "23", "40"}) {
        const Bytes bytes = Hex(hex);
        DatePresentationReader reader(bytes);
        EXPECT_FALSE(reader.Next()) << hex;
        EXPECT_FALSE(reader.Ok()) << hex;
    }
}

TEST(Presentations, NoneTexts) {
    EXPECT_EQ(WriteNoneText(AsBytes("N/A")), Hex("01 0300 4E2F41"));
    EXPECT_EQ(Text(ReadNoneText(Hex("01 0100 2D"))), "-");
    EXPECT_TRUE(ReadNoneText(Hex("01 0200 2D")).empty());
}

// ---------------------------------------------------------------------------------------------------- restrictions

TEST(Restrictions, Ranges) {
    const Bytes low = Hex("01 01 41");
    const Bytes high = Hex("01 02 5A5A");
    const RestrictionRange range{true, false, low, high};
    const Bytes entry = WriteRestrictionRange(range);
    // Each bound is itself a literal, and the 16-bit count before it covers the literal's own
    // head: 3 for 010141, 4 for 01025A5A.
    EXPECT_EQ(entry, Hex("02 00 0300 010141 00 0400 01025A5A"));
    EXPECT_EQ(WriteRestrictionRange(range, ByteOrder::Big), Hex("02 00 0003 010141 00 0004 01025A5A"));

    const auto read = ReadRestrictionRange(entry);
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->excludesLow);
    EXPECT_FALSE(read->excludesHigh);
    EXPECT_EQ(Text(read->low), Text(low));
    EXPECT_EQ(Text(read->high), Text(high));
    // The second count says 5 where only 4 bytes are left.
    EXPECT_FALSE(ReadRestrictionRange(Hex("02 00 0300 010141 00 0500 01025A5A")));
}

TEST(Restrictions, CharacterClasses) {
    Bytes marks(CharacterClass::kInclusionSize);
    marks['A'] = 1;
    Bytes words(CharacterClass::kExclusionSize);
    // An exclusion table has a 16-bit word for each character, so the word of 'B' lies at 2 * 'B'.
    // In memory the table is little-endian.
    StoreLe16(words.data() + 2 * 'B', 0x2001);
    const Bytes pairs = Hex("42 0003 01");
    Bytes records;
    AppendCharacterClass(records, {marks, {}, {}});
    AppendCharacterClass(records, {words, pairs, ByteView(pairs).first(1)});
    EXPECT_EQ(Bytes(records.begin(), records.begin() + 8), Hex("08010000 0000 0000"));
    // The head holds the record's size and the sizes of its two pair areas. 8 + 512 + 4 + 1 = 525
    // is rounded up to a multiple of four, 528 or 0x0210; the pair sizes stay exact, 4 and 1.
    EXPECT_EQ(Bytes(records.begin() + 264, records.begin() + 272), Hex("10020000 0400 0100"));
    EXPECT_EQ(records.size(), 264u + 528);

    Bytes big;
    AppendCharacterClass(big, {words, pairs, {}}, ByteOrder::Big);
    EXPECT_EQ(Bytes(big.begin(), big.begin() + 8), Hex("0000020C 0004 0000"));
    // Writing for big-endian turns the words of the table as well as the head: the high byte of
    // 0x2001 now comes first.
    EXPECT_EQ(big[8 + 2 * 'B'], 0x20);

    ByteView rest = records;
    // Each call moves the view past the record it took, padding included, which is why nothing is
    // left after the second.
    const auto included = TakeCharacterClass(rest);
    const auto excluded = TakeCharacterClass(rest);
    ASSERT_TRUE(included && excluded);
    EXPECT_FALSE(included->IsExclusion());
    EXPECT_EQ(included->table['A'], 1);
    EXPECT_EQ(excluded->Word('B'), 0x2001);
    EXPECT_EQ(Text(excluded->firstPairs), Text(pairs));
    EXPECT_TRUE(rest.empty());

    // Byte 0 makes the first record's size 0x01FF = 511, which still fits in the 792 bytes and
    // must be refused all the same. Byte 4 claims 255 bytes of pairs in a record that has no room
    // for them.
    for (size_t field : {0, 4}) {
        Bytes damaged = records;
        damaged[field] = 0xFF;
        rest = damaged;
        EXPECT_FALSE(TakeCharacterClass(rest));
    }
}

TEST(Restrictions, CharactersThatTakeEachOthersPlace) {
    const CharacterSubstitute substitutes[] = {{"&", "&amp;"}, {"<", "&lt;"}, {"<=", "&le;"}};
    const SubstitutionTable table(substitutes, 1, false);
    const CharacterClass view = table.View();
    // The key only has to begin the text, so the "b" behind "&lt;" does not matter. A text that
    // ends inside a key, such as "&l", finds nothing.
    EXPECT_EQ(Text(FindCharacterPair(table.firstPairs, AsBytes("&lt;b"))->to), "<");
    EXPECT_FALSE(FindCharacterPair(table.firstPairs, AsBytes("&l")));
    EXPECT_EQ(Text(PlainCharacterPair(view, view.Word('&'))->from), "&amp;");
    EXPECT_EQ(view.Word('<') & (kBeginsData | kBeginsValue | kValueIsPlain), kBeginsValue | kValueIsPlain);
    // "<" also begins this text, but the two-character value "<=" is the one found.
    EXPECT_EQ(Text(FindCharacterPair(table.secondPairs, AsBytes("<=>"))->to), "&le;");
    EXPECT_EQ(table.firstPairs.size() % 2, 0u);

    // Whatever is cut off or changed, nothing beyond the area is read.
    for (size_t size = 0; size < table.firstPairs.size(); ++size) {
        // The copy has exactly the cut size, so a read past the end leaves the allocation, where a
        // memory checker can see it. The results do not matter here.
        Bytes damaged(table.firstPairs.begin(), table.firstPairs.begin() + static_cast<ptrdiff_t>(size));
        FindCharacterPair(damaged, AsBytes("&lt;"));
        if (size != 0) damaged[size - 1] = 0xFF;
        FindCharacterPair(damaged, AsBytes("&lt;"));
    }
}

// --------------------------------------------------------------------------------------------------- item programs

TEST(ItemPrograms, Instructions) {
    // Some operands are stored less one and raised again on reading: the initiator 0x0103 becomes
    // 0x0102, and the rule's second operand 0x0304 becomes 0x0303. Others stay as they are, such
    // as the variable initiator 0x0102, whose code is also 8 higher (0B to 13). Operand widths
    // depend on the code: the second one of NestedDelimiters has one byte, that of
    // NestedVariableDelimitersMany two.
    const struct {
        ItemInstruction item;
        const char* little;
        const char* big;
    } cases[] = {
        {{ItemCode::Required}, "01", "01"},
        {{ItemCode::RequiredInitiator, 0x0103}, "0B 0201", "0B 0102"},
        {{VariableSyntax(ItemCode::RequiredInitiator), 0x0102}, "13 0201", "13 0102"},
        {{ItemCode::RepeatStart, 0x01020304}, "2B 04030201", "2B 01020304"},
        {{ItemCode::Rule, 0x0102, 0x0304}, "23 0201 0303", "23 0102 0303"},
        {{ItemCode::SyntaxDefault, 5, 6}, "27 0500 0500", "27 0005 0005"},
        {{ItemCode::NestedDelimiters, 5, 6}, "21 0400 06", "21 0004 06"},
        {{ItemCode::NestedVariableDelimitersMany, 5, 0x0607}, "28 0500 0706", "28 0005 0607"},
        {{ItemCode::End}, "00", "00"},
    };
    for (const auto& c : cases) {
        Bytes bytes;
        AppendItemInstruction(bytes, c.item);
        EXPECT_EQ(bytes, Hex(c.little));
        const auto read = ReadItemInstruction(bytes, 0);
        ASSERT_TRUE(read);
        EXPECT_EQ(read->code, c.item.code);
        EXPECT_EQ(read->first, c.item.first);
        EXPECT_EQ(read->second, c.item.second);
        EXPECT_FALSE(ReadItemInstruction(ByteView(bytes).first(bytes.size() - 1), 0));
        // Turns the bytes in place, so the reading above has to come first.
        EXPECT_TRUE(ReverseItemPrograms(bytes));
        EXPECT_EQ(bytes, Hex(c.big));
    }
    // The valid 01 in front does not help: one unknown code, here 2D, makes the whole call fail.
    Bytes unknown = Hex("01 2D 0000 0000");
    EXPECT_FALSE(ReverseItemPrograms(unknown));
}

TEST(ItemPrograms, RepeatsTakeTheLongFormWhenTheyMust) {
    Bytes program(UINT16_MAX);
    // The operand is the distance back from the instruction's own start. 65535 - 0 just fits in 16
    // bits.
    AppendRepeat(program, ItemCode::RepeatShared, 0);
    EXPECT_EQ(Bytes(program.begin() + UINT16_MAX, program.end()), Hex("20 FFFF"));
    // The first repeat took 3 bytes, so this one starts at 65538; 65538 - 2 = 65536 needs the code
    // with a 32-bit distance.
    AppendRepeat(program, ItemCode::RepeatWhilePresent, 2);
    EXPECT_EQ(Bytes(program.begin() + UINT16_MAX + 3, program.end()), Hex("24 00000100"));
}

// --------------------------------------------------------------------------------------------------- database keys

TEST(DatabaseKeys, BothForms) {
    EXPECT_EQ(WriteDatabaseKey({0x01A3}), "01A3");
    std::string_view text = "01A3 -event 5";
    EXPECT_EQ(TakeDatabaseKey(text), (DatabaseKey{0x01A3}));
    // Taking a key also removes the blank behind it, so the text goes on with the next word.
    EXPECT_EQ(text, "-event 5");
    EXPECT_FALSE(TakeDatabaseKey(text));
    // The first number is written as it reads, the second byte by byte from its low end:
    // 0x12345678 becomes 78563412.
    EXPECT_EQ(WriteDatabaseKey({0x01A3, 0x12345678}), "01A378563412");
    EXPECT_EQ(ReadDatabaseKey("01A3"), (DatabaseKey{0x01A3}));
    EXPECT_EQ(ReadDatabaseKey("01A378563412"), (DatabaseKey{0x01A3, 0x12345678}));
    // Only 4 or 12 digits are a key, and letters must be capitals; 3 or 10 digits or a G are
    // refused.
    for (const char* wrong : {"", "01a3", "01A", "01A3785634", "01A37856341G"}) EXPECT_FALSE(ReadDatabaseKey(wrong));
}

}  // namespace
}  // namespace weft
