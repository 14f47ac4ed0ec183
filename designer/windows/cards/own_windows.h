// Cards in windows of their own: small ones beside the work, to look at and to take names from.
#pragma once

#include "designer/kit/work_area.h"
#include "designer/model/source/map_focus.h"

namespace weft::designer {

/// Brings the card's own window forward, or opens it; around this point of the area, or where there is room.
void OpenOwnWindow(MapFocus&, WorkArea&, Side, const QString& card, const QPoint* at = nullptr);
/// Cards that are dragged by their titles or from the navigator onto the ground of the area open there.
void TakeTornCards(MapFocus&, WorkArea&);

}  // namespace weft::designer
