// Files of earlier revisions, made from today's by cutting the records back to what they were.

#include "host/files.h"
#include "tests/host/scratch_folder.h"
#include "tests/support/hex.h"
#include "tests/treestore/attribute_records.h"
#include "tests/treestore/old_file.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::Bytes;
using test::OldFile;
using test::OpenTree;

/// A group of a number, a text and a date, with "##" where a letter follows that ASCII lacks.
OpenTree OldTree() {
    // "##" takes two bytes, as do all the stored letters in the test below, so OldFile can replace
    // it in place.
    OpenTree tree = OpenTree::Create("Old");
    tree.Add("", "Group", kClassGroup);
    for (const char* name : {"M##ge", "Text", "Date"}) tree.Add("", name, kClassItem);
    EXPECT_TRUE(tree.AddPart("Group", u"M##ge"));
    EXPECT_TRUE(tree.AddPart("Group", u"Text", u"M##ge > 5 & Text != \"##\"", 0, 3));
    EXPECT_EQ(SetTypeString(tree, tree.At("Text"), kStringDescription, "a ##"), 1);

    test::Texts<char16_t> texts;
    StructNumberAttributesEx number{};
    number.byCharSet = 38;
    number.byNumSepFlags = 1;
    texts.Put(number.lpbyNumSep, number.nNumSepLen, "##");
    EXPECT_EQ(test::Set(tree, tree.At("M##ge"), number), 1);
    StructTextAttributesEx text{};
    text.byCharSet = 73;
    text.wMaxBytes = 9;
    texts.Put(text.lpbyBuildNone, text.nBuildNoneLen, "no##");
    EXPECT_EQ(test::Set(tree, tree.At("Text"), text), 1);
    StructDateTimeAttributesEx date{};
    uint8_t format[] = {2, 29, 0xC1, 'T', 11};  // the text between date and time is optional, and so are both
    date.byDTDString = format;
    date.nDTLen = sizeof format;
    EXPECT_EQ(test::Set(tree, tree.At("Date"), date), 1);
    for (const uint16_t kind : {uint16_t{kControlInitiator}, uint16_t{kControlTerminator}}) {
        StructControlCharEx control{};
        control.byCharSet = 95;
        texts.Put(control.byInput, control.nInputLen, "<##>");
        EXPECT_EQ(test::Set(tree, tree.At("Group"), kind, control), 1);
    }
    StructMemberEx member{};
    member.member[0] = member.member[1] = u'#';
    member.memberLen = 2;
    EXPECT_EQ(AddMemberEx(tree, tree.At("Text"), &member), 1);
    return tree;
}

/// What the tree says, with "##" where it says `letter`.
std::string Describe(const OpenTree& tree, const std::string& letter) {
    test::Texts<char16_t> texts;
    std::string all = tree.Describe();
    char description[20] = "";
    GetTypeString(tree, tree.At("Text"), kStringDescription, description, 19);
    StructNumberAttributesEx number{};
    texts.Room(number.lpbyNumSep, number.nNumSepLen);
    // The lookup uses the real letter, so it finds the item only if its name was converted rightly
    // on opening.
    test::Get(tree, tree.At("M" + letter + "ge"), number);
    StructTextAttributesEx text{};
    texts.Room(text.lpbyBuildNone, text.nBuildNoneLen);
    test::Get(tree, tree.At("Text"), text);
    all += std::string("\n") + description + " " + ToUtf8(number.lpbyNumSep) + std::to_string(number.byCharSet) + " " +
           ToUtf8(text.lpbyBuildNone) + std::to_string(text.byCharSet) + " max " + std::to_string(text.wMaxBytes);
    for (const uint16_t kind : {uint16_t{kControlInitiator}, uint16_t{kControlTerminator}}) {
        StructControlCharEx control{};
        texts.Room(control.byInput, control.nInputLen);
        test::Get(tree, tree.At("Group"), kind, control);
        all += " " + ToUtf8(control.byInput) + std::to_string(control.byCharSet);
    }
    static StructMemberEx member;
    GetMemberEx(tree, tree.At("Text"), 0, &member);
    all += " " + ToUtf8(member.member);
    // Putting "##" back makes one expected text do for all letters. The search starts anew each
    // time and ends because "##" contains none of the letters.
    for (size_t at = all.find(letter); at != all.npos; at = all.find(letter)) all.replace(at, letter.size(), "##");
    return all;
}

