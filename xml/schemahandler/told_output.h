// Tells a built output card to the data handler that its adapter names (formats/calls/data_handler.h).
#pragma once

#include "formats/calls/service_table.h"

namespace weft::xml {

/// Native ones hear the namespaces of the card as further attributes of its first element, and texts in UTF-16 when the
/// card is set so. Those in Java know neither: they hear what the document has.
enum class HandlerKind : uint8_t { Native, Java };

/// 0, or a code of the platform.
int32_t TellOutput(EXITPARAM& parameters, const DataHandler& handler, HandlerKind kind);

}  // namespace weft::xml
