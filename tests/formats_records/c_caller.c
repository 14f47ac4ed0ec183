/* A caller in C sees the records as the system's own modules do. */
#include <stddef.h>

#include "engine/engine.h"
#include "formats/calls/service_table.h"
#include "textcodec/textcodec.h"

const size_t kSizesInC[] = {sizeof(EXITPARAM),      EXITPARAM_BASE_SIZE,     sizeof(CARDINFO),     sizeof(EXEOPTS),
                            sizeof(MapEnvironment), sizeof(MapLoadSettings), sizeof(ServiceTable), sizeof(DebugSession),
                            sizeof(MAPSTATUS),      sizeof(ProfileSettings)};
