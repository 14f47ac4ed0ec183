// The order in which people look for names: "Map 2" before "Map 10", whatever the case.
#pragma once

#include <QStringList>

namespace weft::designer {

/// Places in the list, the first name's first; of equal names the earlier place.
QList<int> InNameOrder(const QStringList& names);

}  // namespace weft::designer
