// Trees in files: their bytes, what comes back, and what is left when something goes wrong.

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>

#include "host/blocks.h"
#include "host/files.h"
#include "tests/host/full_disk.h"
#include "tests/host/scratch_folder.h"
#include "tests/support/hex.h"
#include "tests/treestore/attribute_records.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::Bytes;
using test::Hex;
using test::OpenTree;
using test::Slice;
using test::TradeTree;

// Saves type trees to files in a scratch folder and checks the bytes written, what the live tree
// or a reopened one says afterwards, and what survives a failed save. Many tests compare the text
// from Describe, or whole files, before and after a step, so that a loss anywhere in them shows.
// The last argument of SaveTypeDB asks for compacting, which can give types new numbers; after
// such a save a type has to be looked up by name again. ReadAll turns a file that cannot be read
// into empty bytes, so a missing file fails a comparison with real content.
Bytes ReadAll(const std::string& path) {
    return ReadBinaryFile(path).value_or(Bytes());
}

/// Its name is made whole once, as the process may go to another folder.
TEST(TreeFile, StaysWhereItWasSaved) {
    const ScratchFolder folder;
    const std::filesystem::path before = std::filesystem::current_path();
    const OpenTree tree = OpenTree::Create();
    std::filesystem::current_path(folder.Path());
    // EXPECT rather than ASSERT, because the test must reach the next line even when the save
    // fails: the current folder belongs to the whole process, and later tests would otherwise
    // start in the scratch folder.
    EXPECT_EQ(SaveTypeDB(tree, "own.qtt", 0, 0), 1);
    std::filesystem::current_path(before);
    char name[300] = {};
    GetTreeFileName(tree, name, 299);
    EXPECT_EQ(std::string(name), folder / "own.qtt");
}

TEST(TreeFile, NewTreeByItsBytes) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qtt";
    const OpenTree tree = OpenTree::Create();
    // A tree that has never been saved already counts as changed.
    EXPECT_EQ(GetDBChangedFlag(tree), 1);
    ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 0, 0), 1);

    const Bytes file = ReadAll(path);
    constexpr size_t kHeader = 172, kNames = 12 + 2, kTable = 256;
    // Each section starts where the one before it ends, and each table has 256 records of a fixed
    // size. The types start at 172 + 14 = 186, the groups at 186 + 256 * 40 = 10426, and the items
    // at 35002, which makes the whole file 35002 + 256 * 38 = 44730 bytes.
    constexpr size_t kTypes = kHeader + kNames, kGroups = kTypes + kTable * 40, kSyntaxes = kGroups + kTable * 16,
                     kNumbers = kSyntaxes + kTable * 32, kItems = kNumbers + kTable * 48;
    // This has to stop the test on a mismatch, as the offsets in the table below only mean
    // something for exactly this layout.
    ASSERT_EQ(file.size(), kItems + kTable * 38);
    struct Section {
        const char* what;
        size_t at;
        const char* bytes;
    };
    // The length of each byte string decides how much is compared from its offset on. Bytes 64 to
    // 87 and 134 to 167 of the header are not among the ranges.
    for (const Section& section : {
             Section{"head", 0, "51 49 4C 54 59 50 45 2E 4D 41 50 00 03 34  01 00 00 01 02 00  00 00 00 00 00 00"},
             {"pools", 26, "01 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00"},
             {"flags", 54, "03 20  0C 00 00 00  00 00 00 00"},
             {"shifts", 88, "02 02 04 02 04 02  02 02"},
             {"tables", 96, "01 00 00 01 02 00  01 00 00 01 02 00  01 00 00 01 02 00  01 00 00 01 02 00"},
             {"marks", 120, "00 00 01 00 00 00 00 00  00 00 00 00 00 00"},
             {"late shifts", 168, "04 04 04 04"},
             {"name", kHeader, "01 00 01 00 05 00 54 72 61 64 65 00  00 00"},
             {"root", kTypes,
              "01 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 80 43 80 02 01 00 00 00 00 00 "
              "00 00 00 00 00 00"},
             {"free type", kTypes + 40, "00 00 00 00 00 00 00 00 03 00"},
             {"last type", kTypes + 255 * 40, "00 00 00 00 00 00 00 00 00 00"},
             {"group", kGroups, "00 00 00 00 00 00 00 00 00 00 00 00 80 00 00 00  00 00 03 00"},
             {"syntax", kSyntaxes, "00 00 00 00 00 00 00 00 00 00 00 00 00 00 02 02 02 80 00 00"},
             {"number", kNumbers + 18, "00 00 80"},
             {"item", kItems + 10, "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 81"},
         }) {
        const Bytes expected = Hex(section.bytes);
        EXPECT_EQ(Slice(file, section.at, expected.size()), expected) << section.what;
    }
}

