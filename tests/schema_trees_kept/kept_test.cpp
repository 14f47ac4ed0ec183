// Trees that the schema registry keeps itself: the store hands every question on. The registry of this test answers
// with what it was asked.

#include <sstream>

#include "host/blocks.h"
#include "host/process.h"
#include "tests/support/checked_java.h"
#include "tests/treestore/attribute_records.h"

namespace weft {
namespace {

using test::OpenTree;

// Each test opens a tree that exists only in the registry, and the calls of the tree interface
// have to pass the questions on and bring the answers back into the caller's records. The class
// path is set once, before the first test opens a tree, so that the registry of this test is
// found. The constructor opens the tree and the destructor closes it, and the tests in between
// share nothing but its handle. The handle 597 is an answer of the registry as well, and no cache
// is written beside the schema.
class KeptTrees : public testing::Test {
  protected:
    static void SetUpTestSuite() { SetVariable("CLASSPATH", WEFT_KEPT_SCHEMAS); }

    KeptTrees() {
        const std::string path = folder_ / "kept.xsd";
        // The registry gives the answers, so the file need not be a valid schema.
        EXPECT_FALSE(WriteFileSafely(path, std::string_view("<schema> of some length </schema>")));
        tree_ = OpenTypeDB(path.c_str(), kTreeRead);
        EXPECT_EQ(tree_, 597u);
        EXPECT_FALSE(FileExists(folder_ / "kept.qtx"));
    }
    ~KeptTrees() override { EXPECT_EQ(CloseTypeDB(tree_), 1); }

