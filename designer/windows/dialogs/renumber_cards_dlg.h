// The order of the input or output cards of a map, which is their numbering.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

/// `group` names one map and a side.
void RenumberCards(const MapPlace& group, QWidget* parent);

}  // namespace weft::designer
