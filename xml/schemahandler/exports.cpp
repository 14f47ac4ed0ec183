// What the run library calls for cards whose types a schema backs, and what designers need to describe such types.

#include <algorithm>

#include "host/export.h"
#include "host/texts.h"
#include "platform/xml_parser.h"
#include "xml/objects/exits.h"
#include "xml/schemahandler/java_handler.h"
#include "xml/schemahandler/schema_types.h"
#include "xml/schemahandler/told_documents.h"
#include "xml/schemahandler/told_output.h"

using namespace weft;
using namespace weft::xml;

namespace {

// One Exits object serves the exported functions below that go through it. It is made at the first
// call, and C++ lets other threads wait until that is done.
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
                  "XML data is valid but warning(s) occurred.",
                  "XMLParser: Error(s) occurred."},
        .reading = {.groupsBeginAtTag = true, .keepsNotes = true},
        .writing = {.declaresAlways = false, .namesTellForm = true, .anyNameHasTag = true, .inputGroupsHoldTag = true},
        .log = {.version = "1.1", .nameOf = NameOfKind, .isOfSchemas = true},
    });
    return exits;
}

/// Nothing is thrown at those who call.
template <class Work>
int32_t Guarded(Work&& work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        // bad_alloc is itself a std::exception, so it has to be caught first; in the other order a
        // lack of memory would come out as QPI_EXCEPTION.
        return QPI_NO_MEMORY;
    } catch (const std::exception&) {
        return QPI_EXCEPTION;
    }
}

// Makes the JavaHandler and gives it to `work`. The inner try hands a JavaError's own code to the
// caller, and Guarded turns other standard exceptions into codes. The pointer is shared because an
// input handler must live on after this call, while for output the object goes when the call is
// over.
template <class Work>
int32_t WithJava(EXITPARAM* parameters, void* adapter, void* handler, Work&& work) {
    return Guarded([&]() -> int32_t {
        if (!parameters || !adapter || !handler) return QPI_NULL_ARGUMENT;
        try {
            return work(std::make_shared<JavaHandler>(static_cast<QPIOBJ*>(adapter), static_cast<jobject>(handler)));
        } catch (const JavaError& error) {
            return error.Code();
        }
    });
}

/// What does not fit the card's types ends its document, not the handler that tells it.
template <class Piece>
int32_t Tell(const EXITPARAM* parameters, Piece&& piece) {
    constexpr int32_t kTaken = 0, kRefused = -1;
    // A document is found only while ToldDocuments::Read runs the handler of these parameters.
    // Before and after that there is none, and a piece is refused with -1.
    ToldDocument* document = TheDocuments().Of(parameters);
    if (!document) return kRefused;
    try {
        return piece(*document) ? kTaken : kRefused;
    } catch (const ParseFailure& failure) {
        // Fail files the report and ends the document, so its state refuses the pieces that
        // follow. The handler sees no more than -1; the reason stands in the reports.
        document->Fail(failure);
    } catch (const std::exception&) {
        document->Fail({kUnexpected, {}});
    }
    return kRefused;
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
/// The card's data handler tells its document.
WEFT_EXPORT void ValidateXDSInput(EXITPARAM* parameters) {
    // Read answers false when no handler with a traverseInput waits for this card. Once one has
    // run the answer is true whatever it told, and its errors stand in `reports`.
    TheExits().Validate(parameters, [&](CardModels& models, const ObjectForm& form, Reports& reports) {
        return TheDocuments().Read(*parameters, models, form, reports);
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
    // Handlers that were set for this instance but never run are dropped here, for all its cards
    // at once. The instance is found through lpInternal, so without it there is nothing to look
    // for.
    if (parameters && parameters->lpInternal) TheDocuments().Forget(*parameters->lpInternal);
    TheExits().EndRun(parameters);
}
WEFT_EXPORT void TerminateMap(EXITPARAM* parameters) {
    TheExits().EndMap(parameters);
}

// Keeps the handler and no more: it runs later, when ValidateXDSInput reaches the card.
int32_t InitiateInputTraversal(EXITPARAM* parameters, const DataHandler* handler) {
    return Guarded([&] {
        return parameters && handler ? TheDocuments().SetHandler(*parameters, *handler)
                                     : static_cast<int32_t>(QPI_NULL_ARGUMENT);
    });
}
int32_t InitiateOutputTraversal(EXITPARAM* parameters, const DataHandler* handler) {
    return Guarded([&] {
        return parameters && handler ? TellOutput(*parameters, *handler, HandlerKind::Native)
                                     : static_cast<int32_t>(QPI_NULL_ARGUMENT);
    });
}

int32_t InitiateJavaInputTraversal(EXITPARAM* parameters, void* adapter, void* handler) {
    return WithJava(parameters, adapter, handler, [&](std::shared_ptr<JavaHandler> java) {
        // Taken before the move, because arguments are evaluated in no fixed order and `java`
        // could be empty by then. SetHandler copies the record, whose `handler` still points at
        // the JavaHandler, so the shared pointer goes along as its owner.
        const DataHandler& record = java->Record();
        return TheDocuments().SetHandler(*parameters, record, std::move(java));
    });
}
int32_t InitiateJavaOutputTraversal(EXITPARAM* parameters, void* adapter, void* handler) {
    return WithJava(parameters, adapter, handler, [&](const std::shared_ptr<JavaHandler>& java) {
        const int32_t result = TellOutput(*parameters, java->Record(), HandlerKind::Java);
        // Java's exceptions stay inside the JavaHandler, so its code is asked for as well. With
        // result 0 and a failure of -3 the caller gets -3; with result -2 it gets -2, whatever
        // Failure holds.
        return result < 0 ? result : java->Failure();
    });
}

int32_t StartDocument(EXITPARAM* parameters, const ItemInformationRecord*) {
    return Tell(parameters, [](ToldDocument& document) { return document.Start(); });
}
int32_t EndDocument(EXITPARAM* parameters, const ItemInformationRecord*) {
    return Tell(parameters, [](ToldDocument& document) { return document.End(); });
}
int32_t StartElement(EXITPARAM* parameters, const ItemInformationRecord* about) {
    return Tell(parameters, [&](ToldDocument& document) { return about && document.StartElement(*about); });
}
int32_t EndElement(EXITPARAM* parameters, const ItemInformationRecord* about) {
    // Closes whatever was opened last. The record must be there, but its name is not compared with
    // the open one.
    return Tell(parameters, [&](ToldDocument& document) { return about && document.EndElement(); });
}
int32_t DocCharacters(EXITPARAM* parameters, const ItemInformationRecord* about, const void* bytes, int32_t length) {
    return Tell(parameters, [&](ToldDocument& document) {
        // No bytes with length 0 is an empty text and may pass. A length below zero is refused
        // before the cast to size_t, which would make it huge.
        return about && length >= 0 && (bytes || length == 0) &&
               document.AddText(*about, {static_cast<const char*>(bytes), static_cast<size_t>(length)});
    });
}

/// The bytes that a type tree keeps for a type, from its description; `buffer` has room for them. Their number.
WEFT_EXPORT uint16_t TypeToByteArray(const char16_t* description, uint8_t* buffer, int32_t, uint8_t isBigEndian) {
    if (!description || !buffer) return 0;
    // A description that cannot be parsed does not stop this: ReadDescription then returns its
    // defaults, and what Write makes of them is copied.
    const std::vector<uint8_t> bytes = ReadDescription(TextView(description)).Write(isBigEndian != 0);
    std::ranges::copy(bytes, buffer);
    return static_cast<uint16_t>(bytes.size());
}

}  // extern "C"
