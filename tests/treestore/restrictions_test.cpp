// Restriction values of items; names of languages and character sets.

#include <memory>

#include "tests/treestore/attribute_records.h"

namespace weft {
namespace {

using test::OpenTree;

// The buffer must have room for StructMemberEx::kCapacity units. The length stored is what
// CopyText returns, counted in UTF-16 units and not in the bytes of the UTF-8 text.
void Fill(char16_t* buffer, int16_t& length, std::string_view text) {
    length = static_cast<int16_t>(CopyText(buffer, StructMemberEx::kCapacity, ToUtf16(text)));
}

/// "value..end (description)", with "!" beside an end that is excluded.
struct Value {
    // Texts are UTF-8. An empty high end makes a single value instead of a range, and the defaults
    // allow short forms such as Value{"x"}.
    std::string low, high, description;
    bool excludesLow = false, excludesHigh = false;

    // The caller owns the record. Passing Record().get() straight to a call works because the
    // temporary lives until the end of the full expression; a pointer kept longer would dangle.
    std::unique_ptr<StructMemberEx> Record() const {
        auto member = std::make_unique<StructMemberEx>();
        Fill(member->member, member->memberLen, low);
        Fill(member->member2, member->member2Len, high);
        Fill(member->desc, member->descLen, description);
        member->excludeLowLimit = excludesLow;
        member->excludeHighLimit = excludesHigh;
        return member;
    }
};

// Joins the values of an item with "|", in the notation of Value, as in "é日(twice)|!1..9(digits)".
// On the way it reads each value through both the wide and the narrow function and expects them to
// agree, so every comparison of a description also tests the two readers against each other.
std::string Describe(TypeTreeHandle tree, uint16_t item) {
    std::string text;
    const auto wide = std::make_unique<StructMemberEx>();
    const auto narrow = std::make_unique<StructMember>();
    for (uint16_t i = 0; i < GetMemberCount(tree, item); ++i) {
        EXPECT_EQ(GetMemberEx(tree, item, i, wide.get()), 1);
        EXPECT_EQ(GetMember(tree, item, i, narrow.get()), 1);
        EXPECT_EQ(ToUtf8(wide->member), narrow->member);
        EXPECT_EQ(ToUtf8(wide->member2), narrow->member2);
        EXPECT_EQ(ToUtf8(wide->desc), narrow->desc);
        // The two lengths count different units: "é日" has 2 in UTF-16 but 5 bytes in UTF-8. Each
        // is therefore checked against its own text.
        EXPECT_EQ(static_cast<size_t>(wide->memberLen), TextView(wide->member).size());
        EXPECT_EQ(static_cast<size_t>(narrow->memberLen), TextView(narrow->member).size());
        text += std::string(i ? "|" : "") + (wide->excludeLowLimit ? "!" : "") + narrow->member;
        // An excluded high end shows only where there is a high end at all.
        if (narrow->member2Len) text += std::string("..") + narrow->member2 + (wide->excludeHighLimit ? "!" : "");
        if (narrow->descLen) text += std::string("(") + narrow->desc + ")";
    }
    return text;
}

// Takes a number item and a text item through the same steps, as both must treat their values
// alike. The second item is added to the same tree, which still holds the first.
TEST(TreeRestrictions, AreAddedReplacedFoundAndDeleted) {
    const ScratchFolder folder;
    const OpenTree tree = OpenTree::Create("R");
    for (uint8_t kind : {kItemNumber, kItemText}) {
        SCOPED_TRACE(kind);
        const uint16_t item = AddType(tree, 1, kind == kItemText ? "Text" : "Number", kClassItem);
        StructNumberAttributes number{};
        // Only the number item needs this step; the other keeps the attributes that AddType gave
        // it.
        if (kind == kItemNumber) {
            ASSERT_EQ(SetNumberAttributes(tree, item, &number), 1);
        }
        // Describes the item after a round trip through a file, so that a change is checked in the
        // stored form as well as in memory.
        const auto saved = [&] { return Describe(test::SavedAndOpened(tree, folder), item); };
        EXPECT_EQ(DeleteMember(tree, item, 0), 0);
        std::string expected;
        for (const Value& value : {Value{"a b ", "", ""}, {"1", "9", "digits", true, false}, {"é日", "", ""}}) {
            EXPECT_EQ(AddMemberEx(tree, item, value.Record().get()), 1);
            // Only the second value has a high end, so its tail can be a fixed text. After the
            // third round this is "a b |!1..9(digits)|é日"; the blank after "a b" must survive.
            expected += (expected.empty() ? "" : "|") + std::string(value.excludesLow ? "!" : "") + value.low +
                        (value.high.empty() ? "" : "..9(digits)");
            EXPECT_EQ(Describe(tree, item), expected);
            EXPECT_EQ(saved(), expected);
        }
        // The search goes by the low text and needs all of it: "a b" without its last blank is not
        // found, which gives 0xFFFF.
        EXPECT_EQ(GetMemberIndex(tree, item, "é日", 0), 2);
        EXPECT_EQ(GetMemberIndexEx(tree, item, u"1", 0), 1);
        EXPECT_EQ(GetMemberIndex(tree, item, "a b", 0), 0xFFFF);

        // Index 2 still holds "é日" here, so a replacement may repeat another value. Index 3 equals
        // the count and is refused instead of appending, as is 0xFFFF, the result of a failed
        // search.
        EXPECT_EQ(SetMemberEx(tree, item, 0, Value{"é日", "", "twice"}.Record().get()), 1);
        EXPECT_EQ(SetMemberEx(tree, item, 3, Value{"x"}.Record().get()), 0);
        EXPECT_EQ(SetMemberEx(tree, item, 0xFFFF, Value{"x"}.Record().get()), 0);
        EXPECT_EQ(DeleteMember(tree, item, 2), 1);
        // The same index fails the second time because only two values are left.
        EXPECT_EQ(DeleteMember(tree, item, 2), 0);
        EXPECT_EQ(Describe(tree, item), "é日(twice)|!1..9(digits)");
        // The values behind a deleted one move down, so deleting index 0 twice empties the list.
        EXPECT_EQ(DeleteMember(tree, item, 0), 1);
        EXPECT_EQ(saved(), "!1..9(digits)");
        EXPECT_EQ(DeleteMember(tree, item, 0), 1);
        EXPECT_EQ(saved(), "");
        // An emptied list must take values again.
        EXPECT_EQ(AddMemberEx(tree, item, Value{"again"}.Record().get()), 1);
        EXPECT_EQ(saved(), "again");
        EXPECT_EQ(DeleteMemberList(tree, item), 1);
        EXPECT_EQ(GetMemberCount(tree, item), 0);
    }
}

// Uses a character of one UTF-16 unit but three UTF-8 bytes, so that the same text fits the wide
// record whole and has to be cut for the narrow one.
TEST(TreeRestrictions, CutsLongTextsBetweenCharacters) {
    OpenTree tree = OpenTree::Create("R");
    const uint16_t item = tree.Add("", "Item", kClassItem);
    std::string text;
    for (int i = 0; i < 1023; ++i) text += "日";
    ASSERT_EQ(AddMemberEx(tree, item, Value{text, "", text}.Record().get()), 1);
    const auto wide = std::make_unique<StructMemberEx>();
    const auto narrow = std::make_unique<StructMember>();
    ASSERT_EQ(GetMemberEx(tree, item, 0, wide.get()), 1);
    EXPECT_EQ(wide->memberLen, 1023);
    EXPECT_EQ(wide->descLen, 1023);
    ASSERT_EQ(GetMember(tree, item, 0, narrow.get()), 1);
    // The text has 3069 bytes and 2047 fit. 2047 / 3 is 682 whole characters, or 2046 bytes; the
    // last byte stays unused rather than holding part of a character.
    EXPECT_EQ(narrow->memberLen, 2047 / 3 * 3);
    EXPECT_EQ(std::string(narrow->desc), text.substr(0, 2047 / 3 * 3));
}

// Checks the limit of 0x7FFF values for one item, in memory and after saving.
TEST(TreeRestrictions, ManyValuesFillAFile) {
    const ScratchFolder folder;
    OpenTree tree = OpenTree::Create("R");
    const uint16_t item = tree.Add("", "Item", kClassItem);
    const auto member = std::make_unique<StructMember>();
    int added = 0;
    for (int i = 0; i < 0x8000; ++i) {
        // memberLen stays 0 although the text changes, so AddMember has to find the end of the
        // text by itself.
        CopyText(member->member, 20, std::to_string(i));
        added += AddMember(tree, item, member.get());
    }
    // Of 0x8000 attempts the last is refused and adds 0 to the sum. The values are "0" to "32766",
    // so each has the text of its own index.
    EXPECT_EQ(added, 0x7FFF);
    const OpenTree saved = test::SavedAndOpened(tree, folder);
    EXPECT_EQ(GetMemberCount(saved, item), 0x7FFF);
    ASSERT_EQ(GetMember(saved, item, 0x7FFE, member.get()), 1);
    EXPECT_EQ(std::string(member->member), "32766");
}

TEST(TreeCodeNames, NameCodesAndBack) {
    char narrow[80];
    char16_t wide[80];
    // Goes through every value a byte can have, so codes without a name of their own are covered
    // too.
    for (int code = 0; code <= 255; ++code) {
        const auto byte = static_cast<uint8_t>(code);
        EXPECT_EQ(ToUtf8(GetStringCharSetW(byte, wide)), GetStringCharSet(byte, narrow));
        // Compares names and not codes, since several codes may share one name. narrow still holds
        // the name from the line before; it is looked up first and only then overwritten.
        EXPECT_TRUE(EqualFolded(GetStringCharSet(GetbyCharSet(narrow), narrow), ToUtf8(wide)));
        EXPECT_EQ(ToUtf8(GetStringLocaleW(byte, wide)), GetStringLocale(byte, narrow));
        // Codes 0 to 9 come back as themselves. The rest have names that lead to 0, as 11 does
        // with "Western".
        EXPECT_EQ(GetbyLocale(narrow), code < 10 ? code : 0);
    }
    EXPECT_EQ(GetbyCharSet("ascii"), 1);
    // Case does not matter for character sets, but a shortened name is unknown and gives 0.
    EXPECT_EQ(GetbyCharSet("ASCI"), 0);
    EXPECT_EQ(std::string(GetStringCharSet(238, narrow)), "NATIVE");
    char16_t message[501];
    EXPECT_EQ(ToUtf8(LoadTypeDBMessage(3253, message)) + ToUtf8(LoadTypeDBMessage(3493, message)), "ASCIIGerman");
    // Languages are also found by a short form, here three letters in lower case, while a name
    // with a letter too many gives 0.
    EXPECT_EQ(GetbyLocale("chi"), 8);
    EXPECT_EQ(GetbyLocale("Japanesee"), 0);
    EXPECT_EQ(std::string(GetStringLocale(11, narrow)), "Western");
}

}  // namespace
}  // namespace weft
