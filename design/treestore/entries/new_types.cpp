/*
 * Creates types in a tree and renames them. A new type takes its properties from a model: its own
 * parent in AddType, or a type that may belong to another tree in InsertType. Both work out the
 * format and leave CreateType to take a slot, link the name and copy the properties through
 * TakeAfter; they then copy the components of groups themselves. Type numbers at the exported
 * functions start at 1, with 0 for none or failure, while the functions on a Tree take indexes one
 * lower.
 */
#include "design/treestore/entries/new_types.h"

#include "design/treestore/tree/components.h"
#include "design/treestore/tree/names.h"
#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/stored_rule.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

// A type with either of these bits counts as an explicit group in CopyGroupProperties.
constexpr uint8_t kGroupFormatBits = static_cast<uint8_t>(Format::Fixed) | static_cast<uint8_t>(Format::Delimited);

Flags<Format> Bits(unsigned bits) {
    return {static_cast<uint8_t>(bits)};
}

// Needs the new type's format to be set already, as TakeAfter does. The marks are read by value
// first, because both trees may be the same one and CopyGroup may add a record to it; `from` is
// not used after that.
void CopyGroupProperties(Tree& tree, uint16_t type, const Tree& modelTree, uint16_t model) {
    const GroupRecord* from = modelTree.GroupOf(model);
    const Flags<GroupMark> marks = from ? from->marks : Flags<GroupMark>();
    CopyGroup(tree, type, modelTree, model);
    GroupRecord& group = TakeGroup(tree, type);
    for (GroupMark mark : {GroupMark::Choice, GroupMark::Unordered}) group.marks.Set(mark, marks.Has(mark));
    const bool isExplicit = (tree.types[type].format.bits & kGroupFormatBits) != 0;
    // Places are tracked only where the new type itself is Fixed or Delimited, so a model's mark
    // is dropped when the new format has neither bit.
    group.marks.Set(GroupMark::TrackPlaces, isExplicit && marks.Has(GroupMark::TrackPlaces));
}

}  // namespace

uint16_t CreateType(Tree& tree, std::string_view name, const Destination& place, Flags<Format> format,
                    const Tree& modelTree, uint16_t model) {
    const uint16_t type = tree.types.Take();
    tree.types[type].marks.Set(TypeMark::InUse);
    // The name is settled before any property is copied, so a refusal only has to put the slot
    // back.
    if (!LinkNewType(tree, type, name, place)) {
        tree.types.PutBack(type);
        tree.lastError = kTreeErrorDuplicate;
        return 0;
    }
    TakeAfter(tree, type, format, modelTree, model);
    tree.MarkEdited();
    tree.lastError = kTreeErrorNone;
    // The slot is an index from 0; callers get it one higher, so that 0 can mean failure. Index 4
    // is answered as 5.
    return type + 1;
}

void TakeAfter(Tree& tree, uint16_t type, Flags<Format> format, const Tree& modelTree, uint16_t model) {
    // A copy, as the model may be in the tree that is being written to.
    const TypeRecord from = modelTree.types[model];
    TypeRecord& record = tree.types[type];
    // Goes first, because CopyGroupProperties reads the format from the new record and not from
    // the model.
    record.format = format;
    record.item = from.item;
    record.restrictionMode = from.restrictionMode;
    record.order = from.order;
    record.documentType = from.documentType;
    record.metadata = from.metadata;
    record.xmlMarks = from.xmlMarks;
    // Text ids hold only within the pools of their own tree, so the text is looked up in the
    // model's tree and stored anew in this one.
    tree.SetText(Pool::Texts, record.description, modelTree.Text(Pool::Texts, from.description));
    tree.SetText(Pool::Texts, record.location, modelTree.Text(Pool::Texts, from.location));

    if (record.IsItem()) CopyItem(tree, type, modelTree, model);
    if (record.IsGroup()) CopyGroupProperties(tree, type, modelTree, model);
    CopySyntax(tree, type, modelTree, model);
    CopyXml(tree, type, modelTree, model);
}