TEST(TreeFile, ComesBackAndIsWrittenTheSame) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qtt", again = folder / "again.qtt";
    std::string text;
    {
        const OpenTree tree = TradeTree();
        EXPECT_EQ(SetTypeString(tree, tree.At("Groups"), kStringDescription, "Größe, 注文"), 1);
        text = tree.Describe();
        ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 1, 0), 1);
        // Saving must leave the open tree as it was, which is checked apart from what reaches the
        // file.
        EXPECT_EQ(tree.Describe(), text);
    }

    OpenTree read = OpenTree::Open(path, kTreeReadWrite);
    EXPECT_EQ(read.Describe(), text);
    char16_t description[20];
    // The result counts UTF-8 bytes, although the buffer receives UTF-16: five characters of one
    // byte, two of two and two of three give 15, while the buffer holds 9 units. The 19 leaves
    // room for the terminator.
    EXPECT_EQ(GetTypeStringEx(read, read.At("Groups"), kStringDescription, description, 19), 15);
    EXPECT_EQ(std::u16string(description), u"Größe, 注文");
    ASSERT_EQ(SaveTypeDB(read, again.c_str(), 1, 0), 1);
    // The second file was written from a tree that was itself read from the first, so equal bytes
    // show that neither reading nor writing loses or reorders anything.
    EXPECT_EQ(ReadAll(path), ReadAll(again));

    EXPECT_NE(DeleteType(read, read.At("Fields")), 0);
    read.Add("", "More", kClassCategory);
    const std::string changed = read.Describe();
    ASSERT_EQ(SaveTypeDB(read, again.c_str(), 1, 1), 1);
    EXPECT_EQ(OpenTree::Open(again).Describe(), changed);
    EXPECT_TRUE(FileExists(folder / "again.bak"));
    // The backup holds what again.qtt contained before the last save. That was byte for byte the
    // same as trade.qtt, so the untouched first file serves as the expected value.
    EXPECT_EQ(ReadAll(folder / "again.bak"), ReadAll(path));
}

