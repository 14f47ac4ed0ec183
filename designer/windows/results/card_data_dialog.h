// Asks whose data are to be looked at, and shows those of each card in a window of its own.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

/// Of the maps that are selected. With Shift held, the cards of the last time come without a question.
void ShowCardData(MapFocus&, QWidget* parent);

}  // namespace weft::designer
