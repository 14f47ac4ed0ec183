// Properties of items: all that is set comes back, in both text forms, also out of a file.

#include "host/blocks.h"
#include "tests/treestore/attribute_records.h"

namespace weft {
namespace {

using namespace treestore;
using test::Get;
using test::OpenTree;
using test::Set;
using test::Show;

// The tests set properties on Item. Comma and Point are there to be referred to from it, and Other
// to be deleted.
OpenTree ItemTree() {
    OpenTree tree = OpenTree::Create("R");
    for (const char* name : {"Item", "Other", "Point", "Comma"}) tree.Add("", name, kClassItem);
    return tree;
}

// Each test runs once with char records and once with char16_t records, with a tree of its own, so
// no test sees properties that another has set. ComesBack stores a record and compares what two
// reads give: one from the tree in memory and one from a saved and reopened copy.
template <class Char>
class TreeItems : public testing::Test {
  protected:
    using Pad = PadAttributes<Char>;

    TreeItems() : item_(tree_.At("Item")) {}

    /// Sets the record, and asks for it before and after a save.
    template <class Record, class ShowRecord>
    void ComesBack(const Record& record, ShowRecord&& show) {
        // A failed ASSERT leaves only this function, so the calling test still goes on with its
        // next record.
        ASSERT_EQ(Set(tree_, item_, record), 1);
        // Records are compared by the text that show makes of them, so a field that show does not
        // list is not checked here.
        EXPECT_EQ(show(Read<Record>(tree_)), show(record));
        // The reopened tree is asked with the same item number, so a save that renumbered the
        // types would fail here too.
        EXPECT_EQ(show(Read<Record>(test::SavedAndOpened(tree_, folder_))), show(record));
    }

    template <class Record>
    Record Read(const OpenTree& tree) {
        // Rooms has to come before Get, which fills the buffers that the caller brings along.
        Record record{};
        texts_.Rooms(record);
        // This is an EXPECT because ASSERT can be used only in functions that return void.
        EXPECT_EQ(Get(tree, item_, record), 1);
        return record;
    }

    Pad SomePad(const char* text) {
        // The numbers differ from one another and none is zero, so a field that gets lost or swaps
        // places with another shows up in ShowPad.
        Pad pad{nullptr, 0, 12, 1, 16, 0x80 | 0x20 | 0x02, 2};
        texts_.Put(pad.lpbyPad, pad.nPadLen, text);
        return pad;
    }
    // It is static so that show lambdas without a capture can call it through TestFixture.
    static std::string ShowPad(const Pad& pad) {
        return Show(pad.lpbyPad, pad.wLength, pad.byJustify, pad.byFill, pad.byPadFlags, pad.byPadUsing);
    }

    test::Texts<Char> texts_;
    OpenTree tree_ = ItemTree();
    // Members are initialised in the order of their declaration, so item_ has to stay below tree_,
    // in which the constructor looks it up.
    uint16_t item_;

