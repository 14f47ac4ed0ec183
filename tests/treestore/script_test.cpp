// Trees written as scripts.

#include <gtest/gtest.h>

#include "design/number_format.h"
#include "formats/patterns.h"
#include "host/files.h"
#include "tests/host/scratch_folder.h"
#include "tests/treestore/attribute_records.h"
#include "tests/treestore/edit_types.h"

namespace weft {
namespace {

using namespace test;

/// Lines end in line feeds here.
std::string ScriptOf(const OpenTree& tree, uint16_t type = 1) {
    // Writes the type to a scratch file and returns the text. Type 1 is the root and gives the
    // whole tree. The folder is declared before the file, so the file is destroyed first.
    const ScratchFolder folder;
    File file(folder / "tree.qts", FileMode::Create);
    EXPECT_EQ(MakeMTS(file.Handle(), tree, type), 1);
    // Closed before reading, so that the whole script is in the file.
    EXPECT_TRUE(file.Close());
    std::string script = ReadTextFile(folder / "tree.qts").value_or("");
    // Removes a carriage return only where a line feed follows directly. One that is followed by a
    // backslash, as in an escaped rule, stays in the text. The search goes on from the line feed
    // that has moved to the same place.
    for (size_t at = 0; (at = script.find("\r\n", at)) != script.npos;) script.erase(at, 1);
    return script;
}

// Compares the script of a complete tree. The two changed sort orders and the description with a
// comma are there so that they show in the expected text.
TEST(TreeScript, WholeTree) {
    OpenTree tree = TradeTree();
    Change(tree, "Groups", [](StructTypeInfo& info) { info.byTypeOrder = kOrderAddFirst; });
    Change(tree, "Fields", [](StructTypeInfo& info) { info.byTypeOrder = kOrderDescending; });
    EXPECT_EQ(SetTypeString(tree, 1, kStringDescription, "Orders, invoices"), 1);
    // A type comes before its subtypes, and the categories, items and groups follow the sort order
    // of the type around them: the descending Fields gives OrderId, Note, Amount. The comma in the
    // description gets a backslash because commas separate the fields. Items end with their
    // restrictions, groups with their components.
    EXPECT_EQ(ScriptOf(tree), R"(<PI>UTF-8,ANALYZE


<NEWTREE>Trade,[<ROOT>Trade,DEFAULT,DELETE,Orders\, invoices,,ASCENDING]
<Sequence>NO,[<Implicit>]
<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]
<ValueRestrictions>NO,INCLUDE
<CATEGORY>Trade,Fields,,,,,DESCENDING
<Sequence>NO,[<Implicit>]
<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]
<ValueRestrictions>NO,INCLUDE
<ITEM>Fields Trade,OrderId,,,,,NO,ASCENDING
<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]
<ValueRestrictions>NO,INCLUDE
<ITEM>Fields Trade,Note,,,,,NO,ASCENDING
<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]
<ValueRestrictions>NO,INCLUDE
<ITEM>Fields Trade,Amount,,,,,NO,ASCENDING
<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]
<ValueRestrictions>NO,INCLUDE
<CATEGORY>Trade,Groups,,,,,ADDFIRST
<Sequence>NO,[<Implicit>]
<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]
<ValueRestrictions>NO,INCLUDE
<GROUP>Groups Trade,Order,,,,,ASCENDING
<Sequence>NO,[<Implicit>]
<SequenceComponent>OrderId Fields,[<Range>1,1]
<SequenceComponent>Amount Fields,[<Range>1,1],,,,Amount Fields > 0 & Amount Fields < 100
<SequenceComponent>Note Fields,[<Range>0,5],,,,PRESENT(OrderId Fields)
<GROUP>Groups Trade,File,,,,,ASCENDING
<Sequence>NO,[<Implicit>]
<SequenceComponent>Order,[<Range>0,S],,,,COUNT($) < 10 /* Order */
)");
}

// ---- One type with some properties

struct Case {
    const char* lines;  ///< without the restriction values of items that have none
    // A plain function pointer, so the lambdas in the tables cannot capture anything. It gets the
    // tree and the number of the type just added.
    void (*edit)(OpenTree&, uint16_t type);
};

