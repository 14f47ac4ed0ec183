// What the rule of an object refers to, with the properties of each type, the cards of each map, and what each function
// takes and gives.
#pragma once

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

/// `place` names an object of an output card.
void ShowRuleProperties(const MapPlace& place, const QString& rule, QWidget* parent);

}  // namespace weft::designer