    ScratchFolder folder_;
    TypeTreeHandle tree_ = 0;
};

TEST_F(KeptTrees, NumbersAndTexts) {
    std::ostringstream numbers;
    numbers << GetTypeCount(tree_) << ' ' << GetMaxHType(tree_) << ' ' << GetRootTypeHandle(tree_) << ' '
            << GetSubTypeCount(tree_, 10) << ' ' << GetCommentHandle(tree_, 10) << ' ' << GetComponentCount(tree_, 10)
            << ' ' << GetParentType(tree_, 10) << ' ' << GetFirstSubType(tree_, 10) << ' ' << GetMemberCount(tree_, 10)
            << ' ' << GetNextSiblingType(tree_, 10) << ' ' << GetTypeHandleEx(tree_, u"XSD:a") << ' '
            << GetTypeHandleFromComponentEx(tree_, 10, u"ab", 1) << ' ' << TDBGetLastError(tree_) << ' '
            << __TDBGetLastWarning(tree_);
    // Nearly every question has a number of its own, so two calls that were mixed up would show at
    // once.
    EXPECT_EQ(numbers.str(), "12 65535 1 11 12 13 14 15 16 17 5 112 598 599");

    char16_t text[50] = u"before";
    // The registry throws for type 8. The caller gets a null pointer, and the buffer keeps its old
    // text.
    EXPECT_EQ(GetTypeNameEx(tree_, 8, text, 49), nullptr);
    EXPECT_EQ(std::u16string(text), u"before");
    // Here the size includes the terminator and the name is cut: seven letters and the zero fill
    // the eight places.
    EXPECT_EQ(std::u16string(__GetTypeNameEx(tree_, 10, text, 8)), u"a name ");
    EXPECT_EQ(std::u16string(GetPathNameEx(tree_, 10, text, 49)), u"XSD:a");
    EXPECT_EQ(std::u16string(GetReversePathNameEx(tree_, 10, text, 49)), u"a XSD");
    // Here the size leaves out the terminator, so eight letters fit a size of 8, and with 7 the
    // call fails instead of cutting.
    EXPECT_EQ(std::u16string(GetTreeFileNameEx(tree_, text, 8)), u"kept.xsd");
    EXPECT_EQ(GetTreeFileNameEx(tree_, text, 7), nullptr);
    // Sizes and results are in bytes: seven letters of two bytes make 14.
    EXPECT_EQ(GetTypeStringEx(tree_, 10, kStringLocation, text, 49), 14);
    EXPECT_EQ(std::u16string(text), u"text 11");
    // Eight bytes hold three letters and the terminator. The negative result gives the bytes that
    // the whole text takes, 14.
    EXPECT_EQ(__GetTypeStringEx(tree_, 10, kStringLocation, text, 8, 0), -14);
    EXPECT_EQ(std::u16string(text), u"tex");
    EXPECT_EQ(__GetComponentName(tree_, 10, 2, text), 20);
    __TDBGetWarningMessage(4, text, sizeof text);
    EXPECT_EQ(std::u16string(text), u"warning 4");

    uint8_t* names = nullptr;
    EXPECT_EQ(__GetTypeXmlNames(tree_, 10, &names, 0, 1), 4);
    ASSERT_NE(names, nullptr);
    EXPECT_EQ(names[0], 1);
    // The call allocates the names, and the caller has to free them.
    BlockFree(names);
    EXPECT_EQ(__GetTypeStringEx(tree_, 10, kStringXmlFirst, text, 2, 0), -4);
}

TEST_F(KeptTrees, Records) {
    StructTypeInfo info{};
    EXPECT_EQ(GetTypeInfo(tree_, 0, &info), 0);
    EXPECT_EQ(GetTypeInfo(tree_, 8, &info), 0) << "the registry throws";
    ASSERT_EQ(GetTypeInfo(tree_, 10, &info), 1);
    EXPECT_EQ(info.byClass, kClassGroup);
    EXPECT_EQ(info.wDocumentType, 259);

    char16_t name[6];
    StructComponentEx component{};
    component.lpszComponent = name;
    // The size goes in as bytes, 12 for six places, which is just enough for the five letters and
    // the terminator. It comes back as 15, the letters of the whole name "Größe of a part".
    component.nMaxComponent = sizeof name;
    ASSERT_EQ(GetComponentEx(tree_, 10, 3, &component), 1);
    EXPECT_EQ(std::u16string(name), u"Größe");
    EXPECT_EQ(component.nMaxComponent, 15);
    // One sum checks three fields: 3, 7 and 9, for example, give 300 + 70 + 9.
    EXPECT_EQ(component.lMin * 100 + component.lMax * 10 + component.hType, 379);
    EXPECT_TRUE(component.bIDFlag);

    const auto member = std::make_unique<StructMemberEx>();
    ASSERT_EQ(GetMemberEx(tree_, 10, 0, member.get()), 1);
    EXPECT_EQ(std::u16string(member->member).size(), StructMemberEx::kCapacity - 1u) << "no more than there is room";

    StructTextAttributesEx text{};
    // The registry sets wMax, but a field that it does not answer for must keep the value of the
    // caller.
    text.wMaxChars = 5;
    ASSERT_EQ(GetTextAttributesEx(tree_, 10, &text), 1);
    EXPECT_EQ(text.wMax, 40);
    EXPECT_EQ(text.wMaxChars, 5) << "stays";
    StructNumberAttributesEx number{};
    test::Texts<char16_t> texts;
    // The caller provides the room for the separator before the call, as for the date format
    // below.
    texts.Room(number.lpbyDecSep, number.nDecSepLen);
    ASSERT_EQ(GetNumberAttributesEx(tree_, 10, &number), 1);
    EXPECT_EQ(std::u16string(number.lpbyDecSep), u".");
    StructDateTimeAttributesEx date{};
    uint8_t format[kTreeTextBuffer] = {};
    date.byDTDString = format;
    ASSERT_EQ(GetDateTimeAttributesEx(tree_, 10, &date), 1);
    EXPECT_EQ(date.nDTLen, 3);
    StructImpliedAttributesEx implied{};
    // Implied attributes and control characters are answered with 0 for this tree.
    EXPECT_EQ(__GetImpliedAttributesEx(tree_, 10, &implied), 0);
    StructControlCharEx control{};
    EXPECT_EQ(__GetControlEx(tree_, 10, kControlInitiator, &control), 0);
}

TEST_F(KeptTrees, AnswerInNarrowTexts) {
    char text[50] = "before";
    EXPECT_EQ(GetTypeName(tree_, 8, text, 49), nullptr);
    EXPECT_STREQ(GetTypeName(tree_, 10, text, 49), "a name of twenty let");
    EXPECT_STREQ(GetPathName(tree_, 10, text, 49), "XSD:a");
    EXPECT_STREQ(GetReversePathName(tree_, 10, text, 49), "a XSD");
    EXPECT_STREQ(GetTreeFileName(tree_, text, 8), "kept.xsd");
    EXPECT_EQ(GetTreeFileName(tree_, text, 7), nullptr);
    // The narrow call returns the 7 bytes that it wrote, while GetTypeStringLen still gives the 14
    // bytes of the wide text.
    EXPECT_EQ(GetTypeString(tree_, 10, kStringLocation, text, 49), 7);
    EXPECT_STREQ(text, "text 11");
    EXPECT_EQ(GetTypeStringLen(tree_, 10, kStringLocation), 14);
    // The XML names are bytes and no text, so they are not converted and their length stays 4.
    EXPECT_EQ(GetTypeString(tree_, 10, kStringXmlFirst, text, 49), 4);
    EXPECT_EQ(text[3], 3);
    EXPECT_EQ(GetTypeHandle(tree_, "XSD:a"), 5);
    EXPECT_EQ(GetTypeHandleFromComponent(tree_, 10, "ab", 1), 112);

    StructComponent component{};
    // Without a buffer in the record the call allocates the name, and the caller frees it. The
    // second call finds a buffer and uses that instead.
    ASSERT_EQ(GetComponent(tree_, 10, 3, &component), 1);
    EXPECT_STREQ(component.lpszComponent, "Größe of a part");
    EXPECT_EQ(component.lpszRule, nullptr);
    BlockFree(component.lpszComponent);
    component.lpszComponent = text;
    // In UTF-8 ö and ß take two bytes each, so "Größe" has 7 bytes and fills the 8 with its
    // terminator. The rest of the name is cut off.
    component.nMaxComponent = 8;
    ASSERT_EQ(GetComponent(tree_, 10, 3, &component), 1);
    EXPECT_STREQ(text, "Größe");

    const auto member = std::make_unique<StructMember>();
    ASSERT_EQ(GetMember(tree_, 10, 0, member.get()), 1);
    // A name too long for the record is cut so that the terminator still fits.
    EXPECT_EQ(std::string(member->member).size(), StructMember::kCapacity - 1u);
    StructTextAttributes words{};
    ASSERT_EQ(GetTextAttributes(tree_, 10, &words), 1);
    EXPECT_EQ(words.wMax, 40);
    StructNumberAttributes number{};
    test::Texts<char> texts;
    texts.Room(number.lpbyDecSep, number.nDecSepLen);
    ASSERT_EQ(GetNumberAttributes(tree_, 10, &number), 1);
    EXPECT_STREQ(number.lpbyDecSep, ".");
    StructDateTimeAttributes date{};
    uint8_t format[kTreeTextBuffer] = {};
    date.byDTDString = format;
    ASSERT_EQ(GetDateTimeAttributes(tree_, 10, &date), 1);
    EXPECT_EQ(date.nDTLen, 3);
}

}  // namespace
}  // namespace weft
