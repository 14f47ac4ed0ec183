/*
 * Rewrites the type numbers that records hold when types get new ones. MapTypeReferences goes
 * through the type table first, for syntax objects, group comments, release items and separators,
 * then through the component table, whose rules refer to types too. A separator keeps its type
 * inside a pool text, so two accessors read and write it there.
 */
#include "design/treestore/tree/references.h"

#include "design/treestore/tree/stored_rule.h"
#include "host/bytes.h"

namespace weft::treestore {

namespace {

void MapTypes(SyntaxObject& object, const TypeMap& map) {
    if (object.flags.IsType() && object.value != 0) object.value = map(object.value);
}

void MapTypes(Tree& tree, Separator& separator, const TypeMap& map) {
    if (const uint16_t type = SeparatorType(tree, separator)) SetSeparatorType(tree, separator, map(type));
}

}  // namespace

// The text begins with a 1-based little-endian handle: bytes 06 00 are handle 6, so type 5. A text
// too short for a handle and handle 1, the root's, both come out as 0.
uint16_t SeparatorType(const Tree& tree, const Separator& separator) {
    if (!separator.IsItem()) return 0;
    const std::string_view bytes = tree.Text(Pool::Syntax, separator.value);
    const uint16_t handle = bytes.size() < sizeof(uint16_t) ? 0 : LoadLe16(bytes.data());
    return handle == 0 ? 0 : handle - 1;
}

void SetSeparatorType(Tree& tree, Separator& separator, uint16_t type) {
    const uint16_t handle = type + 1;
    if (!separator.IsItem()) return;
    std::string bytes(tree.Text(Pool::Syntax, separator.value));
    if (bytes.size() < sizeof handle) return;
    // Only the two leading bytes change; what follows them in the text stays.
    StoreLe16(bytes.data(), handle);
    tree.SetText(Pool::Syntax, separator.value, bytes);
}

void MapTypeReferences(Tree& tree, const TypeMap& map) {
    for (size_t i = 0; i < tree.types.Size(); ++i) {
        const TypeRecord* type = tree.Type(i);
        if (!type) continue;
        const uint16_t index = static_cast<uint16_t>(i);
        if (SyntaxRecord* syntax = tree.SyntaxOf(index)) {
            for (SyntaxObject* object : {&syntax->release, &syntax->initiator, &syntax->terminator}) {
                MapTypes(*object, map);
            }
        }
        if (GroupRecord* group = tree.GroupOf(index)) {
            MapTypes(group->delimiter, map);
            // Not tested for 0, unlike syntax objects and release items, so the map must accept 0
            // too.
            if (type->marks.Has(TypeMark::CommentIsType)) group->comment = map(group->comment);
        }
        if (ItemRecord* item = tree.ItemOf(index); item && HasReleaseType(*type, *item)) {
            item->release = map(item->release);
        }
        if (NumberRecord* number = tree.NumberOf(index)) {
            MapTypes(tree, number->thousands, map);
            MapTypes(tree, number->decimal, map);
        }
    }
    for (ComponentRecord& component : tree.components.records) {
        if (!component.InUse()) continue;
        if (!component.IsText()) component.type = map(component.type);
        if (component.rule == 0) continue;
        StoredRule rule = StoredRule::Read(tree.Text(Pool::Rules, component.rule));
        rule.MapTypes(map);
        tree.SetText(Pool::Rules, component.rule, rule.Pack());
    }
}

}  // namespace weft::treestore
