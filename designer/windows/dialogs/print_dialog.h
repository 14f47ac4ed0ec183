// Asks what of these maps is to be printed, and prints it.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

/// The chosen cards when there are any, without a question; else the chosen maps.
void PrintPlace(const MapPlace&, QWidget* parent);

}  // namespace weft::designer
