// Maps of other map sources, chosen to be called from this one. They stay where they live: this source refers to them.
#pragma once

#include "designer/model/source/map_edit_doc.h"

class QWidget;

namespace weft::designer {

void InsertMaps(CMapEditDoc&, QWidget* parent);

}  // namespace weft::designer