TEST(TreeFile, CompactingMovesRecordsAndKeepsWhatTheyMean) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qtt";
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Filler", kClassCategory);
    // The filler is created first to take the early records, and 290 items are more than the 256
    // records a new table has. Deleting it later leaves a large gap in front of the types that
    // stay, so compacting has to move them.
    for (int i = 0; i < 290; ++i) tree.Add("Filler", "F" + std::to_string(i), kClassItem);
    tree.Add("", "Fields", kClassCategory);
    tree.Add("", "Group", kClassGroup);
    for (const char* name : {"A", "B", "C"}) tree.Add("Fields", name, kClassItem);
    for (const char16_t* name : {u"C Fields", u"A Fields", u"B Fields"}) {
        // The rule names types in several ways, with an index, with LAST and without either, so
        // that its stored references are put to the test when the types move.
        EXPECT_TRUE(tree.AddPart("Group", name, u"A Fields[5] = B Fields[LAST] | B Fields = C Fields[1]"));
    }
    EXPECT_EQ(DeleteType(tree, tree.At("Filler")), 1);
    const std::string text = tree.Describe();
    ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 1, 0), 1);
    // The answer is 1 after a save without compacting and 0 after one with it, while the text of
    // the tree stays the same throughout.
    EXPECT_EQ(JustCompress(tree), 1);
    ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 1, 1), 1);
    EXPECT_EQ(JustCompress(tree), 0);
    EXPECT_EQ(GetDBChangedFlag(tree), 0);
    EXPECT_EQ(tree.Describe(), text);
    // The six are the root, Fields, Group, A, B and C.
    EXPECT_EQ(GetMaxHType(tree), 6);
    const Bytes file = ReadAll(path);
    EXPECT_EQ(Slice(file, 14, 6), Hex("06 00 16 00 07 00"));  // 6 types, and 16 free records behind them

    uint8_t* code = nullptr;
    const uint16_t size = GetParsedRule(tree, tree.At("Group"), 2, &code);
    // Parsed rules refer to a type by its number less one. The numbers are looked up after
    // compacting, so the expected code follows the types to their new places; with at most 6 types
    // the low byte is enough and the high byte is 0.
    const auto low = [&](const char* name) { return static_cast<uint8_t>(tree.At(name) - 1); };
    const Bytes expected = {0x02,
                            0x01,
                            44,
                            0,
                            0x12,
                            0x01,
                            0,
                            0,
                            0x0B,
                            0x01,
                            0,
                            0,
                            0x05,
                            0x01,
                            6,
                            0,
                            low("Fields:A"),
                            0,
                            0xFD,
                            0xFF,
                            5,
                            0,
                            0x05,
                            0x01,
                            4,
                            0,
                            low("Fields:B"),
                            0,
                            0xFF,
                            0xFF,
                            0x0B,
                            0x01,
                            0,
                            0,
                            0x05,
                            0x01,
                            2,
                            0,
                            low("Fields:B"),
                            0,
                            0x05,
                            0x01,
                            4,
                            0,
                            low("Fields:C"),
                            0,
                            0xFE,
                            0xFF};
    EXPECT_EQ(Bytes(code, code + size), expected);
    // The parsed rule comes in a block that the caller owns and has to free.
    BlockFree(code);
}

