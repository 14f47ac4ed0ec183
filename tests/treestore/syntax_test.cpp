// Syntax of types: initiators, terminators, release characters, empty values, delimiters, comments, white space.

#include "host/blocks.h"
#include "tests/treestore/attribute_records.h"

namespace weft {
namespace {

using namespace treestore;
using test::Get;
using test::OpenTree;
using test::SavedAndOpened;
using test::Set;
using test::Show;

/// R(Comma,Group(Inner),Marks(Bar),Note); the groups are delimited.
OpenTree SyntaxTree(uint16_t format = kFormatDelimited) {
    // Parents are added before their children, since a path such as "Group" has to name a type
    // that is there already when "Inner" is put below it.
    OpenTree tree = OpenTree::Create("R");
    for (const char* name : {"Comma", "Note"}) tree.Add("", name, kClassItem);
    for (const char* name : {"Group", "Marks"}) tree.Add("", name, kClassCategory);
    tree.Add("Group", "Inner", kClassGroup);
    tree.Add("Marks", "Bar", kClassItem);
    // The info is read first and written back with one field changed, so that the other settings
    // of the group stay as Add left them. Both groups get the same format, which decides the
    // attribute record they take: delimited, implied or fixed.
    for (const char* name : {"Group", "Group:Inner"}) {
        StructTypeInfo info{};
        GetTypeInfo(tree, tree.At(name), &info);
        info.wGroupFormat = format;
        SetTypeInfo(tree, tree.At(name), &info);
    }
    // The language 1 and the character set 5 come back wherever a control refers to Comma. They
    // are the "1 5" in the expected texts of the tests below, although those controls set neither
    // field themselves.
    StructSyntaxAttributes comma{};
    comma.byLanguage = 1;
    comma.byCharSet = 5;
    Set(tree, tree.At("Comma"), comma);
    return tree;
}

// The fixture of the tests that run once with char and once with char16_t. They state their texts
// as plain literals and let texts_ put them into the form under test, so one expected string
// serves both runs.
template <class Char>
class TreeSyntax : public testing::Test {
  protected:
    using Control = ControlChar<Char>;

    // A control can be given in three ways: as a literal text, as a type's name with isName set,
    // or as a type number with the input left empty. The cases below mix these to show which
    // fields the tree fills in by itself.
    Control Value(const char* input, const char* output, uint16_t type = 0, bool isName = false) {
        Control control{};
        texts_.Put(control.byInput, control.nInputLen, input);
        texts_.Put(control.byOutput, control.nOutputLen, output);
        control.hType = type;
        control.bTypeName = isName;
        return control;
    }
    // The buffers have to be in place before Get is called. "none" stands for a result of 0, which
    // keeps a control that was not set apart from one that was set empty: that one shows as "  0 0
    // 0 0 0 0 0 ".
    std::string Read(const OpenTree& tree, uint16_t type, uint16_t kind) {
        Control control{};
        texts_.Rooms(control);
        return Get(tree, type, kind, control) ? ShowControl(control) : "none";
    }
    // The expected strings follow the order of these arguments: input, output, type, language,
    // character set, name flag, find, ignore case, empty flags. The check above them holds that
    // lengths count bytes, not characters: "abc" gives 3 for char and 6 for char16_t.
    static std::string ShowControl(const Control& c) {
        EXPECT_EQ(static_cast<size_t>(c.nInputLen), TextView(c.byInput).size() * sizeof(Char));
        return Show(c.byInput, c.byOutput, c.hType, c.byLanguage, c.byCharSet, c.bTypeName, c.bFind, c.bIgnorecase,
                    c.byEmptyFlags);
    }