// Builds a fresh trade tree for each case, adds one type below the root, lets the case edit it and
// compares the script of that type alone. A failed ASSERT leaves this function only, which skips
// the remaining cases of the table but not the rest of the test.
void Expect(const char* name, uint8_t typeClass, std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
        OpenTree tree = TradeTree();
        const uint16_t type = tree.Add("", name, typeClass);
        c.edit(tree, type);
        std::string script = ScriptOf(tree, type);
        // A script of a type other than the root opens the existing tree by name, where that of
        // the root starts a new one.
        const std::string begin = "<PI>UTF-8,ANALYZE\n\n\n<OPENTREE>Trade\n", end = "<ValueRestrictions>NO,INCLUDE\n";
        ASSERT_TRUE(script.starts_with(begin));
        script.erase(0, begin.size());
        // Only the exact default line is cut off. An item that ignores case writes YES there, so
        // its line stays and has to be part of the expected text.
        if (script.ends_with(end)) script.erase(script.size() - end.size());
        EXPECT_EQ(script, c.lines);
    }
}

// The cases for binary items call this before they set the attributes.
void MakeBinary(const OpenTree& tree, const char* type) {
    Change(tree, type, [](StructTypeInfo& info) { info.wItemFormat = 1; });
}

// The record keeps the pointer to the text, so the array must live until the attributes are set.
// The length is the size to pad to: 8 is written as <PaddedToFixedSize>8, while the date case
// passes 0 and gets <PaddedToMinContent>.
StructPadAttributes Pad(char* text, int16_t length, uint8_t flags) {
    return {text, 1, length, 1, 16, static_cast<uint8_t>(0x80 | flags), 2};
}

// Sets number attributes in three steps: the parsed pattern fills the record, fill then adds to it
// or overrides it, and Set stores the result. texts lives to the end of the function because the
// record it helped to fill is used until then.
template <class Fill>
void Number(const OpenTree& tree, uint16_t type, std::string_view pattern, Fill&& fill) {
    StructNumberAttributes number{};
    NumberFormatTexts<char> texts;
    const std::optional<NumberPattern> parsed = ParseNumberPattern(pattern);
    ASSERT_TRUE(parsed);
    texts.Apply(*parsed, number);
    fill(number);
    EXPECT_EQ(Set(tree, type, number), 1);
}

void Date(const OpenTree& tree, uint16_t type, std::string_view pattern, bool hasTexts) {
    // The attributes point into this vector, so it must stay unchanged until Set has run.
    std::vector<uint8_t> format = *ParseDatePattern(pattern);
    // Declared outside the branch that uses them, because the record still points to them when Set
    // is called after it.
    char zero[] = "000000", none[] = "none", pad[] = " ";
    StructDateTimeAttributes date{.byDTDString = format.data(), .nDTLen = static_cast<int16_t>(format.size())};
    date.nPresent = 1;
    if (hasTexts) {
        date.byBuildZero = zero;
        // Lengths leave out the terminating zero: 6 for "000000" and 4 for "none". Only the zero
        // text is marked as required, so only it is followed by YES in the script.
        date.nBuildZeroLen = 6;
        date.bZeroRequired = 1;
        date.byBuildNone = none;
        date.nBuildNoneLen = 4;
        date.padattrib = Pad(pad, 0, 0x42);
    }
    EXPECT_EQ(Set(tree, type, date), 1);
}

// Adds a restriction value from UTF-8 texts. An empty second text makes a single value, and an
// empty description is left out of the script.
void Member(const OpenTree& tree, uint16_t type, const char* first, const char* second = "", const char* about = "",
            bool excludesLow = false) {
    StructMember member{};
    CopyText(member.member, sizeof member.member, std::string_view(first));
    CopyText(member.member2, sizeof member.member2, std::string_view(second));
    CopyText(member.desc, sizeof member.desc, std::string_view(about));
    // The lengths of the second text and the description are set, but memberLen stays 0: the first
    // text is taken up to its end.
    member.member2Len = static_cast<int16_t>(strlen(second));
    member.descLen = static_cast<int16_t>(strlen(about));
    member.excludeLowLimit = excludesLow;
    EXPECT_EQ(AddMember(tree, type, &member), 1);
}

