// What the records of a tree refer to, told once for all who load, save, release, copy, count or renumber.

#pragma once

#include <functional>

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

// ---- Texts. `visit(pool, id)` is called for every id, also for 0, and may change it.

template <class Visit>
void VisitTexts(SyntaxObject& object, Visit&& visit) {
    if (object.flags.IsText()) visit(Pool::Syntax, object.value);
    visit(Pool::Syntax, object.output);
}

template <class Visit>
void VisitTexts(SyntaxRecord& syntax, Visit&& visit) {
    for (SyntaxObject* object : {&syntax.release, &syntax.initiator, &syntax.terminator}) VisitTexts(*object, visit);
    visit(Pool::Syntax, syntax.empty);
}

/// The components are records of their own.
template <class Visit>
void VisitTexts(const TypeRecord& type, GroupRecord& group, Visit&& visit) {
    VisitTexts(group.delimiter, visit);
    if (!type.marks.Has(TypeMark::CommentIsType)) visit(Pool::Texts, group.comment);
}

template <class Visit>
void VisitTexts(std::vector<Restriction>& restrictions, Visit&& visit) {
    for (Restriction& restriction : restrictions) {
        visit(Pool::Restrictions, restriction.value);
        visit(Pool::RestrictionDescriptions, restriction.description);
    }
}

inline bool HasReleaseText(const TypeRecord& type, const ItemRecord& item) {
    return type.item.Has(ItemMark::Text) && !item.flags.Has(ItemFlag::NoneRequired);
}
inline bool HasReleaseType(const TypeRecord& type, const ItemRecord& item) {
    return type.item.Has(ItemMark::Text) && item.flags.Has(ItemFlag::NoneRequired) && item.release != 0;
}

template <class Visit>
void VisitTexts(const TypeRecord& type, ItemRecord& item, Visit&& visit) {
    VisitTexts(item.restrictions, visit);
    if (type.item.Has(ItemMark::DateTime)) visit(Pool::Syntax, item.minimum);
    if (HasReleaseText(type, item)) visit(Pool::Texts, item.release);
    for (uint16_t* id : {&item.zero, &item.none, &item.defaultValue, &item.pad}) visit(Pool::Syntax, *id);
}

template <class Visit>
void VisitTexts(NumberRecord& number, Visit&& visit) {
    VisitTexts(number.restrictions, visit);
    for (Separator* separator : {&number.thousands, &number.decimal}) {
        if (separator->IsText()) visit(Pool::Syntax, separator->value);
    }
    for (uint16_t* id : {&number.pad, &number.signTexts, &number.zero, &number.none, &number.defaultValue}) {
        visit(Pool::Syntax, *id);
    }
}

template <class Visit>
void VisitTexts(ComponentRecord& component, Visit&& visit) {
    if (component.IsText()) visit(Pool::Texts, component.type);
    visit(Pool::Rules, component.rule);
}

template <class Visit>
void VisitTexts(XmlRecord& xml, Visit&& visit) {
    constexpr Pool kXmlPools[] = {Pool::Xml1, Pool::Xml2, Pool::Xml3, Pool::Xml4};
    for (size_t i = 0; i < xml.texts.size(); ++i) visit(kXmlPools[i], xml.texts[i]);
}

/// Those of the type and of its property records.
template <class Visit>
void VisitTexts(Tables& tables, uint16_t index, Visit&& visit) {
    TypeRecord& type = tables.types[index];
    visit(Pool::TypeNames, type.name);
    visit(Pool::Texts, type.description);
    visit(Pool::Texts, type.location);
    if (SyntaxRecord* syntax = tables.SyntaxOf(index)) VisitTexts(*syntax, visit);
    if (GroupRecord* group = tables.GroupOf(index)) VisitTexts(type, *group, visit);
    if (ItemRecord* item = tables.ItemOf(index)) VisitTexts(type, *item, visit);
    if (NumberRecord* number = tables.NumberOf(index)) VisitTexts(*number, visit);
    if (XmlRecord* xml = tables.XmlOf(index)) VisitTexts(*xml, visit);
}

/// Every reference to a text that the tree has.
template <class Visit>
void VisitTexts(Tables& tables, Visit&& visit) {
    for (size_t i = 0; i < tables.types.Size(); ++i) {
        if (tables.Type(i)) VisitTexts(tables, static_cast<uint16_t>(i), visit);
    }
    for (ComponentRecord& component : tables.components.records) {
        if (component.InUse()) VisitTexts(component, visit);
    }
}

// ---- Types

/// For VisitTexts: gives up what the record uses of the pools.
inline auto Releaser(Tree& tree) {
    return [&tree](Pool pool, uint16_t& id) { tree.ClearText(pool, id); };
}

/// The new number of a type, given the old one; both from 0.
using TypeMap = std::function<uint16_t(uint16_t)>;

/// Passes every reference from one type to another through `map`: syntax objects, comments, release items, separators,
/// components and the types in component rules. The links of the hierarchy, names and owners are not among them.
void MapTypeReferences(Tree& tree, const TypeMap& map);

/// The type whose value a separator takes; 0 none.
uint16_t SeparatorType(const Tree& tree, const Separator& separator);
void SetSeparatorType(Tree& tree, Separator& separator, uint16_t type);

}  // namespace weft::treestore
