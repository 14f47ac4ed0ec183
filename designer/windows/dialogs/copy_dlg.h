// Copies a map, a card or the audit settings of a map, or merges a map into another map source. While the person types,
// the dialog says what the copy would do, and the button is named after it.
#pragma once

#include "designer/model/source/copy_to.h"

class QWidget;

namespace weft::designer {

/// A copied map becomes the current one where it went, if that source is open.
void CopyElsewhere(MapFocus&, const MapPlace& from, CopyWhat, QWidget* parent);

}  // namespace weft::designer