// Partitioned, Open and ReadOnly carry over for each class. Beyond them, a category never keeps
// Binary and loses Fixed and Delimited too if it was binary, an item keeps Binary alone, and a
// group keeps Fixed and Delimited. A binary category that is Fixed and Open thus yields a category
// that is only Open.
Flags<Format> FormatOf(const TypeRecord& model) {
    constexpr uint8_t kMarks = static_cast<uint8_t>(Format::Partitioned) | static_cast<uint8_t>(Format::Open) |
                               static_cast<uint8_t>(Format::ReadOnly);
    const unsigned marks = model.format.bits & kMarks;
    const unsigned groupFormat = model.format.bits & kGroupFormatBits;
    const bool isBinary = model.format.Has(Format::Binary);
    if (model.IsCategory()) return Bits(marks | kCategoryBits | (isBinary ? 0 : groupFormat));
    if (model.IsItem())
        return Bits(marks | static_cast<uint8_t>(Format::Item) | (isBinary ? static_cast<uint8_t>(Format::Binary) : 0));
    return Bits(marks | static_cast<uint8_t>(Format::Group) | groupFormat);
}

}  // namespace weft::treestore

using namespace weft;
using namespace weft::treestore;

namespace {

// A category counts as both item and group here, so it can take Binary as well as Fixed or
// Delimited from the parent. Unlike FormatOf, this passes on Open but neither Partitioned nor
// ReadOnly. An item below a Delimited parent does not become Delimited.
Flags<Format> FormatBelow(const TypeRecord& parent, uint8_t typeClass) {
    const bool isItem = typeClass == kClassItem || typeClass == kClassCategory;
    const bool isGroup = typeClass == kClassGroup || typeClass == kClassCategory;
    Flags<Format> format;
    format.Set(Format::Item, isItem);
    format.Set(Format::Group, isGroup);
    format.Set(Format::Binary, isItem && parent.format.Has(Format::Binary));
    format.Set(Format::Fixed, isGroup && parent.format.Has(Format::Fixed));
    format.Set(Format::Delimited, isGroup && parent.format.Has(Format::Delimited));
    format.Set(Format::Open, parent.format.Has(Format::Open));
    return format;
}

/// The name that a component shows right below the group.
std::string_view OutermostName(const Tree& tree, uint16_t parent, const ComponentRecord& component) {
    if (component.IsText()) {
        const std::string_view name = tree.Text(Pool::Texts, component.type);
        // Takes the last word: "Line Order" gives "Order". Without a space, rfind answers npos,
        // which wraps to 0 when 1 is added, so the whole text is the name.
        return name.substr(name.rfind(' ') + 1);
    }
    const std::vector<uint16_t> chain = tree.ChainOf(component.type);
    const size_t levels = RelativeLevels(tree, parent, component.type);
    // At two levels below the parent this names chain[1]. Zero levels give an empty name, which
    // cannot match in IsSubTypeLegal, as that refuses an empty wanted name.
    return levels == 0 ? std::string_view() : tree.Name(chain[levels - 1]);
}

}  // namespace

