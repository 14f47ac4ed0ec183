// Asks whose data are to be looked at, and shows those of each card in a window of its own.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

/// Of the maps that are selected. With Shift held, the cards of the last time come without a question.
void ShowCardData(MapFocus&, QWidget* parent);
/// Those windows of these maps; how many there were.
int CloseCardData(const QWidget& parent, const CMapEditDoc&, const QList<MapNumber>&);

}  // namespace weft::designer