// Saves one tree of today and cuts an older file from its bytes for each case. That file is
// opened, compared, saved as today's, compared again and analysed.
TEST(OlderTrees, AreReadAsTodays) {
    const ScratchFolder folder;
    const std::string path = folder / "old.qtt";
    ASSERT_EQ(SaveTypeDB(OldTree(), path.c_str(), 0, 0), 1);
    // The bytes are kept in memory because each case writes its own file over the same path.
    const Bytes today = *ReadBinaryFile(path);
    // The second line holds the description, the separator, the build-none text, both controls and
    // the member. The character sets 38, 73 and 95 from OldTree have to come back as 37, 70 and
    // 91.
    const std::string all =
        "Old(Date,Group[M##ge|Text if M##ge > 5 & Text != \"##\"],M##ge,Text)\n"
        "a ## ##37 no##70 max 9 <##>91 <##>91 ##";

    struct Case {
        uint8_t version, revision;
        bool isJapanese;
        const char *stored, *letter;
        uint8_t dateSeparator;
    };
    // From revision 49 on the texts are stored as UTF-8, so stored and letter are equal. Before
    // that they are in a code page: F6 FC are two letters, while 83 5C is a single Japanese one.
    // Keep the revisions below 40 at the end, because the old.OQT that they leave behind stays in
    // the folder and would fail the check for a later case of 40 or above.
    for (const Case& old : {
             Case{3, 51, false, "\xC3\xB6", "\xC3\xB6", 29},
             {3, 50, false, "\xC3\xB6", "\xC3\xB6", 29},
             {3, 49, false, "\xC3\xB6", "\xC3\xB6", 29},
             {3, 48, false, "\xF6\xFC", "\xC3\xB6\xC3\xBC", 29},
             {3, 46, true, "\x83\x5C", "\xE3\x82\xBD", 29 | 0x40},  // whose second byte is a backslash
             {3, 39, false, "\xF6\xFC", "\xC3\xB6\xC3\xBC", 29 | 0x40},
             {3, 37, true, "\x83\x5C", "\xE3\x82\xBD", 29 | 0x40},
             {3, 36, false, "\xF6\xFC", "\xC3\xB6\xC3\xBC", 29 | 0x40},
             {3, 30, true, "\x83\x5C", "\xE3\x82\xBD", 29 | 0x40},
             {2, 31, false, "\xF6\xFC", "\xC3\xB6\xC3\xBC", 29 | 0x40},
             {2, 23, false, "\xF6\xFC", "\xC3\xB6\xC3\xBC", 29 | 0x40},
         }) {
        SCOPED_TRACE(std::to_string(old.version) + "." + std::to_string(old.revision));
        std::string expected = all;
        // This is false for just those revisions, 36 and 30 of version 3, for which Cut drops
        // bytes 14 and 15 of an item record. Version 2 records keep these bytes.
        const bool hasNone = old.version < 3 || old.revision > 36;  // what a text item writes without a value
        if (!hasNone) expected.erase(expected.find("no##"), 4);
        OldFile file(today);
        file.Replace("##", old.stored);
        // Byte 120 lies within the first 128, so the shorter header before revision 48 has it too.
        file.SetByte(120, old.isJapanese);
        ASSERT_FALSE(WriteFileSafely(path, ByteView(file.At(old.version, old.revision))));
        OpenTree read = OpenTree::Open(path, kTreeReadWrite);
        ASSERT_NE(read, 0u) << TDBGetLastError(0);
        EXPECT_EQ(Describe(read, old.letter), expected);
        StructDateTimeAttributesEx date{};
        uint8_t format[6000];
        date.byDTDString = format;
        test::Get(read, read.At("Date"), date);
        // This is the byte that OldTree sets to 29. From the revisions below 48 it comes back as
        // 29 | 0x40, which is 93.
        EXPECT_EQ(format[1], old.dateSeparator);

        // Reading an older file already counts as a change, before anything is edited.
        EXPECT_EQ(GetDBChangedFlag(read), 1);
        ASSERT_EQ(SaveTypeDB(read, path.c_str(), 1, 0), 1);
        // Byte 13 is where OldFile::At puts the revision, so the save has brought the file up to
        // today's.
        EXPECT_EQ(ReadBinaryFile(path)->at(13), 52);
        // Saving over a file of a revision below 40 leaves an old.OQT beside it.
        EXPECT_EQ(FileExists(folder / "old.OQT"), old.revision < 40);
        EXPECT_EQ(Describe(read, old.letter), expected);
        EXPECT_EQ(ValidateTypeDB(read, nullptr, kAnalyzeRepair, nullptr), 1)
            << ReadTextFile(folder / "old.dbe").value_or("");
    }
}

}  // namespace
}  // namespace weft