extern "C" {

// Only answers whether the name is free right below the parent; nothing is made. On 0, the last
// error tells a bad argument, a sibling of that name and a clash with a component apart.
uint16_t IsSubTypeLegal(TypeTreeHandle handle, uint16_t parent, const char* name) {
    return WithTree(handle, Access::Read, [&](Tree& tree) -> uint16_t {
        tree.lastError = kTreeErrorArgument;
        const std::string_view wanted = TextView(name);
        if (parent == 0 || !tree.Type(parent - 1u) || wanted.empty()) return 0;
        const uint16_t index = parent - 1;
        tree.lastError = kTreeErrorNone;
        const std::vector<uint16_t> named = tree.TypesNamed(tree.Texts(Pool::TypeNames).Find(wanted));
        // This also passes over the component check below, so a name that only the texts of
        // components use is legal.
        if (named.empty()) return 1;  // whoever writes a component first makes its type later
        for (uint16_t type : named) {
            // Only direct children of the parent clash; the same name deeper down or elsewhere in
            // the tree does not matter.
            if (type == 0 || tree.types[type].parent != index) continue;
            tree.lastError = kTreeErrorDuplicate;
            return 0;
        }
        for (uint16_t number : tree.ComponentsOf(index)) {
            if (OutermostName(tree, index, tree.components[number]) != wanted) continue;
            tree.lastError = kTreeErrorComponentName;
            return 0;
        }
        return 1;
    });
}

uint16_t IsSubTypeLegalEx(TypeTreeHandle handle, uint16_t parent, const char16_t* name) {
    // The converted string is a temporary that lives until the call has returned, so the pointer
    // stays valid throughout.
    return IsSubTypeLegal(handle, parent, ToUtf8(TextView(name)).c_str());
}

// The parent is both the place and the model, so the new type starts out with its properties and,
// for a group or category, its components.
uint16_t AddType(TypeTreeHandle handle, uint16_t parent, const char* name, uint8_t typeClass) {
    return WithTree(handle, Access::Write, [&](Tree& tree) -> uint16_t {
        tree.lastError = kTreeErrorArgument;
        if (parent == 0 || !tree.Type(parent - 1u) || TextView(name).empty()) return 0;
        const uint16_t index = parent - 1;
        // Refers into the table from which CreateType takes a slot, so all that is needed from it
        // is worked out before that call.
        const TypeRecord& around = tree.types[index];
        const Flags<Format> format = FormatBelow(around, typeClass);
        const uint8_t parentClass = around.format.bits & kCategoryBits;
        // A category takes any class below it, others only their own: a group below an item is
        // refused, with the argument error set above still standing.
        if (parentClass != kCategoryBits && parentClass != (format.bits & kCategoryBits)) return 0;
        const uint16_t type = CreateType(tree, TextView(name), {index}, format, tree, index);
        if (type != 0 && format.Has(Format::Group)) CopyComponents(tree, type - 1, tree, index);
        return type;
    });
}

uint16_t AddTypeEx(TypeTreeHandle handle, uint16_t parent, const char16_t* name, uint8_t typeClass) {
    return AddType(handle, parent, ToUtf8(TextView(name)).c_str(), typeClass);
}

uint16_t InsertType(TypeTreeHandle handle, uint16_t target, TypeTreeHandle modelHandle, uint16_t model,
                    const char* name, int byOrder, int before) {
    return WithTree(handle, Access::Write, [&](Tree& tree) -> uint16_t {
        tree.lastError = kTreeErrorArgument;
        // May be the same tree as the target's. The model's handle is looked up for writing too,
        // although the model is only read.
        const Tree* modelTree = FindTypeDBState(modelHandle, Access::Write);
        if (!modelTree || model == 0 || !modelTree->Type(model - 1u) || TextView(name).empty()) return 0;
        if (target == 0 || !tree.Type(target - 1u)) return 0;
        const Destination place{static_cast<uint16_t>(target - 1), byOrder != 0, before != 0};
        const Flags<Format> format = FormatOf(modelTree->types[model - 1]);
        const uint16_t type = CreateType(tree, TextView(name), place, format, *modelTree, model - 1);
        if (type != 0 && format.Has(Format::Group)) CopyComponents(tree, type - 1, *modelTree, model - 1);
        return type;
    });
}

uint16_t InsertTypeEx(TypeTreeHandle handle, uint16_t target, TypeTreeHandle modelHandle, uint16_t model,
                      const char16_t* name, int byOrder, int before) {
    return InsertType(handle, target, modelHandle, model, ToUtf8(TextView(name)).c_str(), byOrder, before);
}

uint16_t RenameType(TypeTreeHandle handle, uint16_t type, const char* name) {
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) -> uint16_t {
        // The qualified name picks the function that works on a Tree, not this exported one. If it
        // refuses, neither the name check nor the edit is marked.
        if (!treestore::RenameType(tree, index, TextView(name))) return 0;
        tree.wantsNameCheck = true;
        tree.MarkEdited();
        return type;
    });
}

uint16_t RenameTypeEx(TypeTreeHandle handle, uint16_t type, const char16_t* name) {
    return RenameType(handle, type, ToUtf8(TextView(name)).c_str());
}

}  // extern "C"
