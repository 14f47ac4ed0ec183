// Damaged trees are mended.

#include <gtest/gtest.h>

#include "host/bytes.h"
#include "host/files.h"
#include "tests/treestore/edit_types.h"
#include "tests/treestore/findings.h"

namespace weft {
namespace {

using namespace test;

/// The tables of a tree file in their order, each with the place of its capacity in the header.
enum Table { kTypes, kGroups, kSyntaxes, kNumbers, kItems, kComponents, kXml, kTables };
// recordSize is the length of one record in bytes. capacityAt is the place of the 16-bit
// little-endian word that tells how many records the table has room for. WordOf needs both to find
// where a table begins.
struct TableLayout {
    size_t recordSize, capacityAt;
};
// The rows must follow the order of Table, because WordOf indexes them by it and adds up the rows
// behind. The capacities do not lie in the header in that order: that of kComponents is at 22,
// before that of kGroups at 98.
constexpr TableLayout kLayouts[kTables] = {{40, 16}, {16, 98}, {32, 104}, {48, 110}, {38, 116}, {20, 22}, {40, 130}};

/// A word of a record, counted from the end of the file, as nothing stands behind the tables.
uint8_t* WordOf(std::vector<uint8_t>& file, Table table, size_t record, size_t offset) {
    size_t behind = 0;
    // The sum begins with the table itself, so going back by it from the end of the file leads to
    // the table's first record.
    for (int other = table; other < kTables; ++other) {
        behind += kLayouts[other].recordSize * LoadLe16(&file[kLayouts[other].capacityAt]);
    }
    // Records count from 0: record 3 and offset 8 of kGroups give 3 * 16 + 8 = 56 bytes past the
    // start of the table. The pointer leads into the vector and holds only until that is resized.
    return &file[file.size() - behind + record * kLayouts[table].recordSize + offset];
}

// Adds to the trade tree two restriction values, a terminator and a description. The texts of the
// values and of the description return in the messages expected below, so changing them here means
// changing them there.
OpenTree SomeTree() {
    OpenTree tree = TradeTree();
    AddValue(tree, "Fields:Note", "first");
    AddValue(tree, "Fields:Note", "second");
    Frame(tree, "Groups:Order", kControlTerminator, "<NL>");
    SetTypeString(tree, tree.At("Groups:Order"), kStringDescription, "What was bought");
    return tree;
}

TEST(TreeRepair, WholeTreesStayAsTheyAre) {
    OpenTree tree = SomeTree();
    EXPECT_EQ(Analyze(tree, kAnalyzeRepair).messages, kClean);
    EXPECT_EQ(DBAnalyzedOK(tree), 0);

    // These edits add, copy, delete and move types. Deleting Order takes away the type that the
    // component and the rule of Line name, and still the analysis must find nothing to mend.
    tree.Add("Groups", "Line", kClassGroup);
    EXPECT_TRUE(tree.AddPart("Groups:Line", u"Order", u"PRESENT(Order)"));
    CopyType(tree, tree.At("Fields"), tree, tree.At("Groups"), 1, 1, 0);
    DeleteType(tree, tree.At("Groups:Order"));
    DeleteType(tree, tree.At("Fields:Amount"));
    MoveType(tree, tree.At("Fields"), tree.At("Groups:File"), 1, 0);
    // Taken after the edits and before the analysis, so that a repair made without a message would
    // show as a difference.
    const std::string before = tree.Describe();
    EXPECT_EQ(Analyze(tree, kAnalyzeRepair).messages, kClean);
    EXPECT_EQ(tree.Describe(), before);
}

// Saves one whole tree, then for each case overwrites a single 16-bit word in a copy of its bytes,
// opens the result and compares the messages of the repair.
TEST(TreeRepair, MendsWhatIsDamaged) {
    OpenTree whole = SomeTree();
    const ScratchFolder folder;
    ASSERT_EQ(SaveTypeDB(whole, (folder / "whole.qtt").c_str(), 0, 1), 1);
    const std::vector<uint8_t> file = ReadBinaryFile(folder / "whole.qtt").value();
    // Types are numbered from 1 but their records from 0, hence the subtraction.
    const auto record = [&](const char* type) { return static_cast<size_t>(whole.At(type) - 1); };
    // The word to store at an offset of a record, and the messages expected for it without the
    // closing line that all cases share.
    struct Damage {
        const char* messages;
        Table table;
        size_t record, offset;
        uint16_t word;
    };
    // The cases that store 999 use it as a number that leads to no record, so something is
    // reported as lost. Others store a number that exists but is wrong: 0 at offset 8 of group
    // record 4 makes File share component record 0 with Order, and record 3, to which nothing
    // leads any more, is freed.
    for (const Damage& damage : {
             // Links between types
             Damage{"'Fields Trade' did not count its subtypes right.\n", kTypes, record("Fields"), 10, 9},
             {"'Fields Trade' did not count its subtypes right.\nNothing led to type record 3: it was freed.\n"
              "The type of component record 0 was lost.\n",
              kTypes, record("Fields:Note"), 8, 0},
             {"The name 'Note' led to a type of another name.\n", kTypes, record("Fields:Note"), 2, 1},

             // Properties
             {"Group 'Order Groups Trade' had lost its properties: it has those of the type around it now.\n"
              "Nothing led to component record 0: it was freed.\nNothing led to component record 1: it was freed.\n"
              "Nothing led to component record 2: it was freed.\n",
              kTypes, record("Groups:Order"), 20, 0},
             {"Item 'Note Fields Trade' had the properties of another type: it has those of the type around it now.\n"
              "Restriction value 'first' (number 1) was used nowhere: it was removed.\n"
              "Restriction value 'second' (number 2) was used nowhere: it was removed.\n",
              kTypes, record("Fields:Note"), 22, 1},
             {"The root had lost its record of groups.\n", kGroups, 0, 10, 3},

             // Texts
             {"The description of 'Order Groups Trade' was lost.\n"
              "Text 'What was bought' (number 1) was used nowhere: it was removed.\n",
              kTypes, record("Groups:Order"), 16, 999},
             {"The terminator of 'File Groups Trade' was lost.\n", kSyntaxes, 7, 8, 999},
             {"A restriction value of 'OrderId Fields Trade' was lost.\n", kItems, 3, 4, 999},

             // Components
             {"The type of component record 0 was lost.\n", kComponents, 0, 0, 999},
             {"The rule of component 2 of 'Order Groups Trade' was lost.\n"
              "Component rule 'Amount Fields > 0 & Amount Fields < 100' (number 3), which names types, was used "
              "nowhere: "
              "it was removed.\n",
              kComponents, 1, 4, 999},
             {"Component 1 of 'File Groups Trade' was lost.\nNothing led to component record 3: it was freed.\n",
              kGroups, 4, 8, 999},
             {"Component 1 (record 0) of 'Order Groups Trade' was also one of another group.\n"
              "Nothing led to component record 3: it was freed.\n",
              kGroups, 4, 8, 0},
             {"The components of 'Order Groups Trade' were lost.\n"
              "Nothing led to component record 0: it was freed.\nNothing led to component record 1: it was freed.\n"
              "Nothing led to component record 2: it was freed.\n",
              kGroups, 3, 8, 999},
         }) {
        // Each case starts from a fresh copy, so damages do not add up.
        std::vector<uint8_t> damaged = file;
        StoreLe16(WordOf(damaged, damage.table, damage.record, damage.offset), damage.word);
        const std::string path = folder / "damaged.qtt";
        // The File is a temporary that ends with this statement, before the tree is opened from
        // the same path.
        File(path, FileMode::Create).Write(ByteView(damaged));
        const OpenTree tree = OpenTree::Open(path, kTreeReadWrite);
        const std::string end = "Errors or warnings were found.\n";
        EXPECT_EQ(Watch(tree, kAnalyzeRepair).messages, damage.messages + end);
        // A second run on the same open tree must be clean: one pass has to mend the damage and
        // whatever followed from it.
        EXPECT_EQ(Analyze(tree, kAnalyzeRepair).messages, kClean);
    }
}

}  // namespace
}  // namespace weft