    test::Texts<Char> texts_;
    ScratchFolder folder_;
};

using Forms = testing::Types<char, char16_t>;
TYPED_TEST_SUITE(TreeSyntax, Forms);

TYPED_TEST(TreeSyntax, ObjectsComeBack) {
    const OpenTree tree = SyntaxTree();
    const uint16_t group = tree.At("Group"), comma = tree.At("Comma"), bar = tree.At("Marks:Bar");
    EXPECT_EQ(this->Read(tree, group, kControlInitiator), "none");
    // Clearing what was not set counts as success, so callers need not look first.
    EXPECT_EQ(ClearSyntax(tree, group, kControlInitiator), 1);
    for (uint16_t kind : {kControlInitiator, kControlTerminator, kControlRelease, kControlEmpty}) {
        SCOPED_TRACE(kind);
        // All optional fields are set for every kind, to show which of them a kind keeps. The
        // empty value drops bFind and keeps the flags 3, hence "0 1 3" at the end; the other kinds
        // keep bFind and drop the flags, hence "1 1 0".
        auto literal = this->Value("é", "", 0);
        literal.byLanguage = 1;
        literal.byCharSet = 5;
        literal.bFind = literal.bIgnorecase = 1;
        literal.byEmptyFlags = 3;
        ASSERT_EQ(Set(tree, group, kind, literal), 1);
        const std::string shown = kind == kControlEmpty ? "é  0 1 5 0 0 1 3 " : "é  0 1 5 0 1 1 0 ";
        EXPECT_EQ(this->Read(tree, group, kind), shown);
        EXPECT_EQ(this->Read(SavedAndOpened(tree, this->folder_), group, kind), shown);
        EXPECT_EQ(ClearSyntax(tree, group, kind), 1);
        EXPECT_EQ(this->Read(tree, group, kind), "none");
    }
    struct Case {
        const char *input, *output;
        uint16_t type;
        bool isName;
        std::string shown;
    };
    // Name and number complete each other. "Comma" as a name gains its type number, and Comma's
    // number gains the name. An item in a category shows its category too, as in "Bar Marks", and
    // its name flag turns to 1 though 0 was given. "No Such" is accepted without a type and keeps
    // the number 0. The trailing blank of "a b " has to survive.
    for (const Case& c : {Case{"", "", 0, false, "  0 0 0 0 0 0 0 "},
                          {"a b ", "<LF>", 0, false, "a b  <LF> 0 0 0 0 0 0 0 "},
                          {"Comma", "", 0, true, "Comma  " + std::to_string(comma) + " 1 5 1 0 0 0 "},
                          {"", ",", comma, true, "Comma , " + std::to_string(comma) + " 1 5 1 0 0 0 "},
                          {"", "", bar, false, "Bar Marks  " + std::to_string(bar) + " 0 0 1 0 0 0 "},
                          {"No Such", ";", 0, true, "No Such ; 0 0 0 1 0 0 0 "},
                          {"", "", 0, true, "  0 0 0 1 0 0 0 "}}) {
        ASSERT_EQ(Set(tree, group, kControlTerminator, this->Value(c.input, c.output, c.type, c.isName)), 1);
        EXPECT_EQ(this->Read(tree, group, kControlTerminator), c.shown);
        // The expected texts contain type numbers, so this also holds that saving and opening does
        // not number the types anew.
        EXPECT_EQ(this->Read(SavedAndOpened(tree, this->folder_), group, kControlTerminator), c.shown);
    }
}

TYPED_TEST(TreeSyntax, RefusesWhatIsNoSyntax) {
    const OpenTree tree = SyntaxTree();
    const uint16_t group = tree.At("Group");
    struct Case {
        const char* text;
        bool isName;
        int result;
    };
    // A release character is one character, a known symbol or a type's name. "é" takes two bytes
    // as char and still counts as one character, while "ab" is one too many. Symbols may be in
    // lower case, as "<esc>" shows, and "<<1G>>" fails because G is no hexadecimal digit. "Comma"
    // is longer than one character but passes as a name.
    for (const Case& c : {Case{"<SP>", false, 1},
                          {"<<1F>>", false, 1},
                          {"<SYNI>", false, 1},
                          {"<esc>", false, 1},
                          {"é", false, 1},
                          {"Comma", true, 1},
                          {"<SPACE>", false, 0},
                          {"<<1G>>", false, 0},
                          {"<NL>", false, 0},
                          {"ab", false, 0}}) {
        EXPECT_EQ(Set(tree, group, kControlRelease, this->Value(c.text, "", 0, c.isName)), c.result) << c.text;
    }
    // Four refused texts came after "Comma", and it is still there: a refused Set leaves the
    // former value alone.
    EXPECT_EQ(this->Read(tree, group, kControlRelease).substr(0, 5), "Comma");
    // The number 4 is none of the four kinds, so both setting and clearing fail, and the tree
    // keeps the reason for TDBGetLastError.
    EXPECT_EQ(Set(tree, group, 4, this->Value("a", "")), 0);
    EXPECT_EQ(TDBGetLastError(tree), kTreeErrorArgument);
    EXPECT_EQ(ClearSyntax(tree, group, 4), 0);
    // No type of this small tree has the number 999. The refusal must store nothing, hence "none"
    // and not an empty control.
    EXPECT_EQ(Set(tree, group, kControlInitiator, this->Value("", "", 999)), 0);
    EXPECT_EQ(this->Read(tree, group, kControlInitiator), "none");
}

TYPED_TEST(TreeSyntax, CutsTextsToTheirBuffers) {
    const OpenTree tree = SyntaxTree();
    ASSERT_EQ(Set(tree, 1, kControlInitiator, this->Value("abc", "xyz")), 1);
    constexpr int32_t kUnit = sizeof(TypeParam);
    // The fifth cell is zero, so reading the buffer as a text ends there even if Get were to write
    // no terminator.
    TypeParam buffer[5] = {'.', '.', '.', '.'};
    // Room for two units, told in bytes. The output has neither buffer nor length, and Get still
    // succeeds without handing "xyz" over.
    ControlChar<TypeParam> control{buffer, nullptr, 2 * kUnit, 0};
    EXPECT_EQ(Get(tree, 1, kControlInitiator, control), 1);
    // Of the two units one goes to the terminator, so just "a" fits. The dot in the third cell
    // proves that nothing was written past the room that was told.
    EXPECT_EQ(test::Utf8(buffer), "a");
    EXPECT_EQ(buffer[2], '.');
    // A negative length says that the text was cut and how long it is in full, without its
    // terminator: -3 for char, -6 for char16_t. The caller needs one unit more than that.
    EXPECT_EQ(control.nInputLen, -3 * kUnit);
    // Get has overwritten the length, so the room must be told again before the next call. Four
    // units hold "abc" and its terminator.
    control.nInputLen = 4 * kUnit;
    EXPECT_EQ(Get(tree, 1, kControlInitiator, control), 1);
    EXPECT_EQ(control.nInputLen, 3 * kUnit);
    EXPECT_EQ(test::Utf8(buffer), "abc");
}

TYPED_TEST(TreeSyntax, DelimitedGroups) {
    const OpenTree tree = SyntaxTree();
    const uint16_t group = tree.At("Group:Inner"), comma = tree.At("Comma"), note = tree.At("Note");
    // The tree is a parameter so that the same reading serves the tree at hand and the one opened
    // from the file. ASSERT macros cannot be used here, because the lambda returns a value.
    const auto read = [&](const OpenTree& from) {
        DelimitedAttributes<TypeParam> record{};
        this->texts_.Rooms(record);
        EXPECT_EQ(Get(from, group, record), 1);
        return TestFixture::ShowControl(record.ccDelimiter) +
               Show(record.byDelimiterLoc, record.lpszComment, record.hCommentType, record.bPlaceHolder);
    };
    struct Case {
        const char *input, *output;
        uint16_t type;
        uint8_t place;
        const char* comment;
        int32_t placeHolder;
        std::string shown;
    };
    // Delimiters are freer than release characters: "<NL>" and the two characters "é|" are
    // accepted here. Comma is given by number alone and comes back with its name and the name flag
    // 1. A comment that is the name of a type, such as "Note", gains that type's number, while "a
    // comment" keeps 0.
    for (const Case& c :
         {Case{"<NL>", "", 0, 1, "", 0, "<NL>  0 0 0 0 1 0 0 1  0 0 "},
          {"é|", "|", 0, 2, "a comment", 1, "é| | 0 0 0 0 1 0 0 2 a comment 0 1 "},
          {"", ",", comma, 0, "Note", 1,
           "Comma , " + std::to_string(comma) + " 1 5 1 1 0 0 0 Note " + std::to_string(note) + " 1 "}}) {
        DelimitedAttributes<TypeParam> record{this->Value(c.input, c.output, c.type), c.place};
        record.ccDelimiter.bFind = 1;
        this->texts_.Put(record.lpszComment, record.nCommentLen, c.comment);
        record.bPlaceHolder = c.placeHolder;
        ASSERT_EQ(Set(tree, group, record), 1);
        EXPECT_EQ(read(tree), c.shown);
        EXPECT_EQ(read(SavedAndOpened(tree, this->folder_)), c.shown);
    }

    // The state before the refused record, which differs in delimiter, place and comment. If Set
    // stored even one of them before it checked the length of 1501 characters, the comparison
    // below would show it.
    const std::string before = read(tree);
    DelimitedAttributes<TypeParam> record{this->Value(std::string(1501, 'x').c_str(), ""), 2};
    this->texts_.Put(record.lpszComment, record.nCommentLen, "new");
    EXPECT_EQ(Set(tree, group, record), 0);
    EXPECT_EQ(TDBGetLastError(tree), kTreeErrorDelimiterLength);
    EXPECT_EQ(read(tree), before);

    // A type that goes leaves its name.
    DeleteType(tree, comma);
    DeleteType(tree, note);
    // Both numbers turn to 0, while the names, the language 1, the character set 5 and the name
    // flag stay as they were.
    EXPECT_EQ(read(tree), "Comma , 0 1 5 1 1 0 0 0 Note 0 1 ");
    ImpliedAttributes<TypeParam> implied{};
    // The format of the group decides which record fits. This one is delimited, so implied
    // attributes can be neither read nor set, and fixed ones are refused as well.
    EXPECT_EQ(Get(tree, group, implied), 0);
    EXPECT_EQ(Set(tree, group, implied), 0);
    EXPECT_EQ(SetFixedAttributes(tree, group), 0);
}

TYPED_TEST(TreeSyntax, ImplicitGroups) {
    const OpenTree tree = SyntaxTree(kFormatImplicit);
    const uint16_t group = tree.At("Group");
    const auto read = [&](const OpenTree& from) {
        ImpliedAttributes<TypeParam> record{};
        this->texts_.Rooms(record);
        EXPECT_EQ(Get(from, group, record), 1);
        return Show(record.lpszComment, record.hCommentType, record.bWhiteSpace, record.lpszWhiteSpace,
                    record.byWSCharSet);
    };
    ImpliedAttributes<TypeParam> record{};
    this->texts_.Put(record.lpszComment, record.nCommentLen, "a comment");
    // A blank, a symbol and a wide blank from outside ASCII in one text. The symbol comes back as
    // it was written, not as the character it stands for.
    this->texts_.Put(record.lpszWhiteSpace, record.nWhiteSpaceLen, " <HT>　");
    record.bWhiteSpace = 1;
    record.byWSCharSet = 10;
    ASSERT_EQ(Set(tree, group, record), 1);
    EXPECT_EQ(read(tree), "a comment 0 1  <HT>　 10 ");
    EXPECT_EQ(read(SavedAndOpened(tree, this->folder_)), "a comment 0 1  <HT>　 10 ");
    // Set replaces the whole record: an empty one wipes the comment, the white space and the
    // character set instead of leaving them.
    ASSERT_EQ(Set(tree, group, ImpliedAttributes<TypeParam>{}), 1);
    EXPECT_EQ(read(tree), " 0 0  0 ");
    // Note is an item and no group, so the record that Group took is refused here.
    EXPECT_EQ(Set(tree, tree.At("Note"), record), 0);
}

TEST(TreeSyntaxForms, NarrowTextsWithoutBuffersComeInBlocks) {
    const OpenTree tree = SyntaxTree(kFormatImplicit);
    const uint16_t group = tree.At("Group");
    StructImpliedAttributes record{};
    // The length stays 0 with a text given, and the text is then taken up to its terminator, as
    // the 2 bytes of "é" show below.
    record.lpszComment = const_cast<char*>("é");
    ASSERT_EQ(Set(tree, group, record), 1);
    // The pointers must be null again before Get: that is how the caller asks for blocks instead
    // of filling buffers of its own. Such a block belongs to the caller, who returns it with
    // BlockFree.
    record = {};
    ASSERT_EQ(Get(tree, group, record), 1);
    EXPECT_EQ(Show(record.lpszComment, record.nCommentLen), "é 2 ");
    // An empty text yields no block, so there is nothing to free for it.
    EXPECT_EQ(record.lpszWhiteSpace, nullptr);
    BlockFree(record.lpszComment);

    StructComponent component{};
    component.lpszComponent = const_cast<char*>("Note");
    component.lpszRule = const_cast<char*>("SIZE(Note) > 2");
    component.lMax = 3;
    ASSERT_EQ(AddComponent(tree, group, &component, 1), 1);
    component = {};
    ASSERT_EQ(GetComponent(tree, group, 0, &component), 1);
    EXPECT_EQ(Show(component.lpszComponent, component.lpszRule, component.lMax), "Note SIZE(Note) > 2 3 ");
    char name[2048] = {};
    // A buffer without a length for the component and no buffer for the rule. The name is written
    // into the caller's array, the rule still comes as a block, so the rule alone is freed from
    // this record.
    StructComponent untold{};
    untold.lpszComponent = name;
    ASSERT_EQ(GetComponent(tree, group, 0, &untold), 1);
    EXPECT_STREQ(name, "Note");
    BlockFree(untold.lpszRule);
    BlockFree(component.lpszComponent);
    BlockFree(component.lpszRule);

    StructDelimitedAttributes delimited{};
    EXPECT_EQ(Get(tree, group, delimited), 0);
}

// Attributes that were set while the group was delimited can no longer be read once its format is
// fixed. The format has to change first, because a delimited group refuses SetFixedAttributes.
TEST(TreeSyntaxForms, FixedGroupsHaveNone) {
    const OpenTree tree = SyntaxTree();
    const uint16_t group = tree.At("Group");
    StructDelimitedAttributesEx delimited{};
    ASSERT_EQ(Set(tree, group, delimited), 1);
    StructTypeInfo info{};
    GetTypeInfo(tree, group, &info);
    info.wGroupFormat = kFormatFixed;
    SetTypeInfo(tree, group, &info);
    EXPECT_EQ(SetFixedAttributes(tree, group), 1);
    EXPECT_EQ(Get(tree, group, delimited), 0);
}

TEST(TreeSyntaxForms, TellsWhatMayBeSyntax) {
    const OpenTree tree = SyntaxTree();
    const uint16_t group = tree.At("Group");
    // Items may be syntax, also those within a category. The group itself and type 1 may not, and
    // 5 is no use that the function knows.
    EXPECT_EQ(IsSyntaxLegal(tree, group, tree.At("Comma"), kLegalDelimiter), 1);
    EXPECT_EQ(IsSyntaxLegal(tree, group, tree.At("Marks:Bar"), kLegalInitiator), 1);
    EXPECT_EQ(IsSyntaxLegal(tree, group, group, kLegalDelimiter), 0);
    EXPECT_EQ(IsSyntaxLegal(tree, group, 1, kLegalTerminator), 0);
    EXPECT_EQ(IsSyntaxLegal(tree, group, tree.At("Comma"), 5), 0);
    // The group around has a terminator, so only that one will do inside.
    StructControlChar bar{};
    bar.hType = tree.At("Marks:Bar");
    ASSERT_EQ(Set(tree, group, kControlTerminator, bar), 1);
    EXPECT_EQ(IsSyntaxLegal(tree, tree.At("Group:Inner"), tree.At("Comma"), kLegalTerminator), 0);
    EXPECT_EQ(IsSyntaxLegal(tree, tree.At("Group:Inner"), tree.At("Marks:Bar"), kLegalTerminator), 1);
}

TEST(TreeSyntaxForms, XmlSettings) {
    const ScratchFolder folder;
    const OpenTree tree = SyntaxTree();
    const uint16_t type = tree.At("Group");
    StructXmlAttributes xml{};
    EXPECT_EQ(GetXmlAttributes(tree, type, &xml), 0);
    // The value 0x29 is the 41 in the expected text below.
    xml = {0x29, 0, 1, 1};
    EXPECT_EQ(SetXmlAttributes(tree, 1, &xml), 0);
    EXPECT_EQ(SetXmlAttributes(tree, type, &xml), 1);
    // Cleared, so that the values compared below must come from the saved file.
    xml = {};
    EXPECT_EQ(GetXmlAttributes(SavedAndOpened(tree, folder), type, &xml), 1);
    EXPECT_EQ(Show(xml.byMixed, xml.byFlags, xml.byElementForm, xml.byAttribForm), "41 0 1 1 ");
    // Starts with 9 in both fields, so the zeros below prove that the call wrote them.
    StructLanguageAttributes language{9, 9};
    EXPECT_EQ(GetLanguageAttributes(tree, &language), 1);
    EXPECT_EQ(Show(language.byLanguage, language.byCharSet), "0 0 ");
}

}  // namespace
}  // namespace weft
