// What goes when a map goes.

#pragma once

#include "design/sourcestore/source.h"

namespace weft::sourcestore {

void FreeCard(MapSource& source, uint16_t card);
void RemoveAudit(MapSource& source, MapRecord& map, size_t position);
void FreeOptions(MapSource& source, MapRecord& map);

}  // namespace weft::sourcestore
