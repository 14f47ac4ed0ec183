// The types of a type tree to choose from, as a tree of their names.
#pragma once

#include <QString>
#include <optional>

class QWidget;

namespace weft::designer {

/// As cards write it: names from the type up to the root. Null: cancelled, or the tree cannot be read, which is told.
std::optional<QString> ChooseType(QWidget* parent, const QString& treeFile, const QString& present);

}  // namespace weft::designer
