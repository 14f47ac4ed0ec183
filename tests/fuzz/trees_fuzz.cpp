// Damaged type-tree files: an open refuses them or gives a tree that can be asked, edited and saved.

#include <gtest/gtest.h>

#include "host/blocks.h"
#include "host/files.h"
#include "tests/fuzz/driver.h"
#include "tests/host/scratch_folder.h"
#include "tests/treestore/old_file.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::OpenTree;

/// Narrow getters make the buffers that they are not given.
void AskForItem(const OpenTree& tree, uint16_t type) {
    // Zeroed records have null buffers, which is what makes the getters allocate. It also keeps a
    // pointer that a getter did not set from reaching BlockFree as a stray address.
    StructNumberAttributes number{};
    StructTextAttributes text{};
    StructDateTimeAttributes date{};
    GetNumberAttributes(tree, type, &number);
    GetTextAttributes(tree, type, &text);
    GetDateTimeAttributes(tree, type, &date);
    // Has to list every text that the three getters may allocate; one left out would leak in each
    // run.
    for (char* buffer : {number.lpbyBuildZero, number.lpbyBuildNone, number.lpbyDefault, number.lpbyNumSep,
                         number.lpbyDecSep, number.lpbyNumDefault, number.lpbyDecDefault, number.paPad.lpbyPad,
                         text.lpbyBuildNone, text.lpbyReleaseName, text.lpbyDefault, text.paPad.lpbyPad,
                         date.byBuildZero, date.byBuildNone, date.byDefault, date.padattrib.lpbyPad}) {
        BlockFree(buffer);
    }
    for (const StructSignString& sign : {number.ssSignPlus, number.ssSignMinus, number.ssSignZero}) {
        BlockFree(sign.lpbyLeading);
        BlockFree(sign.lpbyTrailing);
    }
}

// Calls the read-only questions for one handle, which need not belong to a type. Results are
// ignored: the calls only have to return and stay inside the buffers they are given.
void AskEverything(const OpenTree& tree, uint16_t type) {
    char16_t text[300];
    StructTypeInfo info{};
    GetTypeInfo(tree, type, &info);
    GetPathNameEx(tree, type, text, 299);
    // A limit of 20 in a buffer of 300 tries how a longer path is cut.
    GetReversePathNameEx(tree, type, text, 20);
    for (uint16_t kind = kStringDescription; kind <= kStringXmlLast; ++kind)
        GetTypeStringEx(tree, type, kind, text, 99);
    for (uint16_t i = 0; i < GetComponentCount(tree, type); ++i) {
        tree.PartAt(type, i);
        // Null before each call, so that a refused call cannot lead to freeing the last rule
        // twice.
        uint8_t* rule = nullptr;
        GetParsedRule(tree, type, i, &rule);
        BlockFree(rule);
    }
    AskForItem(tree, type);
    DTLength(tree, type);
    StructMember member;
    for (uint16_t i = 0; i < GetMemberCount(tree, type) && i < 5; ++i) GetMember(tree, type, i, &member);
    for (uint16_t kind = kControlInitiator; kind <= kControlEmpty; ++kind) {
        StructControlCharEx control{};
        // Input and output share one buffer, as nobody reads what is put there. The length is in
        // bytes: 600 for 300 units.
        control.byInput = control.byOutput = text;
        control.nInputLen = control.nOutputLen = sizeof text;
        GetControlEx(tree, type, kind, &control);
    }
    StructWhereUsed use{};
    GetWhereUsed(tree, type, &use, 0x7F);
    GetPartitionInfo(tree, type);
    GetCommentHandle(tree, type);
    // Such names go from the inner type outwards: this is the type that RichTree finds as
    // Fields:Amount.
    TestINFunc(tree, "Amount Fields", type);
    TestEllipsis(tree, "Amount Fields", type);
    GetTypeHandleFromComponent(tree, type, "Amount Fields", 1);
}

/// What was mended once needs no mending again, unless it is beyond that.
void Repair(const OpenTree& tree) {
    const int isMended = ValidateTypeDB(tree, nullptr, kAnalyzeRepair, nullptr);
    // Checks the tree whatever the repair gave, so one that is beyond mending is read through as
    // well.
    ValidateTypeDB(tree, nullptr, kAnalyzeCheck, nullptr);
    // A result of 0 means that the tree could not be mended, and then nothing can be expected of a
    // second repair.
    if (isMended == 0) return;
    const auto expectNothing = [](AnalyzeState* state) {
        // Any warning or error in the second repair fails the test and shows its text.
        EXPECT_EQ(state->nWarnings + state->nErrors, 0) << ToUtf8(TextView(state->lpszError));
        return 1;
    };
    EXPECT_EQ(ValidateTypeDB(tree, expectNothing, kAnalyzeRepair, nullptr), 1);
}

