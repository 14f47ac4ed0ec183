/*
 * Gives types their property records, empties and frees them, and copies them between types and
 * trees. The ids in a record are uses of pool texts, so VisitTexts releases them before a record
 * is reset or put back. Items and numbers share one link in the type, itemRecord, and the item
 * marks tell which table it leads into; an old record therefore has to go while the old marks
 * still stand. References to types are copied by name and looked up again through SetVariable and
 * SetComment.
 */
#include "design/treestore/tree/properties.h"

#include "design/treestore/tree/references.h"
#include "design/treestore/tree/separators.h"

namespace weft::treestore {

namespace {

void MarkUsed(GroupRecord& record) {
    record.use.Set(RecordMark::InUse);
}
void MarkUsed(SyntaxRecord& record) {
    record.use.Set(RecordMark::InUse);
}
void MarkUsed(ItemRecord& record) {
    record.flags.Set(ItemFlag::InUse);
}
void MarkUsed(NumberRecord& record) {
    record.flags.Set(NumberFlag::InUse);
}

/// `record` is the type's link to the table.
template <class Record>
Record& TakeRecord(Table<Record>& table, uint16_t type, uint16_t& record) {
    // The root keeps the entry that it took from the empty table; another call for it resets that
    // entry instead of taking a second. For other types the new index goes through `record`
    // straight into the type.
    if (type != 0 || table.Size() == 0) record = table.Take();
    Record& taken = table[record];
    taken = {};
    taken.owner = type;
    MarkUsed(taken);
    return taken;
}

/// Gives copied ids a use of their own, or a text of their own in another tree.
auto Copier(Tree& tree, const Tree& source) {
    return [&](Pool pool, uint16_t& id) { id = tree.AddText(pool, source.Text(pool, id)); };
}

/// Leaves the type with the item byte of a new item of this kind.
void BecomeItem(Tree& tree, uint16_t type, ItemMark kind) {
    TypeRecord& record = tree.types[type];
    if (!record.item.Has(kind)) {
        // Items and numbers lie in different tables, so turning a text into a number frees the old
        // record, while turning it into a date only empties it. FreeItemRecord empties too, but
        // returns early for the root, whose link is 0, so the root is emptied here first.
        const bool changesTable = record.IsNumber() != (kind == ItemMark::Number);
        if (!changesTable || type == 0) EmptyItem(tree, type);
        if (changesTable) FreeItemRecord(tree, type);
    }
    // The kind of restriction survives only when the type already was of this kind; otherwise it
    // becomes that of single values. The whole byte is rewritten, so whatever has to outlast the
    // change is read before.
    const uint8_t restrictions = record.item.Has(kind) ? record.item.bits & kRestrictionKindBits : 0;
    const bool ignoresCase = record.item.Has(ItemMark::IgnoreCase);
    record.item.bits = restrictions != 0 ? restrictions : static_cast<uint8_t>(ItemMark::Values);
    record.item.Set(kind);
    record.item.Set(ItemMark::IgnoreCase, ignoresCase);
}

void CopyObject(Tree& tree, uint16_t type, SyntaxObject& object, const Tree& sourceTree, uint16_t source,
                const SyntaxObject& from, Use use) {
    // ClearValue goes by the old flags to decide whether the value is a text to release, so it has
    // to run before they are overwritten.
    ClearValue(tree, object);
    object.flags = from.flags;
    // A type number means nothing in another tree, and here the reference should follow the new
    // place. So it travels as a name: a subtype C of the source A goes over as "C A" and is looked
    // up from `type`. If it denotes nothing there, SetVariable keeps the name.
    if (from.flags.IsType() && from.value != 0) {
        SetVariable(tree, type, object, RelativeName(sourceTree, source, from.value), use);
    } else if (from.flags.IsName()) {
        SetVariable(tree, type, object, sourceTree.Text(Pool::Syntax, from.value), use);
    } else if (from.flags.IsText()) {
        object.value = tree.AddText(Pool::Syntax, sourceTree.Text(Pool::Syntax, from.value));
    }
    tree.SetText(Pool::Syntax, object.output, sourceTree.Text(Pool::Syntax, from.output));
}

// For a comment that is a type this gives the relative name, which SetComment can look up again
// from the type that gets the copy.
std::string CommentOf(const Tree& tree, uint16_t type, const GroupRecord& group) {
    if (!tree.types[type].marks.Has(TypeMark::CommentIsType)) return std::string(tree.Text(Pool::Texts, group.comment));
    return RelativeName(tree, type, group.comment);
}

/// Of a separator that an item gives: in another tree that is the item of the same name.
void CopySeparator(Tree& tree, uint16_t type, Separator& separator, const Tree& sourceTree, const NumberRecord& source,
                   const Separator& from, Use use) {
    if (!from.IsItem()) return;
    SeparatorValue value = ReadSeparator(sourceTree, source, from);
    value.flags.Set(SeparatorFlag::Text);  // its item is told by its name
    // If MakeSeparator throws, the guard releases the texts added so far; after Keep they belong
    // to the separator.
    NewTexts texts(tree);
    separator = MakeSeparator(texts, tree, type, source, value, use);
    texts.Keep();
}

}  // namespace

// ---- Taking

ItemRecord& TakeItem(Tree& tree, uint16_t type, ItemMark kind) {
    // This has to come before the lookup: it sets the marks by which the record is found, and it
    // drops a link into the other table, so that a new record is taken below.
    BecomeItem(tree, type, kind);
    ItemRecord* item = tree.ItemOf(type);
    return item ? *item : TakeRecord(tree.items, type, tree.types[type].itemRecord);
}

NumberRecord& TakeNumber(Tree& tree, uint16_t type) {
    BecomeItem(tree, type, ItemMark::Number);
    NumberRecord* number = tree.NumberOf(type);
    return number ? *number : TakeRecord(tree.numbers, type, tree.types[type].itemRecord);
}

void SetFormatFlags(const TypeRecord& type, ItemRecord& item) {
    const bool isBinary = type.format.Has(Format::Binary);
    // Both flags of a pair are written, so that none is left over from an earlier format. Kinds
    // other than text and date keep their flags as they are.
    if (type.item.Has(ItemMark::Text)) {
        item.flags.Set(ItemFlag::TextCharacter, !isBinary);
        item.flags.Set(ItemFlag::TextBinary, isBinary);
    } else if (type.item.Has(ItemMark::DateTime)) {
        item.flags.Set(ItemFlag::DateCharacter, !isBinary);
        item.flags.Set(ItemFlag::DateBinary, isBinary);
    }
}

void SetFormatFlags(const TypeRecord& type, NumberRecord& number) {
    number.flags.Set(NumberFlag::Character, !type.format.Has(Format::Binary));
    number.flags.Set(NumberFlag::Binary, type.format.Has(Format::Binary));
}

GroupRecord& TakeGroup(Tree& tree, uint16_t type) {
    GroupRecord* group = tree.GroupOf(type);
    return group ? *group : TakeRecord(tree.groups, type, tree.types[type].groupRecord);
}

SyntaxRecord& TakeSyntax(Tree& tree, uint16_t type) {
    SyntaxRecord* syntax = tree.SyntaxOf(type);
    return syntax ? *syntax : TakeRecord(tree.syntaxes, type, tree.types[type].syntaxRecord);
}

XmlRecord& TakeXml(Tree& tree, uint16_t type) {
    if (XmlRecord* xml = tree.XmlOf(type)) return *xml;
    const uint16_t record = tree.xml.Take();
    tree.types[type].xmlRecord = record;
    tree.xml.records[record].owner = type;
    return tree.xml.records[record];
}

// ---- Giving back

/// The marks of the type tell how to read the record, so they must still be those of the old kind.
void EmptyItem(Tree& tree, uint16_t type) {
    TypeRecord& record = tree.types[type];
    if (ItemRecord* item = tree.ItemOf(type)) {
        // The ids are lost once the record is reset, so their texts are released first. The reset
        // also wipes the owner and the mark of use, which a record that stays linked needs back.
        VisitTexts(record, *item, Releaser(tree));
        *item = {};
        item->owner = type;
        MarkUsed(*item);
    }
    if (NumberRecord* number = tree.NumberOf(type)) {
        VisitTexts(*number, Releaser(tree));
        *number = {};
        number->owner = type;
        MarkUsed(*number);
    }
    record.marks.Clear(TypeMark::RestrictionList);
}

bool FreeItemRecord(Tree& tree, uint16_t type) {
    TypeRecord& record = tree.types[type];
    // A link of 0 means no record of its own. It also keeps the root's entry from being chained as
    // free.
    if (record.itemRecord == 0) return false;
    const bool hasItem = tree.ItemOf(type), hasNumber = tree.NumberOf(type);
    EmptyItem(tree, type);
    if (hasItem) tree.items.PutBack(record.itemRecord);
    if (hasNumber) tree.numbers.PutBack(record.itemRecord);
    record.itemRecord = 0;
    tree.MarkEdited();
    return hasItem || hasNumber;
}

bool FreeGroupRecord(Tree& tree, uint16_t type) {
    TypeRecord& record = tree.types[type];
    if (record.groupRecord == 0) return false;
    GroupRecord* group = tree.GroupOf(type);
    // The components are found through the type's link, and the comment is a type number rather
    // than a text while CommentIsType is set. So both steps come before the mark and the link are
    // cleared.
    if (group) {
        ClearComponents(tree, type);
        VisitTexts(record, *group, Releaser(tree));
        tree.groups.PutBack(record.groupRecord);
    }
    record.marks.Clear(TypeMark::CommentIsType);
    record.groupRecord = 0;
    tree.MarkEdited();
    return group != nullptr;
}

bool FreeSyntaxRecord(Tree& tree, uint16_t type) {
    TypeRecord& record = tree.types[type];
    if (record.syntaxRecord == 0) return false;
    SyntaxRecord* syntax = tree.SyntaxOf(type);
    if (syntax) {
        VisitTexts(*syntax, Releaser(tree));
        tree.syntaxes.PutBack(record.syntaxRecord);
    }
    // A link that leads to no record is cleared as well, but the answer is then false.
    record.syntaxRecord = 0;
    return syntax != nullptr;
}

bool FreeXmlRecord(Tree& tree, uint16_t type) {
    TypeRecord& record = tree.types[type];
    XmlRecord* xml = tree.XmlOf(type);
    if (xml) {
        VisitTexts(*xml, Releaser(tree));
        tree.xml.PutBack(record.xmlRecord);
    }
    record.xmlRecord = 0;
    return xml != nullptr;
}

void ClearRestrictions(Tree& tree, uint16_t type) {
    if (std::vector<Restriction>* restrictions = tree.RestrictionsOf(type)) {
        VisitTexts(*restrictions, Releaser(tree));
        restrictions->clear();
    }
    tree.types[type].marks.Clear(TypeMark::RestrictionList);
}

void FreeComponentRecord(Tree& tree, uint16_t component) {
    if (!tree.components.At(component)) return;
    VisitTexts(tree.components[component], Releaser(tree));
    tree.components.PutBack(component);
}

void ClearComponents(Tree& tree, uint16_t type) {
    // The ids are read from the group's list, so the records go first and the list after them. The
    // marks are cleared even when the type has no group record.
    for (uint16_t component : tree.ComponentsOf(type)) FreeComponentRecord(tree, component);
    if (GroupRecord* group = tree.GroupOf(type)) group->components.clear();
    for (TypeMark mark : {TypeMark::HasComponents, TypeMark::ComponentList, TypeMark::HasIdentifier}) {
        tree.types[type].marks.Clear(mark);
    }
}

// ---- Values

void ClearValue(Tree& tree, SyntaxObject& object) {
    // Only a text has a use to give back; the value of a type reference is a type number, and
    // releasing it would hit an unrelated text.
    if (object.flags.IsText()) tree.ClearText(Pool::Syntax, object.value);
    object.value = 0;
    object.flags.SetLiteral();
}

void SetLiteral(Tree& tree, SyntaxObject& object, std::string_view languageCharSetAndText) {
    // The new text is added before the old value goes, so a text that is refused leaves the object
    // unchanged.
    const uint16_t text = tree.AddText(Pool::Syntax, languageCharSetAndText);
    ClearValue(tree, object);
    object.value = text;
}

void SetVariable(Tree& tree, uint16_t type, SyntaxObject& object, std::string_view name, Use use) {
    // The lookup and the new text come before ClearValue, which resets both value and flags.
    // Afterwards the flag has to match what was stored: a type number when the name was found,
    // else the id of the name's text.
    const std::optional<uint16_t> found = FindByRelativeName(tree, type, name, use);
    const uint16_t value = found ? *found : tree.AddText(Pool::Syntax, name);
    ClearValue(tree, object);
    object.value = value;
    if (found) {
        object.flags.SetType();
    } else {
        object.flags.SetName();
    }
}

void SetComment(Tree& tree, uint16_t type, std::string_view text) {
    GroupRecord& group = TakeGroup(tree, type);
    Flags<TypeMark>& marks = tree.types[type].marks;
    const std::optional<uint16_t> found = FindByRelativeName(tree, type, text, Use::Comment);
    const uint16_t comment = found ? *found : tree.AddText(Pool::Texts, text);
    // The old mark still tells what the old comment is: a text gives back its use, a type number
    // has none. Only then are the comment and its mark replaced together.
    if (!marks.Has(TypeMark::CommentIsType)) tree.ClearText(Pool::Texts, group.comment);
    group.comment = comment;
    marks.Set(TypeMark::CommentIsType, found.has_value());
}

// ---- Copying

void CopyItem(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source) {
    // Taken by value, because `type` may lie in the same tree and even be the source, and its item
    // byte and marks change below.
    const TypeRecord from = sourceTree.types[source];
    const Flags<TypeMark> listMark{
        static_cast<uint8_t>(from.marks.bits & static_cast<uint8_t>(TypeMark::RestrictionList))};
    if (const ItemRecord* item = sourceTree.ItemOf(source); item && (from.item.bits & kItemKindBits) != 0) {
        ItemRecord copy = *item;
        // The copy gets its own text uses before the target's record is freed. Texts that both
        // share thus stay in use throughout, also when a type is copied onto itself.
        VisitTexts(from, copy, Copier(tree, sourceTree));
        // A release that is a type is a number of the source tree, so it is dropped in another
        // tree and kept within the same one.
        if (HasReleaseType(from, copy) && &tree != &sourceTree) copy.release = 0;
        FreeItemRecord(tree, type);
        // FreeItemRecord leaves the root's record in place, so this is what empties it.
        EmptyItem(tree, type);
        tree.types[type].item = from.item;
        ItemRecord* own = tree.ItemOf(type);
        ItemRecord& target = own ? *own : TakeRecord(tree.items, type, tree.types[type].itemRecord);
        copy.owner = type;
        target = std::move(copy);
        SetFormatFlags(tree.types[type], target);
    } else if (const NumberRecord* number = sourceTree.NumberOf(source)) {
        // The model keeps the source's separators for CopySeparator, while in the copy those that
        // are items are blanked for another tree, where their numbers would point at something
        // else. Within one tree they stay.
        const NumberRecord model = *number;
        NumberRecord copy = model;
        const bool isOtherTree = &tree != &sourceTree;
        if (isOtherTree && copy.thousands.IsItem()) copy.thousands = {};
        if (isOtherTree && copy.decimal.IsItem()) copy.decimal = {};
        VisitTexts(copy, Copier(tree, sourceTree));
        if (isOtherTree) {
            CopySeparator(tree, type, copy.thousands, sourceTree, model, model.thousands, Use::Thousands);
            CopySeparator(tree, type, copy.decimal, sourceTree, model, model.decimal, Use::Decimal);
        }
        FreeItemRecord(tree, type);
        EmptyItem(tree, type);
        // The marks come first, as NumberOf goes by them. The root then finds the record that it
        // kept, and a type whose record was freed takes a new one.
        tree.types[type].item = from.item;
        NumberRecord* own = tree.NumberOf(type);
        NumberRecord& target = own ? *own : TakeRecord(tree.numbers, type, tree.types[type].itemRecord);
        copy.owner = type;
        target = std::move(copy);
        // The copied flags describe the source's format, but the type keeps its own. A binary
        // number copied to a type that is not binary ends with Character set and Binary cleared.
        SetFormatFlags(tree.types[type], target);
    } else {
        return;
    }
    // EmptyItem has cleared this mark, but the restrictions now come from the source, so its mark
    // has to come along with them.
    tree.types[type].marks.bits |= listMark.bits;
}

void CopyGroup(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source) {
    const GroupRecord* found = sourceTree.GroupOf(source);
    // Record and comment are copied out before TakeGroup, which may take a new entry from the same
    // table and so move the records.
    const GroupRecord from = found ? *found : GroupRecord();
    const std::string comment = found ? CommentOf(sourceTree, source, from) : std::string();
    GroupRecord& group = TakeGroup(tree, type);
    const Flags<Format> format = tree.types[type].format;
    const bool isDelimited = format.Has(Format::Delimited);
    ClearValue(tree, group.delimiter);
    tree.ClearText(Pool::Syntax, group.delimiter.output);
    group.delimiter.flags = {};
    for (GroupMark mark : {GroupMark::Prefix, GroupMark::Infix, GroupMark::Postfix, GroupMark::WhiteSpace}) {
        group.marks.Clear(mark);
    }
    if (format.Has(Format::Fixed)) return;
    // A group that is not delimited keeps only its subclass here; the other marks go.
    if (!isDelimited) group.marks.bits &= kGroupSubClassBits;
    if (isDelimited && sourceTree.types[source].format.Has(Format::Delimited)) {
        CopyObject(tree, type, group.delimiter, sourceTree, source, from.delimiter, Use::Delimiter);
        for (GroupMark mark : {GroupMark::Prefix, GroupMark::Infix, GroupMark::Postfix, GroupMark::PlaceHolder}) {
            group.marks.Set(mark, from.marks.Has(mark));
        }
    } else if (!isDelimited && from.marks.Has(GroupMark::WhiteSpace)) {
        // From the source's delimiter an implicit group takes over only white space, as plain text
        // without any lookup of a type.
        group.delimiter.value = tree.AddText(Pool::Syntax, sourceTree.Text(Pool::Syntax, from.delimiter.value));
        group.marks.Set(GroupMark::WhiteSpace);
    }
    SetComment(tree, type, comment);
}

void CopySyntax(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source) {
    const SyntaxRecord* found = sourceTree.SyntaxOf(source);
    if (!found) return;
    // TakeSyntax may take an entry from the table that the source lies in, after which `found`
    // could point to a moved record.
    const SyntaxRecord from = *found;
    SyntaxRecord& syntax = TakeSyntax(tree, type);
    CopyObject(tree, type, syntax.initiator, sourceTree, source, from.initiator, Use::Initiator);
    CopyObject(tree, type, syntax.terminator, sourceTree, source, from.terminator, Use::Terminator);
    CopyObject(tree, type, syntax.release, sourceTree, source, from.release, Use::Release);
    tree.SetText(Pool::Syntax, syntax.empty, sourceTree.Text(Pool::Syntax, from.empty));
    syntax.emptyFlags = from.emptyFlags;
}

void CopyXml(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source) {
    const XmlRecord* found = sourceTree.XmlOf(source);
    if (!found || type == 0) return;
    XmlRecord copy = *found;
    VisitTexts(copy, Copier(tree, sourceTree));
    // The assignment below overwrites the whole record that TakeXml hands out, its owner included,
    // so the copy has to carry the new owner.
    copy.owner = type;
    FreeXmlRecord(tree, type);
    TakeXml(tree, type) = copy;
}

}  // namespace weft::treestore
