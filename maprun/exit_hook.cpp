#include "maprun/exit_hook.h"

#include <algorithm>

#include "formats/run_codes.h"
#include "host/texts.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

void Tell(EXITPARAM& parameters, int32_t code, std::string_view text) {
    parameters.nReturn = code;
    CopyText(parameters.szErrMsg, sizeof parameters.szErrMsg, text);
}

std::string_view LibraryOfXmlExit(const EXITPARAM& parameters) {
    constexpr uint16_t kOfSchemas[] = {XML_EXIT_VALIDATE_SCHEMA,
                                       XML_EXIT_ITEM_DATA,
                                       XML_EXIT_GROUP_START,
                                       XML_EXIT_GROUP_END,
                                       XML_EXIT_SYNTAX,
                                       XML_EXIT_VALIDATE_SCHEMA_SECOND,
                                       XML_EXIT_SCHEMA_TERMINATE_MAP,
                                       XML_EXIT_SCHEMA_FREE_INSTANCE,
                                       XML_EXIT_SCHEMA_ERROR_TEXT};
    const uint16_t exit = parameters.lpv ? *static_cast<const uint16_t*>(parameters.lpv) : 0;
    return std::ranges::find(kOfSchemas, exit) == std::end(kOfSchemas) ? "xmlcardlib" : "schemahandler";
}

}  // namespace

/// Nothing can be called yet: the adapters and the libraries of exits are missing.
int32_t CallExit(void*, uint16_t callType, const char* command, const char*, EXITPARAM* parameters) {
    constexpr size_t kLongestMapName = 260;
    if (callType == EXIT_CALL_XML || callType == EXIT_CALL_XML_SCHEMA || callType == EXIT_CALL_XML_SCHEMA_SECOND) {
        Tell(*parameters, -1, FormatTemplate("The library %s cannot be loaded.", LibraryOfXmlExit(*parameters)));
    } else if (callType == EXIT_CALL_RUN && TextLength(command) > kLongestMapName) {
        Tell(*parameters, kMapOpenMapFailed, ReturnText(kMapOpenMapFailed));
    } else {
        Tell(*parameters, kAdapterNotFound, Text("AdptAdaptNotFound"));
    }
    return 0;
}

}  // namespace weft::maprun
