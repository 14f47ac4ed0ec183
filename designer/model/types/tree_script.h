// The text that a type tree is made of, for an editor.
#pragma once

#include <QString>

#include "designer/model/base/outcome.h"

namespace weft::designer {

/// The script beside the tree, by its name. One that is missing is written from the tree; a schema is its own text.
Outcome ScriptOf(const QString& tree, QString* script);

}  // namespace weft::designer