// Changes the tree in ways that may each be refused, then saves whatever came of it. Nothing is
// checked, because the handle may not exist in a damaged tree.
void Edit(const OpenTree& tree, uint16_t type, const std::string& path) {
    const uint16_t added = AddType(tree, type, "Added", kClassGroup);
    RenameType(tree, type, "Renamed");
    CopyType(tree, 1, tree, type, 1, 1, 0);
    MoveType(tree, added, type, 1, 0);
    StructTypeInfo info{};
    if (GetTypeInfo(tree, type, &info)) {
        // Moves the class on by one, 0 to 1, 1 to 2 and 2 to 0, so a valid class always changes; a
        // damaged 200 becomes 0.
        info.byClass = static_cast<uint8_t>((info.byClass + 1) % 3);
        info.byTypeOrder = static_cast<uint8_t>(1 + type % 4);
        SetTypeInfo(tree, type, &info);
    }
    // Deletes a handle from 2 to 5. For the types 1 to 9 that the test passes, this is never the
    // type edited above: 4 gives 2 and 5 gives 3.
    DeleteType(tree, static_cast<uint16_t>(2 + type % 4));
    SaveTypeDB(tree, path.c_str(), 0, 1);
}

// Adds to the trade tree what damage should also reach: a separator given by a type, a list of
// members, a terminator given by name and a description.
OpenTree RichTree() {
    OpenTree tree = test::TradeTree();
    StructNumberAttributes number{};
    number.wNumSepItem = tree.At("Fields:Note");
    number.byNumSepFlags = 2;
    SetNumberAttributes(tree, tree.At("Fields:Amount"), &number);
    StructMember member{};
    for (const char* value : {"first", "second", "third"}) {
        // CopyText gives back the length, which the record needs beside the text.
        member.memberLen = static_cast<int16_t>(CopyText(member.member, sizeof member.member, value));
        AddMember(tree, tree.At("Fields:Note"), &member);
    }
    // A string variable, because the record keeps a pointer to writable text that has to last
    // until SetControl has run.
    std::string name = "Note Fields";
    StructControlChar control{};
    control.byInput = name.data();
    control.nInputLen = static_cast<int32_t>(name.size());
    // Marks the input as the name of a type and not as the characters to write.
    control.bTypeName = 1;
    SetControl(tree, tree.At("Groups:Order"), kControlTerminator, &control);
    SetTypeString(tree, tree.At("Groups:Order"), kStringDescription, "What was bought");
    return tree;
}

TEST(Fuzz, TypeTrees) {
    const ScratchFolder folder;
    const std::string path = folder / "tree.qtt", other = folder / "other.qtt";
    SaveTypeDB(RichTree(), path.c_str(), 0, 1);  // compacted, so that most bytes mean something
    const fuzz::Bytes today = ReadBinaryFile(path).value();
    test::OldFile old(today);
    // One seed is the file as saved now, and OldFile derives the other three from the same bytes.
    const std::vector<fuzz::Bytes> seeds = {today, old.At(3, 48), old.At(3, 36), old.At(2, 23)};
    // Opened once for all runs; the scripts written to it are not read back.
    File script(folder / "tree.qts", FileMode::Create);
    size_t opened = 0;
    fuzz::Run(seeds, [&](ByteView data) {
        {
            File file(path, FileMode::Create);
            file.Write(data);
        }
        const OpenTree tree(OpenTypeDB(path.c_str(), kTreeReadWrite));
        if (tree == 0u) return;
        ++opened;
        // Limits the questions to handles up to 20, however many a damaged file claims. The loop
        // starts at 0 to try the handle below the first type as well.
        const uint16_t last = std::min<uint16_t>(GetMaxHType(tree), 20);
        for (uint16_t type = 0; type <= last; ++type) AskEverything(tree, type);
        if (data.size() % 3 == 0) ValidateTypeDB(tree, nullptr, kAnalyzeCheck, nullptr);
        // Even sizes repair the tree as it was read, odd sizes only after the edit, so both damage
        // from the file and what edits make of it get mended.
        const bool repairsFirst = data.size() % 2 == 0;
        if (repairsFirst) Repair(tree);
        MakeMTS(script.Handle(), tree, static_cast<uint16_t>(1 + data.size() % 3));
        // The size alone makes these choices, so an input repeats its way exactly: 100 bytes skip
        // the check, repair first, pass 2 to MakeMTS and edit type 2, where Edit deletes type 4.
        Edit(tree, static_cast<uint16_t>(1 + data.size() % 9), other);
        if (!repairsFirst) Repair(tree);
    });
    EXPECT_GT(opened, seeds.size());
}

}  // namespace
}  // namespace weft
