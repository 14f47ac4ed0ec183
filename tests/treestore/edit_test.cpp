// Types and components of trees in memory: adding, finding, renaming, moving, copying, merging, deleting.

#include <gtest/gtest.h>

#include "host/blocks.h"
#include "tests/treestore/edit_types.h"

namespace weft {
namespace {

using test::OpenTree;
using test::TradeTree;

// The form in which Describe shows a tree: subtypes in round brackets, components in square ones
// with "|" between them, and a rule after "if". A comment in a rule is part of its text and is
// kept.
constexpr char kTrade[] =
    "Trade(Fields(Amount,Note,OrderId),Groups(File[Order if COUNT($) < 10 /* Order */],"
    "Order[OrderId Fields|Amount Fields if Amount Fields > 0 & Amount Fields < 100|"
    "Note Fields if PRESENT(OrderId Fields)]))";

TEST(TreeEdit, BuildsAndTells) {
    const OpenTree tree = TradeTree();
    EXPECT_EQ(tree.Describe(), kTrade);
    // The root, Fields with three items, and Groups with two groups make 1 + 4 + 3 = 8. No type
    // was deleted, so the highest handle is 8 too; the root has handle 1, and 0 stands for no
    // type.
    EXPECT_EQ(GetTypeCount(tree), 8);
    EXPECT_EQ(GetMaxHType(tree), 8);
    EXPECT_EQ(GetParentType(tree, 1), 0);
    EXPECT_EQ(GetParentType(tree, tree.At("Fields")), 1);
    const OpenTree::Part part = tree.PartAt(tree.At("Groups:Order"), 2);
    EXPECT_EQ(part.min, 0);
    EXPECT_EQ(part.max, 5);
    EXPECT_EQ(part.type, tree.At("Fields:Note"));
}

TEST(TreeEdit, FindsTypesByPath) {
    OpenTree tree = TradeTree();
    EXPECT_EQ(GetTypeHandle(tree, "Trade"), 1);
    // A path starts at the root or directly below it. Order lies one level deeper and is not found
    // by its name alone.
    EXPECT_EQ(GetTypeHandle(tree, "Order"), 0);
    EXPECT_EQ(GetTypeHandle(tree, "Groups:Order"), tree.At("Groups:Order"));
    EXPECT_EQ(GetTypeHandle(tree, "Fields:Order"), 0);
    EXPECT_EQ(GetTypeHandleEx(tree, u"Fields:Nothing"), 0);
    tree.Add("Fields", "Trade", kClassItem);
    tree.Add("Fields:Trade", "Fields", kClassItem);
    EXPECT_EQ(GetTypeHandle(tree, "Trade:Fields"), 2) << "a path from the root goes before";

    char16_t path[40];
    EXPECT_EQ(GetPathNameEx(tree, tree.At("Fields:Note"), path, 39), path);
    EXPECT_EQ(std::u16string(path), u"Trade:Fields:Note");
    // Too little room gives nullptr, but the buffer still receives the beginning, with its final
    // zero. The limit of 5 does not count that zero, as all five letters of "Trade" arrive.
    EXPECT_EQ(GetPathNameEx(tree, tree.At("Fields:Note"), path, 5), nullptr);
    EXPECT_EQ(std::u16string(path), u"Trade");
    EXPECT_EQ(GetReversePathNameEx(tree, tree.At("Fields:Note"), path, 39), path);
    EXPECT_EQ(std::u16string(path), u"Note Fields Trade");
    // Limits are not counted alike: given 6, GetTypeNameEx leaves four letters, whereas
    // GetPathNameEx given 5 leaves five. Check the function at hand before passing the size of a
    // buffer.
    GetTypeNameEx(tree, tree.At("Fields:OrderId"), path, 6);
    EXPECT_EQ(std::u16string(path), u"Orde");
}

TEST(TreeEdit, KeepsTheOrderOfSubtypes) {
    struct Case {
        uint8_t order;
        const char* names;
    };
    // Sorting ignores case and puts the underscore before letters; by plain character codes "C"
    // would come first. The other two orders go by time: adding b, C, aB, a_B at the front leaves
    // the last one first.
    for (const Case& c : {Case{kOrderAscending, "a_B,aB,b,C"},
                          {kOrderDescending, "C,b,aB,a_B"},
                          {kOrderAddFirst, "a_B,aB,C,b"},
                          {kOrderAddLast, "b,C,aB,a_B"}}) {
        OpenTree tree = OpenTree::Create("R");
        StructTypeInfo info{};
        // The record is read before it is written back, so that setting the order leaves the other
        // properties of the root as they are.
        GetTypeInfo(tree, 1, &info);
        info.byTypeOrder = c.order;
        SetTypeInfo(tree, 1, &info);
        for (const char* name : {"b", "C", "aB", "a_B"}) tree.Add("", name, kClassItem);
        EXPECT_EQ(tree.Describe(), "R(" + std::string(c.names) + ")");
        // A name that is taken is refused with 0 in each of the four orders, and the reason is
        // kept with the tree.
        EXPECT_EQ(AddType(tree, 1, "C", kClassItem), 0);
        EXPECT_EQ(TDBGetLastError(tree), kTreeErrorDuplicate);
    }
}

TEST(TreeEdit, SortsWhenTheOrderChanges) {
    struct Case {
        uint8_t from, to;
        const char* result;
    };
    for (const Case& c : {Case{kOrderAddLast, kOrderAscending, "a,B,C"},
                          {kOrderAddLast, kOrderDescending, "C,B,a"},
                          {kOrderAscending, kOrderDescending, "C,B,a"},
                          {kOrderAscending, kOrderAddFirst, "a,B,C"}}) {
        OpenTree tree = OpenTree::Create("R");
        StructTypeInfo info{};
        GetTypeInfo(tree, 1, &info);
        info.byTypeOrder = c.from;
        SetTypeInfo(tree, 1, &info);
        for (const char* name : {"C", "a", "B"}) tree.Add("", name, kClassItem);
        info.byTypeOrder = c.to;
        // A change to a sorted order sorts the subtypes that are already there: C, a, B become a,
        // B, C. A change to adding at the front leaves them standing, as it says only where later
        // ones go.
        SetTypeInfo(tree, 1, &info);
        EXPECT_EQ(tree.Describe(), "R(" + std::string(c.result) + ")")
            << static_cast<int>(c.from) << static_cast<int>(c.to);
    }
}

TEST(TreeEdit, RulesFollowNames) {
    OpenTree tree = TradeTree();
    EXPECT_NE(RenameType(tree, tree.At("Fields:Amount"), "Total"), 0);
    // The new name reaches the component of File, but not the comment in its rule, nor OrderId,
    // which merely begins with the old name. Both renamed types also move to their new places in
    // the sorted order.
    EXPECT_NE(RenameType(tree, tree.At("Groups:Order"), "Purchase"), 0);
    EXPECT_EQ(tree.Describe(),
              "Trade(Fields(Note,OrderId,Total),Groups(File[Purchase if COUNT($) < 10 /* Order */],"
              "Purchase[OrderId Fields|Total Fields if Total Fields > 0 & Total Fields < 100|"
              "Note Fields if PRESENT(OrderId Fields)]))");
}

TEST(TreeEdit, NamesThatOnlyBeginAlikeStay) {
    OpenTree tree = OpenTree::Create();
    for (const char* name : {"Item", "Item2", "Item_2"}) tree.Add("", name, kClassItem);
    tree.Add("", "Group", kClassGroup);
    for (const char16_t* name : {u"Item", u"Item2"}) EXPECT_TRUE(tree.AddPart("Group", name));
    // The rule has the name as a whole word, as the beginning of another name and inside quotes.
    // Only the whole words may change, as the quoted text is data.
    EXPECT_TRUE(tree.AddPart("Group", u"Item_2", u"Item2 = Item & Item != \"Item\""));
    RenameType(tree, tree.At("Item"), "Thing");
    EXPECT_EQ(tree.PartAt(tree.At("Group"), 2).rule, "Item2 = Thing & Thing != \"Item\"");
}

TEST(TreeEdit, GivesRuleCode) {
    OpenTree tree = TradeTree();
    const uint16_t order = tree.At("Groups:Order");
    uint8_t* code = nullptr;
    const uint16_t size = GetParsedRule(tree, order, 2, &code);
    // The code names a type by its handle less one, so the expected bytes are made from the tree
    // at hand.
    const uint8_t item = static_cast<uint8_t>(tree.At("Fields:OrderId") - 1);
    const std::vector<uint8_t> expected = {0x02, 0x01, 10, 0, 0x59, 0x01, 0, 0, 0x05, 0x01, 2, 0, item, 0};
    EXPECT_EQ(std::vector<uint8_t>(code, code + size), expected);
    // The code belongs to the caller. It is freed before the variable is used again, as the next
    // call overwrites the pointer.
    BlockFree(code);

    // For a component without a rule the size is 0 and the pointer is set to null, so there is
    // nothing to free.
    EXPECT_EQ(GetParsedRule(tree, order, 0, &code), 0);
    EXPECT_EQ(code, nullptr);
    // A rule that makes no sense does not keep the component out. Its text is stored as written,
    // and it merely has no code.
    EXPECT_TRUE(tree.AddPart("Groups:File", u"Note Fields", u"this is = = no rule"));
    EXPECT_EQ(GetParsedRule(tree, tree.At("Groups:File"), 1, &code), 0);
    EXPECT_EQ(tree.PartAt(tree.At("Groups:File"), 1).rule, "this is = = no rule");
}

TEST(TreeEdit, DeletingLeavesNames) {
    OpenTree tree = TradeTree();
    // The root cannot be deleted; the call gives 0 and the tree stays whole.
    EXPECT_EQ(DeleteType(tree, 1), 0);
    EXPECT_EQ(GetTypeCount(tree), 8);
    EXPECT_EQ(DeleteType(tree, tree.At("Fields:Amount")), 1);
    const OpenTree::Part part = tree.PartAt(tree.At("Groups:Order"), 1);
    // The component outlives its type: its handle becomes 0, while the name and the rule stay as
    // text.
    EXPECT_EQ(part.type, 0);
    EXPECT_EQ(part.name, "Amount Fields");
    EXPECT_EQ(part.rule, "Amount Fields > 0 & Amount Fields < 100");
    // The record is used again, and nothing mistakes the new type for the old one.
    tree.Add("Fields", "Zebra", kClassItem);
    EXPECT_EQ(tree.PartAt(tree.At("Groups:Order"), 1).name, "Amount Fields");

    EXPECT_EQ(DeleteType(tree, tree.At("Fields")), 1);
    // Zebra had brought the count back to 8. Fields goes with its three items, Note, OrderId and
    // Zebra, so 8 - 4 = 4 are left.
    EXPECT_EQ(GetTypeCount(tree), 4);
    // The question mark shows a component whose type is not there.
    EXPECT_EQ(tree.Describe(),
              "Trade(Groups(File[Order if COUNT($) < 10 /* Order */],"
              "Order[OrderId Fields?|Amount Fields? if Amount Fields > 0 & Amount Fields < 100|"
              "Note Fields? if PRESENT(OrderId Fields)]))");
}

TEST(TreeEdit, MovingKeepsTheTypesOfComponents) {
    OpenTree tree = TradeTree();
    tree.Add("", "Old", kClassCategory);
    tree.Add("Old", "Note", kClassItem);
    // The new parent comes before the type that is moved. Old has a Note already, so the move is
    // refused.
    EXPECT_EQ(MoveType(tree, tree.At("Old"), tree.At("Fields:Note"), 1, 0), 0);
    EXPECT_EQ(TDBGetLastError(tree), kTreeErrorDuplicate);
    // Order lies inside Groups, so this move would cut both off from the root.
    EXPECT_EQ(MoveType(tree, tree.At("Groups:Order"), tree.At("Groups"), 1, 0), 0);
    EXPECT_EQ(TDBGetLastError(tree), kTreeErrorArgument);

    EXPECT_NE(MoveType(tree, tree.At("Old"), tree.At("Fields"), 1, 0), 0);
    const uint16_t order = tree.At("Groups:Order");
    // Fields now lies below Old, so the short name would no longer lead to Amount. The component
    // and its rule get the longer name and keep the same type.
    EXPECT_EQ(tree.PartAt(order, 1).name, "Amount Fields Old");
    EXPECT_EQ(tree.PartAt(order, 1).rule, "Amount Fields Old > 0 & Amount Fields Old < 100");
    EXPECT_EQ(tree.PartAt(order, 1).type, tree.At("Old:Fields:Amount"));

    // With 1 a type goes below the given one, with 0 beside it. Amount thus lands directly below
    // the root, and its name alone is enough for the component.
    EXPECT_NE(MoveType(tree, tree.At("Old"), tree.At("Old:Fields:Amount"), 0, 0), 0);
    EXPECT_EQ(tree.PartAt(order, 1).name, "Amount");
    EXPECT_EQ(tree.PartAt(order, 1).rule, "Amount > 0 & Amount < 100");
}

TEST(TreeEdit, SubtypesTakeAfterTheirParent) {
    OpenTree tree = TradeTree();
    const uint16_t order = tree.At("Groups:Order");
    // Below a group an item is refused when it is added.
    EXPECT_EQ(AddType(tree, order, "Item", kClassItem), 0);
    tree.Add("Groups:Order", "Rush", kClassGroup);
    // The new subtype starts with copies of the three components of Order, bound to the same
    // types.
    EXPECT_EQ(GetComponentCount(tree, tree.At("Groups:Order:Rush")), 3);
    EXPECT_EQ(tree.PartAt(tree.At("Groups:Order:Rush"), 0).type, tree.At("Fields:OrderId"));
    // The components of Order have Fields as a word in their names, so a subtype called Fields is
    // refused with an error about component names.
    EXPECT_EQ(IsSubTypeLegal(tree, order, "Fields"), 0);
    EXPECT_EQ(TDBGetLastError(tree), kTreeErrorComponentName);
    EXPECT_EQ(IsSubTypeLegal(tree, order, "Slow"), 1);
    // Later is a component name without a type so far. A subtype of that name is allowed, as it
    // may be the type that the component waits for.
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Later"));
    EXPECT_EQ(IsSubTypeLegal(tree, order, "Later"), 1) << "a component whose type is yet to come";
}

TEST(TreeEdit, CopiesIntoItself) {
    OpenTree tree = TradeTree();
    // The 1 after the source type copies that type with what is below it. The 2 further down
    // copies its subtypes without the type itself.
    const uint16_t copy = CopyType(tree, tree.At("Groups"), tree, tree.At("Fields"), 1, 1, 0);
    EXPECT_EQ(tree.Describe(copy), "Fields(Amount,Note,OrderId)");
    EXPECT_EQ(DeleteType(tree, copy), 1);
    EXPECT_NE(CopyType(tree, tree.At("Groups"), tree, 1, 2, 1, 0), 0);
    // The subtypes of the root are Fields with 4 types and Groups with 3, so 7 are added. Groups
    // is copied into itself, and the copy has to take the state from before, or it would find its
    // own new types again.
    EXPECT_EQ(GetTypeCount(tree), 8 + 7);
    EXPECT_EQ(GetComponentCount(tree, tree.At("Groups:Groups:Order")), 3);

    // All subtypes or none: the name of the second one is taken.
    EXPECT_EQ(DeleteType(tree, tree.At("Groups:Fields")), 1);
    // The copy Groups:Groups from before is still there. Fields could be copied, but Groups then
    // meets it, and the count shows that nothing of the first one is left behind.
    const uint16_t count = GetTypeCount(tree);
    EXPECT_EQ(CopyType(tree, tree.At("Groups"), tree, 1, 2, 1, 0), 0);
    EXPECT_EQ(TDBGetLastError(tree), kTreeErrorDuplicate);
    EXPECT_EQ(GetTypeCount(tree), count);
}

TEST(TreeEdit, CopiesKeepTheOrderOfSubtypes) {
    OpenTree source = OpenTree::Create(), target = OpenTree::Create("Other");
    for (const char* name : {"Outer", "Outer:Inner"}) {
        const std::string path = name;
        const size_t colon = path.rfind(':');
        // Splits a path at its last colon: "Outer:Inner" gives the parent "Outer" and the name
        // "Inner". Without a colon the position is npos, and npos + 1 wraps to 0, so the name is
        // the whole path.
        source.Add(colon == path.npos ? "" : path.substr(0, colon), path.substr(colon + 1), kClassItem);
        StructTypeInfo info{};
        ASSERT_TRUE(GetTypeInfo(source, source.At(path), &info));
        info.byTypeOrder = kOrderAddFirst;
        ASSERT_TRUE(SetTypeInfo(source, source.At(path), &info));
    }
    for (const char* name : {"B", "C", "A"}) source.Add("Outer", name, kClassItem);
    const std::string expected = "Outer(A,C,B,Inner)";
    ASSERT_EQ(source.Describe(source.At("Outer")), expected);
    // The source adds at the front, so B, C, A ended up before Inner as A, C, B. A copy that took
    // them in that order and again added each at the front would turn them round to Inner, B, C,
    // A.
    EXPECT_EQ(target.Describe(CopyType(target, 1, source, source.At("Outer"), 1, 1, 0)), expected);
    // The copy is not among what is copied.
    EXPECT_NE(CopyType(source, source.At("Outer:Inner"), source, source.At("Outer"), 1, 1, 0), 0);
    EXPECT_EQ(source.Describe(source.At("Outer:Inner")), "Inner(Outer(A,C,B,Inner))");
}

TEST(TreeEdit, MergesWhatATypeRefersTo) {
    const OpenTree source = TradeTree();
    OpenTree target = OpenTree::Create("Other");
    // File needs Order, and Order needs the three items. They come along with the categories
    // around them, while the root of the target keeps its own name.
    EXPECT_EQ(MergeType(target, source, source.At("Groups:File"), 1), 1);
    EXPECT_EQ(target.Describe(),
              "Other(Fields(Amount,Note,OrderId),Groups(File[Order if COUNT($) < 10 /* Order */],"
              "Order[OrderId Fields|Amount Fields if Amount Fields > 0 & Amount Fields < 100|"
              "Note Fields if PRESENT(OrderId Fields)]))");
    const uint16_t count = GetTypeCount(target);
    // What the target already has is found again and not added a second time.
    EXPECT_EQ(MergeType(target, source, source.At("Groups:File"), 0), 1);
    EXPECT_EQ(GetTypeCount(target), count);
}

/// A type comes whole though one of its subtypes needs it alone, as a component.
TEST(TreeEdit, MergesAllSubtypes) {
    OpenTree source = OpenTree::Create(), target = OpenTree::Create();
    for (const char* name : {"Lines", "Lines:A", "Lines:B", "Lines:B:Inner"}) {
        const std::string path = name;
        const size_t colon = path.rfind(':');
        source.Add(colon == path.npos ? "" : path.substr(0, colon), path.substr(colon + 1), kClassGroup);
    }
    Partition(source, "Lines:A");
    // A needs B as a component, so B may be fetched on its own account before its turn as a
    // subtype. It still has to arrive with Inner below it.
    EXPECT_TRUE(source.AddPart("Lines:A", u"B"));
    EXPECT_EQ(MergeType(target, source, source.At("Lines"), 1), 1);
    EXPECT_EQ(target.Describe(), source.Describe());
}

TEST(TreeEdit, EditsComponents) {
    OpenTree tree = TradeTree();
    const uint16_t order = tree.At("Groups:Order");
    auto names = [&] {
        std::string all;
        for (uint16_t i = 0; i < GetComponentCount(tree, order); ++i) all += tree.PartAt(order, i).name[0];
        return all;
    };
    StructComponentEx component{};
    // No type, the root and the group itself cannot be components, and each is refused with 0.
    for (uint16_t nothingToAdd : {uint16_t{0}, uint16_t{1}, order}) {
        component.hType = nothingToAdd;
        EXPECT_EQ(AddComponentEx(tree, order, &component, 0), 0) << nothingToAdd;
    }
    component.hType = tree.At("Groups:File");
    // A place beyond the end of the list is refused, not moved to the end.
    EXPECT_EQ(InsertComponentEx(tree, order, 9, &component), 0);
    EXPECT_EQ(InsertComponentEx(tree, order, 0, &component), 1);
    EXPECT_EQ(names(), "FANO");
    EXPECT_EQ(DeleteComponent(tree, order, 1), 1);
    EXPECT_EQ(names(), "FNO");
    component.hType = tree.At("Fields:Amount");
    EXPECT_EQ(SetComponentEx(tree, order, 0, &component), 1);
    EXPECT_EQ(names(), "ANO");
    EXPECT_EQ(DeleteComponentList(tree, order), 1);
    EXPECT_EQ(GetComponentCount(tree, order), 0);
    component.hType = tree.At("Groups:File");
    // Place 0 is valid even in an empty list. The next insertion at 0 goes before this one, which
    // gives "AF".
    EXPECT_EQ(InsertComponentEx(tree, order, 0, &component), 1);
    component.hType = tree.At("Fields:Amount");
    EXPECT_EQ(InsertComponentEx(tree, order, 0, &component), 1);
    EXPECT_EQ(names(), "AF");
    EXPECT_EQ(DeleteComponentList(tree, order), 1);
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Trade"));
    EXPECT_EQ(tree.PartAt(order, 0).type, 0) << "a type yet to come, not the root";

    char16_t name[4];
    StructComponentEx cut{};
    cut.lpszComponent = name;
    cut.nMaxComponent = sizeof name;
    EXPECT_EQ(GetComponentEx(tree, tree.At("Groups:File"), 0, &cut), 1);
    EXPECT_EQ(std::u16string(name), u"Ord");
    // The name was cut to three letters and a zero, yet the call succeeds. The negative length
    // tells of the cut and of the bytes needed: five letters and a zero at two bytes each make 12.
    EXPECT_EQ(cut.nMaxComponent, -12);
}

TEST(TreeEdit, FindsNoOnlyWayWhereTwoShareGroups) {
    OpenTree tree = OpenTree::Create();
    tree.Add("", "City", kClassItem);
    for (const char* name : {"Party", "Seller", "Buyer", "Order", "Box"}) tree.Add("", name, kClassGroup);
    tree.AddPart("Party", u"City");
    for (const char* name : {"Seller", "Buyer"}) tree.AddPart(name, u"Party");
    tree.AddPart("Order", u"Seller");
    tree.AddPart("Order", u"Box", u"", 0);
    // Order and Box contain each other, so a search that follows components has to notice where it
    // has been, or it would not end.
    tree.AddPart("Box", u"Order", u"", 0);
    const uint16_t order = tree.At("Order"), city = tree.At("City");
    EXPECT_EQ(TestEllipsis(tree, "City", order), city) << "an order in an order's box is no way of its own";
    tree.AddPart("Order", u"Buyer");
    // City is now reached through Seller and through Buyer. That both go on through the same Party
    // does not make it one way, so the answer is 0. Seen from Buyer there is still a single way.
    EXPECT_EQ(TestEllipsis(tree, "City", order), 0);
    EXPECT_EQ(TestEllipsis(tree, "City", tree.At("Buyer")), city);
}

TEST(TreeEdit, FindsTypesInsideOthers) {
    OpenTree tree = TradeTree();
    const uint16_t file = tree.At("Groups:File"), order = tree.At("Groups:Order");
    EXPECT_EQ(TestINFunc(tree, "Amount Fields", file), tree.At("Fields:Amount"));
    EXPECT_EQ(TestINFunc(tree, "File", order), 0);
    EXPECT_EQ(TestEllipsis(tree, "Amount Fields", file), tree.At("Fields:Amount"));
    uint16_t* area = GetEllipsisWorkArea(tree, "Amount Fields", file);
    ASSERT_NE(area, nullptr);
    const std::vector<uint16_t> route(area + 4, area + 8);
    // The route names the groups passed on the way, from File down to Order. The block belongs to
    // the caller, who has to free it.
    EXPECT_EQ(route, (std::vector<uint16_t>{2, file, order, 1}));
    BlockFree(area);
    EXPECT_TRUE(tree.AddPart("Groups:File", u"Amount Fields"));
    // The new part leads to Amount directly, besides the way through Order. With two ways the
    // shortened name is no longer clear, so the answer is 0.
    EXPECT_EQ(TestEllipsis(tree, "Amount Fields", file), 0);

    // The record carries the state of the search from one call to the next. It has to start out
    // zeroed and be passed on unchanged until the call gives 0.
    StructWhereUsed use{};
    std::vector<uint16_t> users;
    while (GetWhereUsed(tree, tree.At("Fields:Amount"), &use, kUsedAsComponent)) users.push_back(use.hType);
    EXPECT_EQ(users, (std::vector<uint16_t>{order, file}));
}

TEST(TreeEdit, ShortensNamesOfObjects) {
    const OpenTree tree = TradeTree();
    const uint16_t file = tree.At("Groups:File"), order = tree.At("Groups:Order"), amount = tree.At("Fields:Amount");
    const struct {
        const char16_t *name, *shortened;
        // Seen from File, Order is the one way to Amount, so a dot can take its place. A name with
        // an index stays as it is and gives no type. With the unknown Lost the text stays too, but
        // Order, which was found before it, is told.
        uint16_t type;
    } cases[] = {{u"Amount Fields:Order:In", u"Amount Fields:.:In", amount},
                 {u"Amount Fields:Order[2]:In", u"Amount Fields:Order[2]:In", 0},
                 {u"Lost:Order:In", u"Lost:Order:In", order},
                 {u"In", u"In", file}};
    for (const auto& [name, shortened, type] : cases) {
        uint16_t found = 0;
        char16_t* const text = ShortenObjectNameEx(tree, name, file, &found);
        EXPECT_EQ(ToUtf8(TextView(text)), ToUtf8(shortened));
        EXPECT_EQ(found, type) << ToUtf8(name);
        // The text is a new block even when nothing was shortened, so it is freed in each case.
        BlockFree(text);
    }
}

TEST(TreeEdit, RefusesHandlesThatAreNone) {
    const TypeTreeHandle closed = CreateTypeDB("Trade");
    // Handles start above small numbers, so a type's handle or a stray count passed by mistake is
    // not taken for a tree.
    EXPECT_GE(closed, 0x10000u);
    EXPECT_EQ(CloseTypeDB(closed), 1);
    for (TypeTreeHandle handle : {TypeTreeHandle{0}, TypeTreeHandle{5}, TypeTreeHandle{598}, closed}) {
        EXPECT_EQ(GetTypeCount(handle), 0);
        EXPECT_EQ(AddType(handle, 1, "X", kClassItem), 0);
        EXPECT_EQ(CloseTypeDB(handle), 0);
    }
    // A closed handle is not known any more, yet it can still be asked for its error.
    EXPECT_EQ(TDBGetLastError(closed), kTreeErrorBadHandle);
    EXPECT_EQ(CreateTypeDB(""), 0u);
    // A tree that could not be created has no handle, so its error is asked for with 0.
    EXPECT_EQ(TDBGetLastError(0), kTreeErrorArgument);
    char text[100];
    TDBGetErrorMessage(kTreeErrorBadHandle, text, sizeof text);
    EXPECT_STREQ(text, "The type tree is not open.");
}

}  // namespace
}  // namespace weft
