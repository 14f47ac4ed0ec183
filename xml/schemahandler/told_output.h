// Tells a built output card to the data handler that its adapter names (formats/calls/data_handler.h).
#pragma once

#include "formats/calls/service_table.h"

namespace weft::xml {

/// 0, or a code of the platform.
int32_t TellOutput(EXITPARAM& parameters, const DataHandler& handler);

}  // namespace weft::xml
