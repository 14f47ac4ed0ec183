// The class, format and order of a type, and what becomes of its properties when its class changes.

#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/type_links.h"

using namespace weft;
using namespace weft::treestore;

namespace {

// The position in this array is the byRestrictionType of the record, for reading and writing
// alike, so the order must not change: 0 values, 1 ranges, 2 characters.
constexpr ItemMark kRestrictionMarks[] = {ItemMark::Values, ItemMark::Ranges, ItemMark::Characters};

// ---- Reading

ItemKind ItemKindOf(const TypeRecord& type) {
    // The order decides when several marks are set: text comes before number, and number before
    // date. A syntax mark counts only without the binary format; a binary syntax item, like an
    // item with no mark at all, is reported as a number.
    if (type.item.Has(ItemMark::Text)) return kItemText;
    if (type.item.Has(ItemMark::Number)) return kItemNumber;
    if (type.item.Has(ItemMark::DateTime)) return kItemDateTime;
    return type.item.Has(ItemMark::Syntax) && !type.format.Has(Format::Binary) ? kItemSyntax : kItemNumber;
}

void ReadItem(const TypeRecord& type, StructTypeInfo& info) {
    info.wItemFormat = type.format.Has(Format::Binary);
    info.byItemType = ItemKindOf(type);
    info.bIgnoreCase = type.item.Has(ItemMark::IgnoreCase);
    info.bRuleExclude = !type.restrictionMode.Has(RestrictionMode::Included);
    // The first mark found wins. With none set, byRestrictionType keeps what the caller had in it.
    for (uint8_t kind = 0; kind < std::size(kRestrictionMarks); ++kind) {
        if (!type.item.Has(kRestrictionMarks[kind])) continue;
        info.byRestrictionType = kind;
        break;
    }
}

void ReadGroup(const TypeRecord& type, const GroupRecord* group, StructTypeInfo& info) {
    // Fixed is tested first and so wins over delimited. Implicit has no bit of its own; it is the
    // lack of both.
    info.wGroupFormat = type.format.Has(Format::Fixed)       ? kFormatFixed
                        : type.format.Has(Format::Delimited) ? kFormatDelimited
                                                             : kFormatImplicit;
    // A group may have no record yet. Empty marks then make it a sequence that does not track
    // places.
    const Flags<GroupMark> marks = group ? group->marks : Flags<GroupMark>();
    // The mark can outlive a change to the implicit format, so it is reported only for the
    // explicit ones.
    info.bAddTrack = info.wGroupFormat != kFormatImplicit && marks.Has(GroupMark::TrackPlaces);
    info.byGroupSubClass = marks.Has(GroupMark::Choice)      ? kChoice
                           : marks.Has(GroupMark::Unordered) ? kUnordered
                                                             : kSequence;
}

// ---- Writing

class TypeChange {
  public:
    // record_ is bound to one element of tree.types for the whole change. Nothing that Run calls
    // may move those elements.
    TypeChange(Tree& tree, uint16_t type, const StructTypeInfo& info)
        : tree_(tree), type_(type), record_(tree.types[type]), info_(info) {}

    // A category is item and group at once, so it loses nothing. The other classes first shed the
    // side they no longer have, then take on or update their own. A class that is neither category
    // nor group is treated as an item. The bits at the end belong to all classes and are therefore
    // set after the switch.
    void Run() {
        switch (info_.byClass & kCategoryBits) {
            case kClassCategory:
                BecomeItem();
                BecomeGroup();
                break;
            case kClassGroup:
                LoseItem();
                BecomeGroup();
                break;
            default:
                LoseGroup();
                BecomeItem();
        }
        record_.format.Set(Format::Open, info_.bOpen);
        record_.format.Set(Format::ReadOnly, info_.bReadOnly);
        record_.format.Set(Format::Partitioned, info_.bPartitioned);
        record_.xmlMarks.Set(XmlMark::FromSchema, info_.bXmlType);
    }

  private:
    // Does nothing for a type that is no group, so Run can call it without asking. The components
    // go while the group record still exists.
    void LoseGroup() {
        if (!record_.IsGroup()) return;
        ClearComponents(tree_, type_);
        FreeGroupRecord(tree_, type_);
        for (Format bit : {Format::Group, Format::Fixed, Format::Delimited}) record_.format.Clear(bit);
    }

    // The item is emptied before its record is freed, as EmptyItem is given only the type and has
    // to find the contents from there. All marks go at once, restrictions and case included.
    void LoseItem() {
        if (!record_.IsItem()) return;
        EmptyItem(tree_, type_);
        FreeItemRecord(tree_, type_);
        record_.item = {};
        record_.format.Clear(Format::Item);
        record_.format.Clear(Format::Binary);
    }