/// Every way in which a type refers to another one survives when the types get other numbers.
TEST(TreeFile, CompactingKeepsWhatPropertiesReferTo) {
    const ScratchFolder folder;
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Filler", kClassCategory);
    // These take up numbers ahead of the types under test, so that deleting them makes the
    // compacting save below renumber the rest.
    for (int i = 0; i < 20; ++i) tree.Add("Filler", "F" + std::to_string(i), kClassItem);
    tree.Add("", "Group", kClassGroup);
    for (const char* name : {"Number", "Text", "M1", "M2", "M3", "M4", "M5", "M6"}) tree.Add("", name, kClassItem);
    const uint16_t group = tree.At("Group"), number = tree.At("Number"), text = tree.At("Text");
    StructTypeInfo info{};
    GetTypeInfo(tree, group, &info);
    info.wGroupFormat = kFormatDelimited;
    SetTypeInfo(tree, group, &info);

    test::Texts<char16_t> texts;
    StructDelimitedAttributesEx delimited{};
    texts.Put(delimited.ccDelimiter.byInput, delimited.ccDelimiter.nInputLen, "M1");
    // This turns the text M1 from a literal into the name of a type. The terminator further down
    // starts as a copy of this control, so it inherits the flag and needs only another text.
    delimited.ccDelimiter.bTypeName = 1;
    texts.Put(delimited.lpszComment, delimited.nCommentLen, "M2");
    ASSERT_EQ(test::Set(tree, group, delimited), 1);
    StructControlCharEx control = delimited.ccDelimiter;
    texts.Put(control.byInput, control.nInputLen, "M3");
    ASSERT_EQ(test::Set(tree, group, kControlTerminator, control), 1);
    StructNumberAttributesEx numbers{};
    numbers.wNumSepItem = tree.At("M4");
    numbers.wDecSepItem = tree.At("M5");
    numbers.byNumSepFlags = numbers.byDecSepFlags = 2;
    ASSERT_EQ(test::Set(tree, number, numbers), 1);
    StructTextAttributesEx released{};
    released.bRelease = 1;
    released.hReleaseItem = tree.At("M6");
    ASSERT_EQ(test::Set(tree, text, released), 1);

    // Describes the references without any type number, since numbers change in between: for M1 to
    // M5 the name of the user and the kind of use, such as "Group2" for the delimiter. M6 is
    // checked from the other side, by comparing the release item stored in Text with the current
    // number of M6.
    const auto uses = [&] {
        std::string all;
        for (const char* name : {"M1", "M2", "M3", "M4", "M5"}) {
            StructWhereUsed use{};
            GetWhereUsed(tree, tree.At(name), &use, 0x7F);
            char user[20] = "";
            GetTypeName(tree, use.hType, user, 19);
            all += user + std::to_string(use.byUsage) + " ";
        }
        test::Get(tree, tree.At("Text"), released);
        return all + (released.hReleaseItem == tree.At("M6") ? "M6" : "?");
    };
    EXPECT_EQ(uses(), "Group2 Group32 Group8 Number64 Number64 M6");
    DeleteType(tree, tree.At("Filler"));
    // From here on the constants group, number and text hold numbers from before compacting, which
    // is why the calls below ask the tree again by name.
    ASSERT_EQ(SaveTypeDB(tree, (folder / "marks.qtt").c_str(), 0, 1), 1);
    // The ten are the root, Group and the eight items.
    EXPECT_EQ(GetMaxHType(tree), 10);
    EXPECT_EQ(uses(), "Group2 Group32 Group8 Number64 Number64 M6");

    for (const char* name : {"M1", "M2", "M3", "M4", "M5", "M6"}) DeleteType(tree, tree.At(name));
    texts.Room(control.byInput, control.nInputLen);
    EXPECT_EQ(test::Get(tree, tree.At("Group"), kControlTerminator, control), 1);
    // Deleting M3 clears the number in the terminator but keeps its text and the flag that says it
    // is a type name. The release item, which is held by number alone, simply becomes 0.
    EXPECT_EQ(test::Show(control.hType, control.bTypeName, control.byInput), "0 1 M3 ");
    test::Get(tree, tree.At("Text"), released);
    EXPECT_EQ(released.hReleaseItem, 0);
}

/// More texts than small records can hold: the records in the file get larger, and every id changes.
TEST(TreeFile, SeventyThousandRecords) {
    const ScratchFolder folder;
    const std::string path = folder / "large.qtt";
    OpenTree tree = OpenTree::Create("Large");
    // As 7919 and 5000 share no factor, i from 0 to 4999 gives 5000 different names in scattered
    // order: 0, 2919, 838 and so on. The name for 5000 is that for 0 again, so the last
    // description can refer to a next name too.
    const auto name = [](int i) { return "Type_" + std::to_string(i * 7919 % 5000); };
    const auto description = [&](int i) {
        // Each text begins with its own type's name and ends with the next one's, so a text
        // attached to the wrong type or cut short is noticed. The filling varies from 200 to 249
        // characters, and the longest text, 267 characters, fits the buffer of 400.
        return name(i) + std::string(static_cast<size_t>(200 + i % 50), 'd') + name(i + 1);
    };
    for (int i = 0; i < 5000; ++i) {
        const uint16_t type = tree.Add("", name(i), kClassItem);
        ASSERT_EQ(SetTypeString(tree, type, kStringDescription, description(i).c_str()), 1);
    }
    const auto check = [&](const OpenTree& read) {
        char text[400];
        for (int i = 0; i < 5000; ++i) {
            const uint16_t type = read.At(name(i));
            // These are the types whose descriptions are emptied later. Leaving them out from the
            // start lets the same check serve before and after; their names are still looked up.
            if (i % 10 == 3) continue;
            GetTypeString(read, type, kStringDescription, text, 399);
            ASSERT_EQ(text, description(i));
        }
    };
    ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 1, 0), 1);
    const Bytes file = ReadAll(path);
    // The byte is a shift, and 1 << 5 is 32. A new small tree has 4 at this place, for records of
    // 16 bytes.
    ASSERT_EQ(file[92], 5) << "records of 32 bytes";
    // The open tree is checked as well as the file, because it has to go on working after the save
    // that enlarged its records.
    check(tree);
    check(OpenTree::Open(path));
    // Empties 500 descriptions spread evenly over the tree, so the compacting save has gaps to
    // close between texts that must survive.
    for (int i = 3; i < 5000; i += 10) SetTypeString(tree, tree.At(name(i)), kStringDescription, "");
    ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 1, 1), 1);
    check(OpenTree::Open(path));
}

