// The cards of a map to choose one from, by name or by number: some maps have hundreds.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

struct CardQuestion {
    QString title, doIt;  ///< doIt names the button
    bool inputsOnly = false;
};

/// `from`: a map; a card that it names is selected at first. Null: cancelled.
std::optional<MapPlace> ChooseCard(QWidget* parent, const MapPlace& from, const CardQuestion&);
/// The chosen card comes to the front.
void GoToCard(MapFocus&, QWidget* parent);

}  // namespace weft::designer
