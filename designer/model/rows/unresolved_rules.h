// What a person does to rules without a row.
#pragma once

#include "designer/model/rows/rule_table.h"

namespace weft::designer {

/// The unresolved rules of the map become these, as one edit: those that are missing go, others get their text or
/// object. An object must be one that may have a rule and has none. Of several new objects those that can are taken;
/// when none can, it is refused. `count`: how many rules have changed.
Outcome ChangeUnresolved(CMapEditDoc&, MapNumber, const QList<UnresolvedRule>& now, int* count);

}  // namespace weft::designer