TEST(TreeFile, FailuresLoseNothing) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qtt";
    OpenTree tree = TradeTree();
    ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 1, 0), 1);
    const Bytes before = ReadAll(path);
    const std::string text = tree.Describe();
    tree.Add("", "Added", kClassCategory);
    const std::string changed = tree.Describe();

    struct Obstacle {
        const char* what;
        std::function<void()> make, remove;
        uint16_t error;
    };
    const std::string backup = folder / "trade.bak";
    // Empty until the first obstacle fills it, and emptied again to give the space back. It is
    // declared ahead of the table because the lambdas there hold references to it, as they do to
    // backup.
    std::optional<test::FullDisk> disk;
    for (const Obstacle& obstacle : {
             // Half the size of the earlier file lets writing start and then run out of space
             // partway.
             Obstacle{"full disk", [&] { disk.emplace(before.size() / 2); }, [&] { disk.reset(); }, kTreeErrorWrite},
             {"read-only file", [&] { chmod(path.c_str(), 0444); }, [&] { chmod(path.c_str(), 0644); }, kTreeErrorOpen},
             {"no backup", [&] { std::filesystem::create_directories(backup + "/x"); },
              [&] { std::filesystem::remove_all(backup); }, kTreeErrorWrite},
         }) {
        obstacle.make();
        // The checks in this loop are EXPECT so that remove is reached after a failure too;
        // otherwise the obstacle would still stand for the next round.
        EXPECT_EQ(SaveTypeDB(tree, path.c_str(), 1, 1), 0) << obstacle.what;
        EXPECT_EQ(TDBGetLastError(tree), obstacle.error) << obstacle.what;
        EXPECT_EQ(ReadAll(path), before) << obstacle.what;
        EXPECT_EQ(tree.Describe(), changed) << obstacle.what;
        // The failed save must not mark the tree as saved, or the added type would seem to be on
        // disk.
        EXPECT_EQ(GetDBChangedFlag(tree), 1);
        obstacle.remove();
    }
    // The same call succeeds once nothing is in the way, so the failures left no lasting state
    // behind. The backup then holds the tree from before the type was added.
    ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 1, 1), 1);
    EXPECT_EQ(OpenTree::Open(path).Describe(), changed);
    EXPECT_EQ(OpenTree::Open(backup).Describe(), text);
}