  private:
    ScratchFolder folder_;
};

using Forms = testing::Types<char, char16_t>;
TYPED_TEST_SUITE(TreeItems, Forms);

// Goes through three stages: a record with nearly all fields set, the release text in four
// variants, and an empty record that has to clear whatever the stages before have left on the
// item.
TYPED_TEST(TreeItems, Text) {
    using Record = TextAttributes<TypeParam>;
    const auto show = [](const Record& text) {
        return Show(text.wMinBytes, text.wMaxBytes, text.wMinChars, text.wMaxChars, text.byLanguage, text.byCharSet,
                    text.wPresent, text.lpbyBuildNone, text.bNoneRequired, text.bRelease, text.hReleaseItem,
                    text.lpbyReleaseName, text.lpbyDefault, text.byBidiFlags, text.byBidiProperties) +
               TestFixture::ShowPad(text.paPad);
    };
    Record text{77, 88, 1, 40, 2, 20, 3, 10, 5};
    text.byBidiFlags = 6;
    text.byBidiProperties = 7;
    this->texts_.Put(text.lpbyBuildNone, text.nBuildNoneLen, "nichts für 日本");
    text.bNoneRequired = 1;
    this->texts_.Put(text.lpbyDefault, text.nDefaultLen, "<SP>é");
    this->texts_.Put(text.lpbyReleaseName, text.nReleaseLen, "");
    text.paPad = this->SomePad(" ");
    this->ComesBack(text, show);
    // wMin is not among the fields that show compares, so it is checked by itself.
    EXPECT_EQ(this->template Read<Record>(this->tree_).wMin, 1);

    text.bRelease = 1;
    // The field itself is the loop counter, so the release text is tried with bNoneRequired at 0
    // and at 1. After the loop it is 2, which does no harm because the last stage starts from a
    // new record.
    for (text.bNoneRequired = 0; text.bNoneRequired <= 1; ++text.bNoneRequired) {
        // The second round has to put this back to 0, because the first one ends with Comma here.
        // Without an item the release is a plain text, here one backslash.
        text.hReleaseItem = 0;
        this->texts_.Put(text.lpbyReleaseName, text.nReleaseLen, "\\");
        this->ComesBack(text, show);
        text.hReleaseItem = this->tree_.At("Comma");
        this->texts_.Put(text.lpbyReleaseName, text.nReleaseLen, "Comma");
        this->ComesBack(text, show);
    }

    EXPECT_EQ(Set(this->tree_, this->item_, Record{}), 1);
    const Record empty = this->template Read<Record>(this->tree_);
    // Show writes a space after each value, so an empty text leaves just its space. Seven zeros
    // are followed by the empty build-none text, three zeros, the empty release name and default,
    // two zeros, and then the pad: its empty text and five zeros.
    EXPECT_EQ(show(empty), "0 0 0 0 0 0 0  0 0 0   0 0  0 0 0 0 0 ");
    // The lengths are not part of show, so they are checked apart from it.
    EXPECT_EQ(empty.nDefaultLen + empty.nBuildNoneLen + empty.nReleaseLen + empty.paPad.nPadLen, 0);
}

TYPED_TEST(TreeItems, Syntax) {
    using Record = SyntaxAttributes<TypeParam>;
    Record syntax{1, 2, 0, 0, 3, 4, 1, 5};
    this->texts_.Put(syntax.lpbyDefault, syntax.nDefaultLen, "|");
    this->ComesBack(syntax, [](const Record& s) {
        return Show(s.wMin, s.wMax, s.wMinChars, s.wMaxChars, s.byLanguage, s.byCharSet, s.lpbyDefault);
    });
}

TYPED_TEST(TreeItems, Date) {
    using Record = DateTimeAttributes<TypeParam>;
    uint8_t format[] = {2, 0x81, '-', 6, 0x81, '-', 9};
    Record date{1, 5, format, sizeof format, 1};
    this->texts_.Put(date.byBuildZero, date.nBuildZeroLen, "00000000");
    this->texts_.Put(date.byBuildNone, date.nBuildNoneLen, "なし");
    this->texts_.Put(date.byDefault, date.nDefaultLen, "2024-01-31");
    date.bZeroRequired = date.bNoneRequired = 1;
    date.padattrib = this->SomePad("0");
    this->ComesBack(date, [](const Record& d) {
        // The format is compared as nDTLen bytes, since it is counted and has no zero at its end.
        return Show(d.byLanguage, d.byCharset, d.nPresent, d.byBuildZero, d.bZeroRequired, d.byBuildNone,
                    d.bNoneRequired, d.byDefault) +
               std::string(d.byDTDString, d.byDTDString + d.nDTLen) + TestFixture::ShowPad(d.padattrib);
    });
    // The parts add up to 10, which is also the length of the default "2024-01-31".
    EXPECT_EQ(DTLength(this->tree_, this->item_), 4 + 1 + 2 + 1 + 2);
}

TYPED_TEST(TreeItems, Number) {
    using Record = NumberAttributes<TypeParam>;
    const auto show = [](const Record& n) {
        std::string signs;
        // The three signs have the same structure, so a loop over pointers to them shows the
        // leading and trailing text of each.
        for (const auto* sign : {&n.ssSignPlus, &n.ssSignMinus, &n.ssSignZero}) {
            signs += Show(sign->lpbyLeading, sign->lpbyTrailing);
        }
        return signs +
               Show(n.wMin, n.wMax, n.wLeftMin, n.wLeftMax, n.wRightMin, n.wRightMax, n.wPresent, n.byLanguage,
                    n.byCharSet, n.bySign, n.bySignFlags, n.lpbyBuildZero, n.bZeroRequired, n.lpbyBuildNone,
                    n.bNoneRequired, n.wNumSepItem, n.lpbyNumSep, n.lpbyNumDefault, n.byNumSepFlags) +
               Show(n.wDecSepItem, n.lpbyDecSep, n.lpbyDecDefault, n.byDecSepFlags, n.lpbyDefault, n.byBidiFlags) +
               TestFixture::ShowPad(n.paPad);
    };
    Record number{1, 2, 3, 4, 5, 6, 1, 0, 11, 4};
    number.bySignFlags = 5;
    number.byBidiFlags = 1;
    this->texts_.Put(number.ssSignPlus.lpbyLeading, number.ssSignPlus.nLeadingLen, "+");
    this->texts_.Put(number.ssSignMinus.lpbyTrailing, number.ssSignMinus.nTrailingLen, " €-");
    this->texts_.Put(number.ssSignZero.lpbyLeading, number.ssSignZero.nLeadingLen, "±");
    this->texts_.Put(number.lpbyBuildZero, number.nBuildZeroLen, "zero");
    number.bZeroRequired = 1;
    this->texts_.Put(number.lpbyBuildNone, number.nBuildNoneLen, "none");
    this->texts_.Put(number.lpbyDefault, number.nDefaultLen, "0.5");
    number.paPad = this->SomePad("0");

    const uint16_t comma = this->tree_.At("Comma"), point = this->tree_.At("Point");
    struct Case {
        uint8_t flags;
        uint16_t item;
        const char *text, *standIn;
    };
    // Each case is used for both the thousands and the decimal separator. The names starting with
    // "Unknown" belong to no type in the tree, so they have to stay names with item 0. In the last
    // case the 2 is the number of a predefined separator and not that of a type.
    for (const Case& c : {Case{0, 0, "", ""},
                          {1, 0, "'", ""},
                          {9, 0, "<SP>", ""},
                          {2, comma, "Comma", ","},
                          {0x42, point, "Point", ""},
                          {3, 0, "Unknown Name", "é"},
                          {0x4B, 0, "Unknown", "."},
                          {4, 2, "", ""}}) {
        number.byNumSepFlags = c.flags;
        number.wNumSepItem = c.item;
        this->texts_.Put(number.lpbyNumSep, number.nNumSepLen, c.text);
        this->texts_.Put(number.lpbyNumDefault, number.nNumDefLen, c.standIn);
        // Extra bits go only into the decimal flags, so the two separators cannot be mistaken for
        // each other: 9 becomes 0x39 and 0x42 becomes 0x72. The two cases with unknown names keep
        // their flags as they are.
        number.byDecSepFlags = c.flags == 3 || c.flags == 0x4B ? c.flags : c.flags | 0x30;
        number.wDecSepItem = c.item;
        this->texts_.Put(number.lpbyDecSep, number.nDecSepLen, c.text);
        this->texts_.Put(number.lpbyDecDefault, number.nDecDefLen, c.standIn);
        this->ComesBack(number, show);
    }

    // A separator given by the name of an item becomes that item.
    number.byNumSepFlags = 3;
    // The last case has left a 2 here. With 0 the item number that is read below can come only
    // from the name "Comma".
    number.wNumSepItem = 0;
    this->texts_.Put(number.lpbyNumSep, number.nNumSepLen, "Comma");
    EXPECT_EQ(Set(this->tree_, this->item_, number), 1);
    const Record read = this->template Read<Record>(this->tree_);
    EXPECT_EQ(read.byNumSepFlags, 2);
    EXPECT_EQ(read.wNumSepItem, comma);

    // The number of a predefined separator stays, whatever happens to the type of that number.
    number.byNumSepFlags = 4;
    number.wNumSepItem = this->tree_.At("Other");
    EXPECT_EQ(Set(this->tree_, this->item_, number), 1);
    DeleteType(this->tree_, this->tree_.At("Other"));
    EXPECT_EQ(this->template Read<Record>(this->tree_).wNumSepItem, number.wNumSepItem);
}

// The length goes in as a size in bytes and comes back as a count of characters, negative if the
// text did not fit. The build-none text is set too but gets no buffer, and Get still answers 1.
TYPED_TEST(TreeItems, TellsTextsThatDoNotFit) {
    constexpr size_t kUnit = sizeof(TypeParam);
    TextAttributes<TypeParam> text{};
    this->texts_.Put(text.lpbyDefault, text.nDefaultLen, "12345");
    this->texts_.Put(text.lpbyBuildNone, text.nBuildNoneLen, "12345");
    ASSERT_EQ(Set(this->tree_, this->item_, text), 1);
    struct Case {
        size_t room;
        int16_t length;
        const char* buffer;
    };
    // The buffer starts as "xxxxxxyz". Room for 6 takes the text and its zero, so "12345" is read.
    // Room for 5 takes the text without a zero, so the old "xyz" follows it. Room for 4 is too
    // little for 5 characters: the answer is -5 and the buffer stays as it was.
    for (const Case& c : {Case{6, 5, "12345"}, {5, 5, "12345xyz"}, {4, -5, "xxxxxxyz"}}) {
        TypeParam buffer[] = {'x', 'x', 'x', 'x', 'x', 'x', 'y', 'z', 0};
        TextAttributes<TypeParam> read{};
        read.lpbyDefault = buffer;
        read.nDefaultLen = static_cast<int16_t>(c.room * kUnit);
        EXPECT_EQ(Get(this->tree_, this->item_, read), 1);
        EXPECT_EQ(read.nDefaultLen, c.length);
        EXPECT_EQ(test::Utf8(buffer), c.buffer);
    }
}

// The string tells kind, restriction, ignore-case and member count. Setting text properties on a
// text item keeps "1 1 1 1 ". Number properties make it "0 0 1 0 ": restriction and members are
// gone, while ignore-case stays.
TEST(TreeItemKinds, KeepRestrictionsUntilTheKindChanges) {
    const OpenTree tree = ItemTree();
    const uint16_t item = tree.At("Item");
    const auto kindAndCount = [&] {
        StructTypeInfo info{};
        GetTypeInfo(tree, item, &info);
        return Show(info.byItemType, info.byRestrictionType, info.bIgnoreCase, GetMemberCount(tree, item));
    };
    StructTypeInfo info{};
    GetTypeInfo(tree, item, &info);
    info.byRestrictionType = kRestrictRanges;
    info.bIgnoreCase = 1;
    SetTypeInfo(tree, item, &info);
    StructMember member{};
    AddMember(tree, item, &member);
    EXPECT_EQ(kindAndCount(), "1 1 1 1 ");
    EXPECT_EQ(Set(tree, item, StructTextAttributes{}), 1);
    EXPECT_EQ(kindAndCount(), "1 1 1 1 ");
    EXPECT_EQ(Set(tree, item, StructNumberAttributes{}), 1);
    EXPECT_EQ(kindAndCount(), "0 0 1 0 ");
    StructTextAttributes text{};
    // Properties can be read only as the kind that the item has, so asking a number item for text
    // properties gives 0.
    EXPECT_EQ(Get(tree, item, text), 0);
    EXPECT_EQ(Set(tree, item, StructDateTimeAttributes{}), 1);
    EXPECT_EQ(Set(tree, item, StructSyntaxAttributes{}), 1);
    EXPECT_EQ(kindAndCount(), "3 0 1 0 ");
}

// The refused record also carries a new maximum and a new default, both acceptable by themselves.
// Reading 5 and "old" afterwards shows that Set does not stop halfway with part of the record
// stored.
TEST(TreeItemKinds, RefusedPropertiesChangeNothing) {
    const OpenTree tree = ItemTree();
    const uint16_t item = tree.At("Item");
    StructTextAttributes text{};
    text.wMaxBytes = 5;
    text.lpbyDefault = const_cast<char*>("old");
    text.nDefaultLen = 3;
    ASSERT_EQ(Set(tree, item, text), 1);

    std::string tooLong(70'000, 'x');
    text.wMaxBytes = 6;
    text.lpbyDefault = const_cast<char*>("new");
    text.lpbyBuildNone = tooLong.data();
    text.nBuildNoneLen = 1;
    EXPECT_EQ(Set(tree, item, text), 0);
    // A type number above the highest one and a tree handle of 0 are refused in the same way.
    EXPECT_EQ(Set(tree, GetMaxHType(tree) + 1, StructTextAttributes{}), 0);
    EXPECT_EQ(Set(0, item, StructTextAttributes{}), 0);

    StructTextAttributes read{};
    // The pointer is null while the length is not, so Get supplies the buffer itself. It then
    // belongs to the caller, who gives it back with BlockFree.
    read.nDefaultLen = 100;
    EXPECT_EQ(Get(tree, item, read), 1);
    EXPECT_EQ(read.wMaxBytes, 5);
    EXPECT_EQ(test::Utf8(read.lpbyDefault), "old");
    BlockFree(read.lpbyDefault);
}

TEST(TreeItemKinds, CutsTextsToTheSizesAgreedOn) {
    const OpenTree tree = ItemTree();
    const uint16_t item = tree.At("Item");
    std::u16string longText(4000, u'é');
    StructNumberAttributesEx number{};
    number.lpbyBuildNone = number.ssSignPlus.lpbyTrailing = number.lpbyDecSep = longText.data();
    // A length of 1 does not limit what is stored: all 4000 characters are taken, as the -4000
    // below shows.
    number.nBuildNoneLen = number.ssSignPlus.nTrailingLen = number.nDecSepLen = 1;
    number.byDecSepFlags = 1;
    ASSERT_EQ(Set(tree, item, number), 1);

    // The buffers are longer than the text and filled with dots, so the first dot left tells how
    // far Get has written.
    std::u16string none(5000, u'.'), sign = none, separator = none;
    StructNumberAttributesEx read{};
    read.lpbyBuildNone = none.data();
    read.ssSignPlus.lpbyTrailing = sign.data();
    read.lpbyDecSep = separator.data();
    ASSERT_EQ(Get(tree, item, read), 1);
    EXPECT_EQ(Show(read.nBuildNoneLen, read.ssSignPlus.nTrailingLen, read.nDecSepLen), "-4000 -4000 -4000 ");
    // The lengths were left at 0, so a fixed size in bytes applies to each buffer. Half of it is
    // the number of char16_t, and thus the index of the first dot.
    EXPECT_EQ(none.find(u'.'), kTreeTextBuffer / 2);
    EXPECT_EQ(sign.find(u'.'), kTreePadBuffer / 2);
    EXPECT_EQ(separator.find(u'.'), kTreeSeparatorBuffer / 2);
}

}  // namespace
}  // namespace weft
