#include "maprun/exit_hook.h"

#include <iterator>

#include "formats/run_codes.h"
#include "host/libraries.h"
#include "host/texts.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

void Tell(EXITPARAM& parameters, int32_t code, std::string_view text) {
    parameters.nReturn = code;
    CopyText(parameters.szErrMsg, sizeof parameters.szErrMsg, text);
}

// Cards of XML documents: two libraries, loaded when the first card or output needs one.
constexpr const char *kCards = "xmlcardlib", *kSchemas = "schemahandler";
struct XmlExit {
    const char *library, *entry;
};
/// By the exit's number. Nobody offers a parser of its own for the first one.
constexpr XmlExit kXmlExits[] = {
    {nullptr, ""},
    {kCards, "ValidateXMLInput"},
    {kCards, "HandleItemData"},
    {kCards, "HandleGroupStart"},
    {kCards, "HandleGroupEnd"},
    {kCards, "TerminateMap"},
    {kCards, "GetXmlSyntax"},
    {kCards, "InitiateLibrary"},
    {kCards, "TerminateLibrary"},
    {kSchemas, "ValidateXMLInput"},
    {kSchemas, "HandleXMLItemData"},
    {kSchemas, "HandleXMLGroupStart"},
    {kSchemas, "HandleXMLGroupEnd"},
    {kCards, "HandleXMLFreeInstance"},
    {kCards, "GetXMLCardErrorMsg"},
    {kSchemas, "ValidateXDSInput"},
    {kSchemas, "GetXmlSyntax"},
    {kSchemas, "TerminateMap"},
    {kSchemas, "HandleXMLFreeInstance"},
    {kSchemas, "GetXmlCardErrorMsg"},
};
int32_t CallXmlExit(EXITPARAM& parameters) {
    const uint16_t number = parameters.lpv ? *static_cast<const uint16_t*>(parameters.lpv) : uint16_t{0};
    if (number >= std::size(kXmlExits) || !kXmlExits[number].library) return 1;
    static Library cards(kCards), schemas(kSchemas);
    Library& library = kXmlExits[number].library == kCards ? cards : schemas;
    auto* entry = library.Find<void(EXITPARAM*)>(kXmlExits[number].entry);
    if (!entry) {
        Tell(parameters, -1, FormatTemplate("The library %s cannot be loaded.", kXmlExits[number].library));
        return 0;
    }
    entry(&parameters);
    return parameters.nReturn >= 0;
}

}  // namespace

/// Nothing but the XML libraries can be called yet: the adapters and the libraries of exits are missing.
int32_t CallExit(void*, uint16_t callType, const char* command, const char*, EXITPARAM* parameters) {
    constexpr size_t kLongestMapName = 260;
    if (callType == EXIT_CALL_XML || callType == EXIT_CALL_XML_SCHEMA || callType == EXIT_CALL_XML_SCHEMA_SECOND) {
        return CallXmlExit(*parameters);
    } else if (callType == EXIT_CALL_RUN && TextLength(command) > kLongestMapName) {
        Tell(*parameters, kMapOpenMapFailed, ReturnText(kMapOpenMapFailed));
    } else {
        Tell(*parameters, kAdapterNotFound, Text("AdptAdaptNotFound"));
    }
    return 0;
}

}  // namespace weft::maprun