    void BecomeItem() {
        if (!record_.IsItem()) {
            record_.format.Set(Format::Item);
            // A new item starts with its parent's properties and returns here. The item format,
            // case and restriction fields of info_ are not applied in this call; they take effect
            // on a type that already is an item.
            CopyItem(tree_, type_, tree_, tree_.ParentOf(type_));
            return;
        }
        if ((info_.byClass & kCategoryBits) == kClassCategory) ClearRestrictions(tree_, type_);
        record_.format.Set(Format::Binary, info_.wItemFormat == 1);
        record_.item.Set(ItemMark::IgnoreCase, info_.bIgnoreCase);
        for (uint8_t kind = 0; kind < std::size(kRestrictionMarks); ++kind) {
            // Exactly one mark is left on, or none when byRestrictionType is 3 or more: a 1 sets
            // the ranges and clears values and characters.
            record_.item.Set(kRestrictionMarks[kind], info_.byRestrictionType == kind);
        }
        record_.restrictionMode.Set(RestrictionMode::Included, !info_.bRuleExclude);
    }

    void BecomeGroup() {
        if (!record_.IsGroup()) {
            const uint16_t parent = tree_.ParentOf(type_);
            // A new group takes its format from its parent, not from info_.wGroupFormat. Fixed
            // again goes before delimited, so the two bits are not both set.
            const Flags<Format> around = tree_.types[parent].format;
            record_.format.Set(Format::Group);
            record_.format.Set(Format::Fixed, around.Has(Format::Fixed));
            record_.format.Set(Format::Delimited, !around.Has(Format::Fixed) && around.Has(Format::Delimited));
            CopyGroup(tree_, type_, tree_, parent);
            const bool isExplicit = record_.format.Has(Format::Fixed) || record_.format.Has(Format::Delimited);
            // Set after CopyGroup, so that the caller's choice replaces a mark copied from the
            // parent. An implicit group never gets it here.
            TakeGroup(tree_, type_).marks.Set(GroupMark::TrackPlaces, isExplicit && info_.bAddTrack);
        } else {
            record_.format.Set(Format::Fixed, info_.wGroupFormat == kFormatFixed);
            record_.format.Set(Format::Delimited, info_.wGroupFormat == kFormatDelimited);
            // For the implicit format the mark is left as stored; ReadGroup hides it until the
            // group is explicit again.
            if (info_.wGroupFormat != kFormatImplicit) {
                TakeGroup(tree_, type_).marks.Set(GroupMark::TrackPlaces, info_.bAddTrack);
            }
        }
        // The order of components is applied to new and existing groups alike. A sequence has
        // neither mark.
        GroupRecord& group = TakeGroup(tree_, type_);
        group.marks.Set(GroupMark::Choice, info_.byGroupSubClass == kChoice);
        group.marks.Set(GroupMark::Unordered, info_.byGroupSubClass == kUnordered);
    }

    Tree& tree_;
    uint16_t type_;
    TypeRecord& record_;
    const StructTypeInfo& info_;
};

}  // namespace

extern "C" {

int GetTypeInfo(TypeTreeHandle handle, uint16_t type, StructTypeInfo* info) {
    if (IsXmlTypeTree(handle)) return __GetTypeInfo(handle, type, info);
    if (!info) return 0;
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) {
        const TypeRecord& record = tree.types[index];
        // The category test has to come first, because a category is also an item and would
        // otherwise be reported as one.
        info->byClass = record.IsCategory() ? kClassCategory : record.IsItem() ? kClassItem : kClassGroup;
        info->bOpen = record.format.Has(Format::Open);
        info->bReadOnly = record.format.Has(Format::ReadOnly);
        info->bPartitioned = record.IsPartitioned();
        info->bXmlType = record.xmlMarks.Has(XmlMark::FromSchema);
        info->byTypeOrder = record.order;
        info->wDocumentType = record.documentType;
        info->wMetadata = record.metadata;
        // Cleared because ReadItem and ReadGroup each fill only their own side; a plain item would
        // otherwise show old group values.
        info->wItemFormat = 0;
        info->byItemType = 0;
        info->bIgnoreCase = 0;
        info->wGroupFormat = 0;
        info->byGroupSubClass = 0;
        if (record.IsItem()) ReadItem(record, *info);
        if (record.IsGroup()) ReadGroup(record, tree.GroupOf(index), *info);
        return 1;
    });
}

int SetTypeInfo(TypeTreeHandle handle, uint16_t type, const StructTypeInfo* info) {
    // An XML type tree reports success and is not changed, even when `info` is null.
    if (IsXmlTypeTree(handle)) return 1;
    if (!info) return 0;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        TypeChange(tree, index, *info).Run();
        TypeRecord& record = tree.types[index];
        // Compared before the new order is stored below; afterwards the two would be equal and the
        // children would never be sorted again. An unchanged order leaves them where they are.
        if (record.order != info->byTypeOrder) ReorderChildren(tree, index, info->byTypeOrder);
        record.order = info->byTypeOrder;
        record.documentType = info->wDocumentType;
        record.metadata = info->wMetadata;
        tree.MarkEdited();
        return 1;
    });
}

}  // extern "C"
