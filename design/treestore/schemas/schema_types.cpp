/*
 * Builds the type tree of a schema in three steps. MakeSchemaTree makes a root that already names
 * its first subtype, AddSchemaType appends one record after another with links to records that may
 * not be there yet, and CompleteLinks goes over the filled tree to add what was not told, such as
 * the previous and last links, and to correct the counts. Links are record numbers, and 0 ends a
 * chain.
 */
#include "design/treestore/schemas/schema_types.h"

#include <algorithm>

#include "design/treestore/entries/new_types.h"
#include "design/treestore/tree/new_tree.h"
#include "design/treestore/tree/properties.h"

namespace weft::treestore {

namespace {

// The class is an index into the table; one past its end gives no bits instead of reading beyond
// the array.
uint8_t ClassBits(uint8_t typeClass) {
    constexpr uint8_t kBits[] = {kCategoryBits, static_cast<uint8_t>(Format::Item),
                                 static_cast<uint8_t>(Format::Group)};
    return typeClass < std::size(kBits) ? kBits[typeClass] : uint8_t{0};
}

/// The subtypes behind one another, each met once.
std::vector<uint16_t> LinkedSubtypes(const Tree& tree, uint16_t parent, std::vector<bool>& isMet) {
    std::vector<uint16_t> found;
    // The walk ends at 0, at a number without a type, at a type of another parent and at one
    // already met, so even a ring of links comes to an end.
    for (uint16_t type = tree.types[parent].firstChild;
         type != 0 && tree.Type(type) && tree.types[type].parent == parent && !isMet[type];
         type = tree.types[type].next) {
        isMet[type] = true;
        found.push_back(type);
    }
    return found;
}

}  // namespace

std::shared_ptr<Tree> MakeSchemaTree(SubtypeLinks subtypes) {
    std::shared_ptr<Tree> tree = MakeTree("XSD");
    TypeRecord& root = tree->types[0];
    root.format.Clear(Format::Item);
    root.order = kOrderAddLast;
    root.childCount = subtypes.count;
    root.firstChild = subtypes.first;
    return tree;
}

// The parent must already be a type of the tree, while next and the subtypes are taken unchecked.
// The answer is a handle, one above the record number.
uint16_t AddSchemaType(Tree& tree, const SchemaType& type) {
    tree.lastError = kTreeErrorArgument;
    if (!tree.Type(type.parent) || type.name.empty()) return 0;
    const uint16_t name = tree.AddText(Pool::TypeNames, type.name);
    const uint16_t index = tree.types.Take();
    TypeRecord& record = tree.types[index];
    record.marks.Set(TypeMark::InUse);
    record.parent = type.parent;
    record.next = type.next;
    record.childCount = type.subtypes.count;
    record.firstChild = type.subtypes.first;
    record.attributes = type.attribute;
    SetName(tree, index, name);
    TakeAfter(tree, index, {ClassBits(type.typeClass)}, tree, 0);
    TakeXml(tree, index);
    tree.MarkEdited();
    tree.lastError = kTreeErrorNone;
    return index + 1;
}

void CompleteLinks(Tree& tree) {
    std::vector<bool> isMet(tree.types.Size());
    for (size_t i = 0; i < tree.types.Size(); ++i) {
        if (!tree.Type(i)) continue;
        const auto parent = static_cast<uint16_t>(i);
        const std::vector<uint16_t> subtypes = LinkedSubtypes(tree, parent, isMet);
        // A chain 3, 5, 2 gives type 5 the neighbours 3 and 2, and the parent first 3, last 2 and
        // count 3.
        for (size_t place = 0; place < subtypes.size(); ++place) {
            TypeRecord& type = tree.types[subtypes[place]];
            type.previous = place == 0 ? uint16_t{0} : subtypes[place - 1];
            type.next = place + 1 == subtypes.size() ? uint16_t{0} : subtypes[place + 1];
        }
        TypeRecord& record = tree.types[parent];
        record.childCount = static_cast<uint16_t>(subtypes.size());
        record.firstChild = subtypes.empty() ? uint16_t{0} : subtypes.front();
        record.lastChild = subtypes.empty() ? uint16_t{0} : subtypes.back();
    }
}

bool HasComponentOf(const Tree& tree, uint16_t group, uint16_t type) {
    const std::vector<uint16_t> components = tree.ComponentsOf(group);
    return std::ranges::any_of(components, [&](uint16_t number) {
        const ComponentRecord& component = tree.components[number];
        return !component.IsText() && component.type == type;
    });
}

}  // namespace weft::treestore
