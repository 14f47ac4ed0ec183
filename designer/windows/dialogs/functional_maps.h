// Makes the maps that rules call and that are not there yet, with the cards that the calls imply.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

/// `objects`: whose rules call them, in the map of this place.
void MakeCalledMaps(const MapPlace& map, const QStringList& objects, QWidget* parent);

}  // namespace weft::designer
