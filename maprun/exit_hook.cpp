#include "maprun/exit_hook.h"

#include "host/texts.h"
#include "maprun/outcome.h"

namespace weft::maprun {

int32_t ExitHook(void*, uint16_t, const char*, const char*, EXITPARAM* parameters) {
    parameters->nReturn = kAdapterNotFound;
    CopyText(parameters->szErrMsg, sizeof parameters->szErrMsg, Text("AdptAdaptNotFound"));
    return 0;
}

}  // namespace weft::maprun
