// Calls to the libraries that read, check and write XML cards.

#include <iterator>
#include <mutex>

#include "formats/calls/service_table.h"
#include "host/blocks.h"
#include "host/immortal.h"
#include "host/libraries.h"
#include "host/texts.h"
#include "maprun/exits/outside_call.h"
#include "maprun/run_names.h"

namespace weft::maprun {
namespace {

// Find compares these pointers, not the letters behind them, so a row of the table has to name its
// library through these constants.
constexpr const char *kCards = "xmlcardlib", *kSchemas = "schemahandler";

struct XmlExit {
    const char *library, *entry;
};
/// By the exit's number. Nobody offers a parser of its own for the first one.
constexpr XmlExit kXmlExits[] = {
    {nullptr, "QuilExternalParser"},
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

using XmlEntry = void(EXITPARAM*);

// CallXmlExit holds one static instance, so libraries and entries, once found, serve later calls
// of every run. The lock covers loading and lookup together, as runs on several threads share
// both.
class XmlLibraries {
  public:
    /// Null when it is not there; the next call looks again.
    XmlEntry* Find(size_t number) {
        // The number is an index without a check here; CallXmlExit has compared it with the size
        // of the table.
        const XmlExit& exit = kXmlExits[number];
        const std::lock_guard guard(lock_);
        if (entries_[number] || !exit.library) return entries_[number];
        Library& library = exit.library == kCards ? cards_ : schemas_;
        if (!library) library = Library(exit.library);
        return entries_[number] = library.Find<XmlEntry>(exit.entry);
    }

  private:
    std::mutex lock_;
    Library cards_, schemas_;
    XmlEntry* entries_[std::size(kXmlExits)] = {};
};

/// The engine leaves room behind the location of a card's schema.
void ResolveLocation(const RunCall& call, EXITPARAM& parameters) {
    // The limit counts from the text given, as the replacement goes into the same buffer: for a
    // location of 40 characters CopyText gets a limit of 296.
    constexpr size_t kSpareRoom = 256;
    char* location = parameters.lpInternal ? parameters.lpInternal->validation.lpszSchemaLocation : nullptr;
    if (!location) return;
    const std::string given(location), resolved = ResolveNames(call, given);
    if (resolved != given) CopyText(location, given.size() + kSpareRoom, resolved);
}

/// A message is handed on as a text without line ends behind it.
void TrimAnswer(EXITPARAM& parameters) {
    // Adopting the callee's block frees it when this function returns, so the text is copied out
    // first and a new block takes its place in the parameters.
    const Block answer = Block::Adopt(parameters.lpDataFromApp);
    std::string text(static_cast<const char*>(parameters.lpDataFromApp), parameters.dwFromLen);
    // In "Bad tag\r\n" the last character to keep is at 6, so erasing starts at 7. Where nothing
    // but blanks and line ends came, npos + 1 wraps to 0 and the lower bound of 1 keeps one
    // character.
    text.erase(std::max<size_t>(text.find_last_not_of("\r\n ") + 1, 1));
    parameters.lpDataFromApp = Block::CopyOf(text.c_str(), text.size() + 1).Release();
}

}  // namespace

// Gives 1 unless nReturn is negative, then 0. Without lpv the number is 0, whose row has no
// library: nothing is called, no trouble is noted and nReturn decides as it came in. The same
// holds for numbers behind the table.
int32_t CallXmlExit(const RunFiles* files, EXITPARAM& parameters) {
    static Immortal<XmlLibraries> libraries;
    const uint16_t number = parameters.lpv ? *static_cast<const uint16_t*>(parameters.lpv) : 0;
    if (number >= std::size(kXmlExits)) return parameters.nReturn >= 0;
    const bool validates = number == XML_EXIT_VALIDATE_OUTSIDE || number == XML_EXIT_VALIDATE ||
                           number == XML_EXIT_VALIDATE_SCHEMA || number == XML_EXIT_VALIDATE_SCHEMA_SECOND;
    if (validates && files && files->Call()) ResolveLocation(*files->Call(), parameters);

    if (XmlEntry* entry = libraries->Find(number)) {
        entry(&parameters);
        // Only an answer that comes with a nonzero nReturn is taken for a message; data that comes
        // with 0 is handed on as the library left it.
        if (parameters.nReturn != 0 && parameters.dwFromLen != 0 && parameters.lpDataFromApp) TrimAnswer(parameters);
    } else if (const char* library = kXmlExits[number].library) {
        Tell(parameters, -1, FormatTemplate("The library %s cannot be loaded.", library));
        if (files && files->Map()) files->Map()->NoteTrouble(library, "The library cannot be loaded");
    }
    return parameters.nReturn >= 0;
}

}  // namespace weft::maprun
