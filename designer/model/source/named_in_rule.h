// What a rule refers to: objects with their types, maps, and functions of the rule language.
#pragma once

#include "designer/model/source/map_edit_doc.h"
#include "designer/model/types/type_trees.h"

namespace weft::designer {

struct NamedInRule {
    enum class Kind { Object, Map, Function } kind;
    QString name;
    QString tree;                ///< of an object: the file of its type tree
    TypeId type = TypeId::None;  ///< of an object; none: its card or type is missing
};

/// In the rule's order, each as often as it is named. `object` is what the rule builds. Refused with the reason when
/// the text is no rule.
Outcome ReadNamesIn(const CMapEditDoc&, MapNumber, const QString& object, const QString& rule,
                    QList<NamedInRule>* names);

}  // namespace weft::designer
