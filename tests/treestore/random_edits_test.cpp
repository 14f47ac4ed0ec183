// Trees edited at random. Whatever callers do, the records fit together, and no save and no analysis loses anything.

#include <gtest/gtest.h>

#include <random>

#include "host/files.h"
#include "tests/treestore/findings.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::OpenTree;

// Each Edit makes one random step on tree_, with other_ as a second source to copy and merge from.
// The steps mostly ignore what the calls answer, because refused edits are part of the test: they
// must not harm the tree either.
class RandomEditor {
  public:
    RandomEditor(TypeTreeHandle tree, TypeTreeHandle other, uint32_t seed) : tree_(tree), other_(other), seed_(seed) {}

    void Edit() {
        using Step = void (RandomEditor::*)();
        // Add is listed three times, so a third of the steps add a type and the tree tends to grow
        // in spite of the deletions.
        constexpr Step kSteps[] = {&RandomEditor::Add,       &RandomEditor::Add,    &RandomEditor::Add,
                                   &RandomEditor::Rearrange, &RandomEditor::Borrow, &RandomEditor::ChangeInfo,
                                   &RandomEditor::AddPart,   &RandomEditor::Frame,  &RandomEditor::MakeItem};
        (this->*kSteps[Below(std::size(kSteps))])();
    }

  private:
    // Gives 0 to end - 1, so end must not be 0. All choices are drawn from here, so running a
    // failing seed again in the same build repeats its edits.
    uint16_t Below(size_t end) { return static_cast<uint16_t>(seed_() % end); }
    /// Now and then one that is not there.
    uint16_t Type() { return static_cast<uint16_t>(1 + Below(GetMaxHType(tree_) + size_t{1})); }
    std::string NewName() {
        constexpr const char* kNames[] = {"Order", "Line", "Sku", "Größe", "Head", "Note", "ANY"};
        return kNames[Below(std::size(kNames))];
    }
    /// Often that of a type, seen from another one.
    std::string Name(uint16_t from) {
        char name[2050] = "";
        GetRelativeTypeName(tree_, from, Type(), name, nullptr);
        // In one of four cases, or when no relative name was written, a made-up name such as "Sku
        // ANY" is used, which may match no type or several.
        return Below(4) == 0 || !*name ? NewName() + " ANY" : name;
    }

    // There are only seven names, so clashes with siblings come up often.
    void Add() { AddType(tree_, Type(), NewName().c_str(), static_cast<uint8_t>(Below(3))); }

    void Rearrange() {
        const uint16_t type = Type();
        // The type may be gone after this and is still moved and renamed below, so these calls
        // also meet numbers of deleted types.
        if (Below(4) == 0) DeleteType(tree_, type);
        if (Below(3) == 0) MoveType(tree_, Type(), type, Below(2), Below(2));
        RenameType(tree_, type, NewName().c_str());
    }

    void Borrow() {
        // A copy can bring in a whole branch, even of the tree itself, so growth has to be held
        // back.
        if (GetTypeCount(tree_) > 50) return;
        const TypeTreeHandle from = Below(2) ? tree_ : other_;
        // The number is drawn from the range of tree_ but is also used in other_, where it may not
        // exist.
        const uint16_t type = Type();
        CopyType(tree_, Type(), from, type, Below(4), Below(2), Below(2));
        MergeType(tree_, other_, type, static_cast<uint8_t>(Below(2)));
    }

    void ChangeInfo() {
        const uint16_t type = Type();
        StructTypeInfo info{};
        // The record is read first and only some fields are changed, so SetTypeInfo gets the
        // others as they were.
        if (!GetTypeInfo(tree_, type, &info)) return;
        info.byTypeOrder = static_cast<uint8_t>(1 + Below(4));
        info.wGroupFormat = Below(3);
        info.bPartitioned = Below(2);
        SetTypeInfo(tree_, type, &info);
    }

    void AddPart() {
        const uint16_t group = Type();
        // Two separate draws, so the rule usually speaks of another type than the component.
        std::string name = Name(group), rule = "PRESENT(" + Name(group) + ")";
        StructComponent part{};
        part.lpszComponent = name.data();
        part.lpszRule = rule.data();
        part.bIDFlag = Below(4) == 0;
        // Now and then the part also carries a type number, which need not agree with its name.
        if (Below(4) == 0) part.hType = Type();
        AddComponent(tree_, group, &part, Below(2));
        if (Below(3) == 0) DeleteComponent(tree_, group, Below(3));
    }

    void Frame() {
        const uint16_t type = Type();
        std::string name = Name(type);
        StructControlChar control{};
        control.byInput = name.data();
        // The length counts bytes, not letters: "Größe" has 7 in UTF-8.
        control.nInputLen = static_cast<int32_t>(name.size());
        control.bTypeName = Below(2);
        SetControl(tree_, type, Below(4), &control);
    }

    void MakeItem() {
        const uint16_t item = Type();
        std::string name = Name(item);
        StructNumberAttributes number{};
        // The flags run from 0 to 3, so the same text is given once as a plain separator and
        // another time as the name of an item.
        number.byNumSepFlags = static_cast<uint8_t>(Below(4));
        number.wNumSepItem = Type();
        number.lpbyNumSep = name.data();
        number.nNumSepLen = static_cast<int16_t>(name.size());
        StructTextAttributes text{};
        text.wMaxBytes = Below(9);
        Below(2) ? SetNumberAttributes(tree_, item, &number) : SetTextAttributes(tree_, item, &text);
    }

    TypeTreeHandle tree_, other_;
    std::mt19937 seed_;
};

/// Everything that the tree holds.
std::string Describe(TypeTreeHandle tree) {
    // The tree is written out as a script to a file of its own, so that two states can be compared
    // as text.
    File file = File::CreateUnique(TemporaryFolder(), "weft_script_");
    EXPECT_EQ(MakeMTS(file.Handle(), tree, 1), 1);
    const std::string text = ReadTextFile(file.Path()).value_or("");
    RemoveFile(file.Path());
    return text;
}

TEST(TreeRandomEdits, LoseNothing) {
    const ScratchFolder folder;
    const std::string path = folder / "tree.qtt";
    // Stops after the first seed that fails, whose number SCOPED_TRACE adds to the messages.
    for (uint32_t seed = 0; seed < 100 && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        const OpenTree other = OpenTree::Create("Other"), tree = OpenTree::Create("Trade");
        // The two editors get neighbouring seeds, so they do not make the same choices. The other
        // tree is edited first, so that there is something to borrow from it.
        RandomEditor source(other, tree, seed), editor(tree, other, seed + 1);
        for (int i = 0; i < 30; ++i) source.Edit();
        for (int i = 0; i < 100; ++i) editor.Edit();
        // The save comes before the analysis, since a tree without a file has its report put in
        // the current folder.
        ASSERT_EQ(SaveTypeDB(tree, path.c_str(), 0, 0), 1) << TDBGetLastError(tree);

        const std::string text = Describe(tree);
        // The repair must find nothing to do. The text taken before it is compared after the next
        // save, so a silent loss in either would show.
        EXPECT_EQ(test::Watch(tree, kAnalyzeRepair).messages, test::kClean);
        EXPECT_EQ(SaveTypeDB(tree, path.c_str(), 0, 1), 1);
        EXPECT_EQ(Describe(tree), text);
        // A mere check comes in between, and the repair after it must still find the tree in
        // order.
        test::Watch(tree, kAnalyzeCheck);
        EXPECT_EQ(test::Watch(tree, kAnalyzeRepair).messages, test::kClean);
    }
}

}  // namespace
}  // namespace weft
