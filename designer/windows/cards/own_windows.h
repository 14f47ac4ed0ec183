// Cards in windows of their own: small ones beside the work, to look at and to take names from.
#pragma once

#include "designer/model/source/map_focus.h"

class QDrag;
class QMainWindow;

namespace weft::designer {

/// Brings the card's own window forward, or opens it; around this point of the screen, or where the last one was.
void OpenOwnWindow(MapFocus&, QMainWindow&, Side, const QString& card, const QPoint* at = nullptr);
/// Cards that are dragged by their titles or from the navigator onto the ground of the middle open there.
void TakeTornCards(MapFocus&, QMainWindow&);
/// Drags a card. True when it was let go outside the designer's windows, where it opens, too.
bool DragOutside(QDrag&);

}  // namespace weft::designer