TEST(TreeFile, RefusesDamagedFiles) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qtt", damaged = folder / "damaged.qtt";
    ASSERT_EQ(SaveTypeDB(TradeTree(), path.c_str(), 0, 0), 1);
    const Bytes good = ReadAll(path);
    const auto open = [&](Bytes bytes) {
        WriteFileSafely(damaged, ByteView(bytes));
        const TypeTreeHandle handle = OpenTypeDB(damaged.c_str(), kTreeRead);
        // After a failed open there is no tree to ask, so the error is fetched with handle 0.
        const uint16_t error = handle ? uint16_t{kTreeErrorNone} : TDBGetLastError(0);
        CloseTypeDB(handle);
        return error;
    };
    EXPECT_EQ(open(good), kTreeErrorNone);
    // The cuts fall at different depths: 171 is one byte short of the 172-byte header, and the
    // last is one byte short of the whole file. Together with the extra byte below they show that
    // the length has to match exactly.
    for (size_t size : {11u, 100u, 171u, 200u, 5000u, static_cast<unsigned>(good.size() - 1)}) {
        EXPECT_EQ(open(Slice(good, 0, size)), kTreeErrorNotATree) << size;
    }
    Bytes longer = good;
    longer.push_back(0);
    EXPECT_EQ(open(longer), kTreeErrorNotATree);
    Bytes older = good;
    // Files written here have 34 hex in this byte, and the lower value gets an error of its own
    // instead of the one for damaged files.
    older[13] = 9;
    EXPECT_EQ(open(older), kTreeErrorOlder);
    Bytes circle = good;
    // Counted from the end, because the texts ahead of the tables vary in length while the tables
    // do not: 256 * 194 = 49664 bytes. One record of 40 bytes further on is the second type, and
    // the link is at offset 8 in it.
    const size_t types = good.size() - 256 * (40 + 16 + 32 + 48 + 38 + 20);
    circle[types + 40 + 8] = 1;  // the first subtype is its own sibling
    // Following such a chain would never end, so opening has to detect it although the file's size
    // is right.
    EXPECT_EQ(open(circle), kTreeErrorOther);
}

TEST(TreeFile, SharesWhatIsOpen) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qtt";
    EXPECT_EQ(OpenTypeDB(path.c_str(), kTreeRead), 0u);
    EXPECT_EQ(TDBGetLastError(0), kTreeErrorOpen);
    // Unlike opening for reading, this creates the missing file. The open still fails, now because
    // the new file holds no tree, and the file stays behind.
    EXPECT_EQ(OpenTypeDB(path.c_str(), kTreeReadWrite), 0u);
    EXPECT_EQ(TDBGetLastError(0), kTreeErrorNotATree);
    EXPECT_TRUE(FileExists(path));
    ASSERT_EQ(SaveTypeDB(TradeTree(), path.c_str(), 0, 0), 1);

    const OpenTree reader = OpenTree::Open(path), writer = OpenTree::Open(path, kTreeReadWrite);
    ASSERT_NE(writer, 0u);
    EXPECT_NE(SetTypeString(writer, 2, kStringDescription, "new"), 0);
    // The writer's unsaved text has 3 characters, but the reader still sees the 6 of the old one:
    // a change stays within its own handle.
    EXPECT_EQ(GetTypeStringLen(reader, 2, kStringDescription), 6);
    // One reader and one writer may share the file, but a second writer or a reader that wants it
    // alone is turned away while they have it open.
    for (uint8_t access : {uint8_t{kTreeReadWrite}, uint8_t{kTreeRead | kTreeExclusive}}) {
        EXPECT_EQ(OpenTypeDB(path.c_str(), access), 0u);
        EXPECT_EQ(TDBGetLastError(0), kTreeErrorInUse);
    }

    const std::string other = folder / "other.qtt";
    ASSERT_EQ(SaveTypeDB(TradeTree(), other.c_str(), 0, 0), 1);
    for (int access : {0, int{kTreeWrite}, int{kTreeExclusive}, kTreeRead | kTreeExclusive}) {
        // Each handle is closed before the next open, so the exclusive modes meet no other user of
        // the file.
        EXPECT_EQ(CloseTypeDB(OpenTypeDB(other.c_str(), static_cast<uint32_t>(access))), 1) << "opened with " << access;
    }

    const std::string schema = folder / "order.xsd";
    ASSERT_FALSE(WriteFileSafely(schema, "<xsd:schema></xsd:schema>"));
    // For this name the save reports success yet leaves the existing schema as it was, which the
    // next line confirms.
    EXPECT_EQ(SaveTypeDB(writer, schema.c_str(), 1, 0), 1);
    EXPECT_EQ(ReadTextFile(schema), "<xsd:schema></xsd:schema>");
}

}  // namespace
}  // namespace weft
