/*
 * Builds a tree whose only type is the root and fills the first entries of its group, syntax,
 * number and item tables.
 */
#include "design/treestore/tree/new_tree.h"

#include "design/treestore/tree/properties.h"

namespace weft::treestore {

std::shared_ptr<Tree> MakeTree(std::string_view rootName) {
    auto tree = std::make_shared<Tree>();
    tree->fileName = rootName;
    TypeRecord& root = tree->types[tree->types.Take()];
    root.marks.Set(TypeMark::InUse);
    root.format.bits = kCategoryBits;
    root.format.Set(Format::ReadOnly);
    root.restrictionMode.Set(RestrictionMode::Included);
    root.item.Set(ItemMark::Text);
    root.order = kOrderAscending;
    root.name = tree->AddText(Pool::TypeNames, rootName);
    tree->Texts(Pool::TypeNames).SetChain(root.name, 1);

    // The root is type 0, for which TakeGroup and TakeSyntax take an entry only while the table is
    // empty. On this new tree they do so; later calls find the same records again.
    TakeGroup(*tree, 0);
    SyntaxRecord& syntax = TakeSyntax(*tree, 0);
    for (SyntaxObject* object : {&syntax.release, &syntax.initiator, &syntax.terminator}) {
        object->flags.Set(ValueFlag::NotFind);
    }
    tree->numbers[tree->numbers.Take()].flags.Set(NumberFlag::InUse);
    ItemRecord& item = tree->items[tree->items.Take()];
    item.flags.Set(ItemFlag::InUse);
    item.flags.Set(ItemFlag::TextCharacter);
    tree->changed = true;
    return tree;
}

}  // namespace weft::treestore
