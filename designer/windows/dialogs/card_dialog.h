// The settings of one card in a window that stays open while the person works elsewhere; one for each card. A new card
// has its own.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

/// Brings the dialog of the card forward, or opens it. Cards of a referenced map can only be looked at.
void ShowCard(MapFocus&, const MapPlace& card, QWidget* parent);
/// `card`: what is known of it already, for example the type that was dropped.
void AddNewCard(MapFocus&, const MapPlace& map, Side, const CCard& card, QWidget* parent);

}  // namespace weft::designer
