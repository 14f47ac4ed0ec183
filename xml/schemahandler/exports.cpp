// What the run library calls for cards whose types a schema backs, and what designers need to describe such types.

#include <algorithm>

#include "host/export.h"
#include "host/texts.h"
#include "platform/xml_parser.h"
#include "xml/objects/exits.h"
#include "xml/schemahandler/schema_types.h"

using namespace weft;
using namespace weft::xml;

namespace {

Exits& TheExits() {
    static Exits exits({
        .factsOf = FactsOfSchema,
        .texts = {{
                      "XMLParser: Input XML data is invalid.",
                      "XMLParser: Error allocating memory.",
                      "XMLParser: Invalid input parameters.",
                      "XMLParser: Error initializing Vomrel library.",
                      "XMLParser: Error instantiating SAX2Parser.",
                      "XMLParser: Error instantiating MemBufInputSource.",
                      "XMLParser: DTD metadata location not in 'root_element DTD_URI' format.",
                      "XMLParser: Unexpected parser error.",
                      "XMLParser: Could not find type to assign XML data.",
                      "XMLParser: Could not find type to assign attribute XML data.",
                      "XMLParser: The URL of the DTD against which the input instance is validated is Malformed.",
                      "XMLParser: User aborted the execution.",
                      "XMLParser: Input type contains errors.",
                      "XMLParser: Schema has an unsupported encoding.",
                      "XMLParser: XML data is valid but warning(s) occurred.",
                  },
                  "XMLParser: XML data is valid but warning(s) occurred."},
        .reading = {.groupsBeginAtTag = true, .anyNameKeepsTag = true},
        .writing = {.declaresAlways = false, .namesTellForm = true, .inputGroupsHoldTag = true},
        .log = {.version = "1.1", .nameOf = NameOfKind, .sizeName = "size", .hasComments = false},
    });
    return exits;
}

}  // namespace

extern "C" {

WEFT_EXPORT void InitiateLibrary(void*) {
    StartXmlParser();
}
/// The parser stays: others may use it.
WEFT_EXPORT void TerminateLibrary(void*) {}

WEFT_EXPORT void ValidateXMLInput(EXITPARAM* parameters) {
    TheExits().Validate(parameters);
}
WEFT_EXPORT void VerifyXMLInput(EXITPARAM*) {}
/// Data that an adapter hands over as a document's parts: none can register for that yet, so there are no data.
WEFT_EXPORT void ValidateXDSInput(EXITPARAM* parameters) {
    TheExits().Answer(parameters, [&](ServiceTable&) {
        parameters->nReturn = kWrongParameters;
        CopyText(parameters->szErrMsg, sizeof parameters->szErrMsg, "No data handler is registered for the card.");
    });
}

WEFT_EXPORT void HandleXMLItemData(EXITPARAM* parameters) {
    TheExits().WriteItem(parameters);
}
WEFT_EXPORT void HandleXMLGroupStart(EXITPARAM* parameters) {
    TheExits().StartGroup(parameters);
}
WEFT_EXPORT void HandleXMLGroupEnd(EXITPARAM* parameters) {
    TheExits().EndGroup(parameters);
}
WEFT_EXPORT void GetXmlSyntax(EXITPARAM* parameters) {
    TheExits().GiveSyntax(parameters);
}
WEFT_EXPORT void GetXmlCardErrorMsg(EXITPARAM* parameters) {
    TheExits().GiveErrorText(parameters);
}
WEFT_EXPORT void HandleXMLFreeInstance(EXITPARAM* parameters) {
    TheExits().EndRun(parameters);
}
WEFT_EXPORT void TerminateMap(EXITPARAM* parameters) {
    TheExits().EndMap(parameters);
}

/// The bytes that a type tree keeps for a type, from its description; `buffer` has room for them. Their number.
WEFT_EXPORT uint16_t TypeToByteArray(const char16_t* description, uint8_t* buffer, int32_t, uint8_t isBigEndian) {
    if (!description || !buffer) return 0;
    const std::vector<uint8_t> bytes = ReadDescription(TextView(description)).Write(isBigEndian != 0);
    std::ranges::copy(bytes, buffer);
    return static_cast<uint16_t>(bytes.size());
}

}  // extern "C"
