/*
 * Puts a newly filled record in place of the old one of an item or number, whose restrictions
 * carry over.
 */
#include "design/treestore/tree/item_properties.h"

#include "design/treestore/tree/references.h"

namespace weft::treestore {

void ReplaceItem(Tree& tree, uint16_t type, ItemMark kind, ItemRecord record) {
    ItemRecord& item = TakeItem(tree, type, kind);
    record.restrictions.swap(item.restrictions);
    // The old texts are released while the item still holds their ids; the move below overwrites
    // them.
    VisitTexts(tree.types[type], item, Releaser(tree));
    record.owner = type;
    record.flags.Set(ItemFlag::InUse);
    item = std::move(record);
    SetFormatFlags(tree.types[type], item);
    tree.MarkEdited();
}

void ReplaceNumber(Tree& tree, uint16_t type, NumberRecord record) {
    NumberRecord& number = TakeNumber(tree, type);
    record.restrictions.swap(number.restrictions);
    // Same order as in ReplaceItem.
    VisitTexts(number, Releaser(tree));
    record.owner = type;
    record.flags.Set(NumberFlag::InUse);
    number = std::move(record);
    SetFormatFlags(tree.types[type], number);
    tree.MarkEdited();
}

}  // namespace weft::treestore