// Each case pairs the expected lines with the edit that leads to them, for text, syntax, date and
// number items in character and binary form. Buffers that an edit passes by pointer have to live
// until its Set call.
TEST(TreeScript, Items) {
    Expect(
        "Item", kClassItem,
        {
            {"<ITEM>Trade,Item,,,Some text,,YES,ASCENDING,,a\\,b\n"
             "<CharText>[<SIZE>1,S],[<CHARSIZE>1,8],[<German>UTF8],"
             "[<PadText>*,[<PaddedToFixedSize>8,CHARACTERS],RIGHT,ANYCONTEXT],[<NONE>-,YES],"
             "[<BIDI>VISUAL,LTR,NOSWAPPING,SHAPED]\n",
             [](OpenTree& t, uint16_t type) {
                 // Makes the item partitioned, which turns the NO before ASCENDING into YES.
                 Partition(t, "Item");
                 SetTypeString(t, type, kStringDescription, "Some text");
                 char pad[] = "*", none[] = "-", standard[] = "a,b";
                 // An upper limit left at 0 is written as S: wMinBytes 1 without a maximum gives
                 // <SIZE>1,S, while 1 and 8 characters give <CHARSIZE>1,8. Language 3 and
                 // character set 10 become <German>UTF8.
                 StructTextAttributes text{
                     .wMinBytes = 1, .wMinChars = 1, .wMaxChars = 8, .byLanguage = 3, .byCharSet = 10};
                 text.lpbyBuildNone = none;
                 text.nBuildNoneLen = 1;
                 text.bNoneRequired = 1;
                 // The comma of this default value is written as "\\," so that it does not end the
                 // field.
                 text.lpbyDefault = standard;
                 text.nDefaultLen = 3;
                 text.paPad = Pad(pad, 8, 0x20);
                 text.byBidiFlags = 5;
                 text.byBidiProperties = 0x82;
                 EXPECT_EQ(Set(t, type, text), 1);
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n<BinaryText>[<SIZE>4,4]\n",
             [](OpenTree& t, uint16_t) {
                 MakeBinary(t, "Item");
                 // A binary text has only its size in bytes, so neither characters nor a character
                 // set are written.
                 MakeText(t, "Item", 4, 4);
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n<SyntaxItem>[<SIZE>1,3],[<CHARSIZE>0,S],[<Japanese>SJIS],YES\n"
             "<ValueRestrictions>YES,INCLUDE\n",
             [](OpenTree& t, uint16_t type) {
                 EXPECT_EQ(Set(t, type, StructSyntaxAttributes{.wMin = 1, .wMax = 3, .byLanguage = 1, .byCharSet = 5}),
                           1);
                 // Ignoring case turns the restriction line into YES,INCLUDE, which Expect does
                 // not strip.
                 Change(t, "Item", [](StructTypeInfo& info) { info.bIgnoreCase = 1; });
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n"
             "<CharDatetime>[<Western>NATIVE],{CCYY-MM-DD},[<PadText> ,[<PaddedToMinContent>NO,NO,CHARACTERS],RIGHT,"
             "FIXEDGROUP],[<Zero>000000,YES],[<NONE>none]\n",
             [](OpenTree& t, uint16_t type) { Date(t, type, "{CCYY-MM-DD}", true); }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n<BinaryDatetime>{CCYYMMDD},BCD\n",
             [](OpenTree& t, uint16_t type) {
                 // In binary form the pattern is followed by BCD, and no character set comes
                 // before it.
                 MakeBinary(t, "Item");
                 Date(t, type, "{CCYYMMDD}", false);
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n"
             "<CharNumber>[<CharInt>{L-####},,[<TotalDigits>1,6],[<PadNumber>0,[<PaddedToFixedSize>6,CHARACTERS],RIGHT,"
             "FIXEDGROUP,AFTER]],[<Western>ASCII],[<Zero>zero]\n",
             [](OpenTree& t, uint16_t type) {
                 Number(t, type, "{L-####}", [](StructNumberAttributes& number) {
                     // Static because Number calls Set only after this lambda has returned; arrays
                     // local to the lambda would be gone while the record still points to them.
                     static char zero[] = "zero", pad[] = "0";
                     number.wMin = 1;
                     number.wMax = 6;
                     number.byCharSet = 1;
                     number.lpbyBuildZero = zero;
                     number.nBuildZeroLen = 4;
                     number.paPad = Pad(pad, 6, 0);
                 });
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n"
             "<CharNumber>[<Decimal>{#'.'###'\\,'2##2},[<ThousandsItem>Note Fields,YES],,[<TotalDigits>3,S]],"
             "[<Western>NATIVE]\n",
             [](OpenTree& t, uint16_t type) {
                 // The pattern has no thousands separator of its own. The fields below name an
                 // item that supplies it, with "." as its default, so the script shows '.' between
                 // the digits and the item beside the pattern. The decimal comma gets a backslash.
                 Number(t, type, "{####','2##2}", [](StructNumberAttributes& number) {
                     static char name[] = "Note Fields", standIn[] = ".";
                     // A minimum without a maximum again gives an open end, <TotalDigits>3,S.
                     number.wMin = 3;
                     number.wPresent = 1;
                     number.lpbyNumSep = name;
                     // Counts the characters of "Note Fields" without the terminating zero: 4 + 1
                     // + 6.
                     number.nNumSepLen = 11;
                     number.lpbyNumDefault = standIn;
                     number.nNumDefLen = 1;
                     number.byNumSepFlags = 0x4B;
                 });
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n<CharNumber>[<Zoned>2,YES,[<TotalDigits>1,9]],[<Western>NATIVE]\n",
             [](OpenTree& t, uint16_t type) {
                 // wPresent selects the kind of number: 2 gives zoned here, 4 packed and 5 BCD in
                 // the binary cases below. wRightMin is the 2 that comes first, and the limits 1
                 // and 9 count digits.
                 const StructNumberAttributes zoned{.wMin = 1, .wMax = 9, .wRightMin = 2, .wPresent = 2, .bySign = 6};
                 EXPECT_EQ(Set(t, type, zoned), 1);
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n<BinaryNumber>[<BinInt>4,YES,LITTLEENDIAN]\n",
             [](OpenTree& t, uint16_t type) {
                 MakeBinary(t, "Item");
                 // wPresent stays 0, which gives a binary integer. Its size 4 comes from wMin, and
                 // wMax is not written as a limit.
                 EXPECT_EQ(Set(t, type, StructNumberAttributes{.wMin = 4, .wMax = 3, .bySign = 6}), 1);
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n<BinaryNumber>[<Packed>5,2,+]\n",
             [](OpenTree& t, uint16_t type) {
                 MakeBinary(t, "Item");
                 // The size 5 comes from wMin and the 2 from wRightMin. Sign 3 is written as "+",
                 // where sign 6 gave YES in the cases above.
                 const StructNumberAttributes packed{.wMin = 5, .wRightMin = 2, .wPresent = 4, .bySign = 3};
                 EXPECT_EQ(Set(t, type, packed), 1);
             }},
            {"<ITEM>Trade,Item,,,,,NO,ASCENDING\n<BinaryNumber>[<BCD>[<SIZE>1,4]]\n",
             [](OpenTree& t, uint16_t type) {
                 MakeBinary(t, "Item");
                 // Unlike the other binary numbers, BCD writes both limits as a range of sizes,
                 // and without a sign nothing follows it.
                 EXPECT_EQ(Set(t, type, StructNumberAttributes{.wMin = 1, .wMax = 4, .wPresent = 5}), 1);
             }},
        });
}

// Covers values, ranges and characters, included or excluded. Here the restriction lines are the
// subject, so they are compared in full instead of being stripped as in Expect.
TEST(TreeScript, RestrictionValues) {
    constexpr const char* kItem =
        "<ITEM>Trade,Item,,,,,NO,ASCENDING\n<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]\n";
    // kind and exclude go into the type's properties, while add supplies the values themselves.
    struct Values {
        const char* lines;
        uint8_t kind;
        bool exclude;
        void (*add)(OpenTree&, uint16_t);
    };
    for (const Values& c : {
             Values{"<ValueRestrictions>NO,EXCLUDE\n<Value>a\\]b,About \\\\ it\n<Value><CR>\n", kRestrictValues, true,
                    [](OpenTree&t, uint16_t type) {
                        // "]" and the backslash are escaped in the script, whereas a symbol such
                        // as <CR> is written as it is.
                        Member(t, type, "a]b", "", "About \\ it");
                        Member(t, type, "<CR>");
                    }},
             {"<RangeRestrictions>INCLUDE\n<Range>1,9\n<Range>10,19,,YES,NO\n<Range>20,29,Twenties\n", kRestrictRanges,
              false,
              [](OpenTree&t, uint16_t type) {
                  Member(t, type, "1", "9");
                  // An excluded end adds two more fields, low before high. The empty description
                  // keeps its place, which gives "10,19,,YES,NO".
                  Member(t, type, "10", "19", "", true);
                  Member(t, type, "20", "29", "Twenties");
              }},
             {"<CharRestrictions>NO,,INCLUDE\n<IncludeChar>\n<IncludeFirst>a\n<IncludeAfter>b\n<IncludeChar>\n"
              "<IncludeAfter>c\n",
              kRestrictCharacters, false,
              [](OpenTree&t, uint16_t type) {
                  // For included characters the first text becomes <IncludeFirst> and the second
                  // <IncludeAfter>. The next value has no first text, so that line is missing from
                  // its block. Excluded characters share one line instead.
                  Member(t, type, "a", "b");
                  Member(t, type, "", "c");
              }},
             {"<CharRestrictions>NO,,EXCLUDE\n<ExcludeChar>a,b\n", kRestrictCharacters, true,
              [](OpenTree&t, uint16_t type) { Member(t, type, "a", "b"); }},
         }) {
        OpenTree tree = OpenTree::Create();
        const uint16_t type = tree.Add("", "Item", kClassItem);
        Change(tree, "Item", [&](StructTypeInfo& info) {
            info.byRestrictionType = c.kind;
            info.bRuleExclude = c.exclude;
        });
        c.add(tree, type);
        const std::string script = ScriptOf(tree, type);
        // Only the end is compared, as the opening lines say nothing about the restrictions.
        EXPECT_TRUE(script.ends_with(std::string(kItem) + c.lines)) << script;
    }
}

// Covers the texts around a group, its delimiters, its three subclasses and its components. Expect
// strips nothing at the end here, since groups write no restriction line.
TEST(TreeScript, Groups) {
    Expect(
        "Group", kClassGroup,
        {
            {"<GROUP>Trade,Group,,,,[<TypeSyntax>[<INITIATOR>[<Variable>Note Fields,\\;,YES]],"
             "[<TERMINATOR>[<Literal>[<Western>NATIVE],<CR><LF>,NO]],[<RELEASE>[<OneByteLiteral>?,[<Western>NATIVE]]],"
             "[<EMPTY>[<German>UTF8],none,YES,OnOutput]],ASCENDING\n<Sequence>NO,[<Explicit>[<Fixed>],Places]\n",
             [](OpenTree& t, uint16_t type) {
                 // Named strings, because the control records are still used by the Set calls
                 // further down and the texts must last until then.
                 std::string name = "Note Fields", standIn = ";", none = "none", nothing;
                 // A control with a type name and a default is written as <Variable>, with the
                 // default ";" escaped. The one for empty content has no default and shows its
                 // text "none" directly.
                 StructControlChar initiator = Control(name, standIn), empty = Control(none, nothing);
                 initiator.bFind = 1;
                 empty.byLanguage = 3;
                 empty.byCharSet = 10;
                 empty.bIgnorecase = 1;
                 empty.byEmptyFlags = 2;
                 EXPECT_EQ(Set(t, type, kControlInitiator, initiator), 1);
                 Frame(t, "Group", kControlTerminator, "<CR><LF>");
                 Frame(t, "Group", kControlRelease, "?");
                 EXPECT_EQ(Set(t, type, kControlEmpty, empty), 1);
                 Change(t, "Group", [](StructTypeInfo& info) {
                     // The fixed format turns <Implicit> into <Explicit>[<Fixed>], and the second
                     // property adds Places behind it.
                     info.wGroupFormat = kFormatFixed;
                     info.bAddTrack = 1;
                 });
             }},
            {"<GROUP>Trade,Group,,,,,ASCENDING\n"
             "<Sequence>YES,[<Implicit>[<Delimited>[<DelimiterLiteral>[<Western>NATIVE],\\,],POSTFIX]]\n",
             [](OpenTree& t, uint16_t) {
                 Partition(t, "Group");
                 // With an empty second text the delimiter is a literal, escaped because it is a
                 // comma. The 2 makes it POSTFIX.
                 Delimit(t, "Group", ",", "", 2, false);
             }},
            {"<GROUP>Trade,Group,,,,,ASCENDING\n"
             "<Unordered>[<Delimited>[<Variable>Missing,|],INFIX]\n<UnorderedComponent>Order Groups,[<Range>0,S]\n",
             [](OpenTree& t, uint16_t) {
                 // The second text makes the first a type name, written as <Variable>. No type
                 // called Missing has been added, and the name is still written as it stands.
                 Delimit(t, "Group", "Missing", "|");
                 Change(t, "Group", [](StructTypeInfo& info) { info.byGroupSubClass = kUnordered; });
                 // The range 0 to 0 has no upper limit and is written as 0,S.
                 t.AddPart("Group", u"Order Groups", u"", 0, 0);
             }},
            {"<GROUP>Trade,Group,,,,,ASCENDING\n"
             "<Choice>[<WhiteSpace><SP>,[<Western>ASCII]],Note Fields\n<ChoiceComponent>Order Groups,1 = 1\n",
             [](OpenTree& t, uint16_t type) {
                 char comment[] = "Note Fields", set[] = "<SP>";
                 Change(t, "Group", [](StructTypeInfo& info) { info.byGroupSubClass = kChoice; });
                 EXPECT_EQ(Set(t, type, StructImpliedAttributes{comment, 0, 0, 1, set, 0, 1}), 1);
                 // Repeated after Set, so that the group is a choice when the script is written,
                 // whatever the attributes did to the subclass.
                 Change(t, "Group", [](StructTypeInfo& info) { info.byGroupSubClass = kChoice; });
                 // Components of a choice are written without a range, so the rule follows the
                 // name directly.
                 t.AddPart("Group", u"Order Groups", u"1 = 1");
             }},
            {"<GROUP>Trade,Group,,,,,ASCENDING\n<Sequence>NO,[<Implicit>]\n"
             "<SequenceComponent>Note Fields,[<Range>1,1],ON,ON,INCLUDESELF\n"
             "<SequenceComponent>Missing,[<Range>0,S],,,,COUNT($) > 1\\,\\\r\\\n2\n",
             [](OpenTree& t, uint16_t type) {
                 char16_t name[] = u"Note Fields";
                 StructComponentEx component{1, 1, name};
                 // These flags fill the fields behind the range. The second component leaves them
                 // unset, and its empty fields keep the rule in its place.
                 component.bIDFlag = component.bRecover = component.bSized = component.bIncludeSelf = 1;
                 EXPECT_EQ(AddComponentEx(t, type, &component, 0), 1);
                 // The comma, the carriage return and the line feed of the rule each get a
                 // backslash. This parts the two line end characters, so ScriptOf leaves the
                 // carriage return alone and the expected text contains it.
                 t.AddPart("Group", u"Missing", u"COUNT($) > 1,\r\n2", 0, 0);
             }},
        });
}

}  // namespace
}  // namespace weft
