// What the run library calls for cards whose types are XML constructs: each entry gets the parameters of the exit and
// answers in them.

#include "host/export.h"
#include "platform/xml_parser.h"
#include "xml/objects/exits.h"
#include "xml/objects/xml_classes.h"

using namespace weft;
using namespace weft::xml;

namespace {

// The one set of exits of the process, built by the first call; a thread that comes while it is
// being built waits. The states of maps and runs live in it, so the entries of one run have to go
// through the same object.
Exits& TheExits() {
    // The place of a text is its code: Exits takes byCode[-code - 1], so -1 finds the first and -3
    // the third. A text put in between shifts the messages of all codes behind it.
    static Exits exits({
        .factsOf = FactsOfClass,
        .texts = {{
                      "XMLParser: Input XML data is invalid.",
                      "XMLParser: Error allocating memory.",
                      "XMLParser: Invalid input parameters.",
                      "XMLParser: Error initializing ZEPHRA library.",
                      "XMLParser: Error instantiating SAX2Parser.",
                      "XMLParser: Error instantiating MemBufInputSource.",
                      "XMLParser: DTD metadata location not in 'root_element DTD_URI' format.",
                      "XMLParser: Unexpected parser error.",
                      "XMLParser: Could not find type to assign XML data.",
                      "XMLParser: Could not find type to assign attribute XML data.",
                      "XMLParser: Url of the DTD against which the input instance is validated, is Malformed",
                      "XMLParser: User Aborted the execution",
                      "XMLParser: Input type contains errors",
                      "XMLParser: Input card has a Invalid type as root",
                      "XMLParser: Required element missing, ",
                  },
                  "XMLParser: XML data is valid but warning(s) occurred."},
        .reading = kFormOfClasses,
        .log = {.version = "1.0", .nameOf = NameOfClass},
    });
    return exits;
}

}  // namespace

extern "C" {

WEFT_EXPORT void InitiateLibrary(EXITPARAM*) {
    StartXmlParser();
}
/// The parser stays: others may use it.
WEFT_EXPORT void TerminateLibrary(EXITPARAM*) {}

WEFT_EXPORT void ValidateXMLInput(EXITPARAM* parameters) {
    TheExits().Validate(parameters);
}
/// Whether the card is well-formed, whatever its types say.
WEFT_EXPORT void VerifyXMLInput(EXITPARAM* parameters) {
    // Answer has to go first, as VerifyCard follows lpInternal without testing it. No state of the
    // run is made and no reports are kept, so GetXMLCardErrorMsg tells nothing of this call.
    TheExits().Answer(parameters, [&](ServiceTable&) { VerifyCard(*parameters, TheExits().Texts()); });
}

WEFT_EXPORT void HandleItemData(EXITPARAM* parameters) {
    TheExits().WriteItem(parameters);
}
WEFT_EXPORT void HandleGroupStart(EXITPARAM* parameters) {
    TheExits().StartGroup(parameters);
}
// Has to close the group that was started last, or the answer is kUnexpected.
WEFT_EXPORT void HandleGroupEnd(EXITPARAM* parameters) {
    TheExits().EndGroup(parameters);
}
WEFT_EXPORT void GetXmlSyntax(EXITPARAM* parameters) {
    TheExits().GiveSyntax(parameters);
}
WEFT_EXPORT void GetXMLCardErrorMsg(EXITPARAM* parameters) {
    TheExits().GiveErrorText(parameters);
}
// Does not go through Answer, so nReturn stays as it is and null parameters are passed over.
WEFT_EXPORT void HandleXMLFreeInstance(EXITPARAM* parameters) {
    TheExits().EndRun(parameters);
}
WEFT_EXPORT void TerminateMap(EXITPARAM* parameters) {
    TheExits().EndMap(parameters);
}

}  // extern "C"
