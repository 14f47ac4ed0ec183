// The cards of a map to choose one from, by name or by number: some maps have hundreds.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

/// Of the map where the person is, at first those of the side. The chosen one comes to the front.
void GoToCard(MapFocus&, QWidget* parent);

}  // namespace weft::designer
