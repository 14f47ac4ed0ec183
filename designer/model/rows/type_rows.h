// What a type tree says about an object, as rows to look at: its type, its place as a component, and the values that it
// may have.
#pragma once

#include "designer/model/settings/setting_row.h"
#include "designer/model/text/object_name.h"
#include "designer/model/types/type_trees.h"

namespace weft::designer {

struct ObjectType {
    TypeId type = TypeId::None;   ///< none: the tree has no such object
    TypeId group = TypeId::None;  ///< of which it is a component; none for the card itself and for partitions
    bool operator==(const ObjectType&) const = default;
};
/// `card`: the type of the card whose object this is.
ObjectType TypeOf(const TypeTree&, TypeId card, const ObjectName&);

/// The names from the type up to the root, as cards have them.
QString PathOf(const TypeTree&, TypeId);
QList<SettingRow> TypeRows(const TypeTree&, TypeId);
/// Whether data of the type are texts in EBCDIC, as far as its first text tells.
bool IsInEbcdic(const TypeTree&, TypeId);
/// Without rows for what is no component.
QList<SettingRow> ComponentRows(const TypeTree&, const ObjectType&);
QString ComponentRule(const TypeTree&, const ObjectType&);
/// The rows below the heading have the bare value, of a range its lower end.
QList<SettingRow> RestrictionRows(const TypeTree&, TypeId);

}  // namespace weft::designer
