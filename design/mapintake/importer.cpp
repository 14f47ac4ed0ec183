/*
 * Turns an XML map document into a map source by calling handlers for its tags. Import reads the
 * file, brings it to UTF-8 and starts Run, which passes tag after tag to TakeElement; that keeps
 * the stack of open elements and finds the handlers by name in one of two tables. The handlers
 * work on shared members, so the order of elements matters. A Refused ends the import, and
 * ImportMap turns it into a 0 and a text kept for the thread.
 */
#include "design/mapintake/importer.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <new>
#include <optional>

#include "design/mapintake/mapintake.h"
#include "host/per_thread.h"
#include "host/texts.h"
#include "host/typed_text.h"

namespace weft::mapintake {

// An entry without handlers still counts: outside a card rule TakeElement refuses names that are
// missing here.
const Importer::Element Importer::kMapElements[] = {
    {"QMS", &Importer::BeginSource, &Importer::EndSource},
    {"Map", &Importer::BeginMap},
    {"Remark", &Importer::AddRemark},
    {"DataAuditSettings"},
    {"AuditObject", &Importer::AddAudit},

    {"MapSettings", &Importer::BeginSettings, &Importer::EndSettings},
    {"MapAudit", &Importer::TakeAuditSwitch},
    {"BurstAudit", &Importer::TakeBurstAudit},
    {"Data", &Importer::TakeBurstData},
    {"Execution", &Importer::TakeBurstExecution},
    {"SummaryAudit", &Importer::TakeSummaryAudit},
    {"SettingsAudit", &Importer::TakeSettingsAudit},
    {"AuditLocation", &Importer::BeginAuditLocation},
    {"MapTrace", &Importer::TakeTraceSwitch},
    {"ContentTrace"},
    {"TraceLocation", &Importer::BeginTraceLocation},
    {"InputContentTrace", &Importer::TakeInputTrace},
    {"RulesTrace", &Importer::TakeRulesTrace},
    {"SummaryContentTrace", &Importer::TakeTraceSummary},
    {"WorkSpace", &Importer::BeginWorkSpace},
    {"WorkFilePrefix", &Importer::TakeWorkFiles},
    {"Directory", &Importer::TakeDirectory},
    {"FileName", &Importer::TakeFileName},
    {"Century", &Importer::TakeCentury},
    {"Validation", &Importer::TakeValidation},
    {"Retry", &Importer::TakeMapRetry},
    {"Warnings", &Importer::TakeWarnings},
    {"CodePageFallback", &Importer::TakeFallback},

    {"Input", &Importer::BeginInput, &Importer::EndCard},
    {"Output", &Importer::BeginOutput, &Importer::EndCard},
    {"Schema", &Importer::TakeSchema},
    {"NameSpaces"},
    {"NameSpace", &Importer::BeginNameSpace, &Importer::EndNameSpace},
    {"URL", &Importer::TakeUrl},
    {"Prefix", &Importer::TakePrefix},
    {"SourceRule", &Importer::BeginCardRule},
    {"TargetRule", &Importer::BeginCardRule},

    {"MapRule", &Importer::BeginRule, &Importer::EndRule},
    {"objectset", &Importer::TakeObject},
    {"objectrule", &Importer::TakeRule},
    {"Unresolved", &Importer::BeginRule, &Importer::EndRule},
    {"UnresolvedName", &Importer::TakeObject},
    {"UnresolvedRule", &Importer::TakeUnresolvedRule},
};

// Used while isInCardRule_ is set. The two card rules have only their ends here, because their
// beginnings are looked up in kMapElements.
const Importer::Element Importer::kCardElements[] = {
    {"SourceRule", nullptr, &Importer::EndCardRule},
    {"TargetRule", nullptr, &Importer::EndCardRule},
    {"GET", &Importer::TakeAdapter},
    {"PUT", &Importer::TakeAdapter},
    {"FilePath", &Importer::TakeFilePath},
    {"Command", &Importer::TakeCommand},
    {"DBConnection", &Importer::TakeConnection},
    {"Query", &Importer::TakeQuery},
    {"Table", &Importer::TakeTable},
    {"Retry", &Importer::TakeCardRetry},
    {"DocumentVerification", &Importer::TakeDocumentCheck},
    {"Integral", &Importer::TakeIntegral},
    {"Burst", &Importer::TakeBurst},
    {"Backup", &Importer::TakeBackup},
    {"File_Backup", &Importer::TakeOldBackup},
    {"BackupLocation", &Importer::BeginBackupLocation},
    {"Directory", &Importer::TakeDirectory},
    {"FileName", &Importer::TakeFileName},
    {"MetaDataLocation", &Importer::TakeMetaData},
};

// Refuses a path that does not fit, since a cut one would name another place.
void SetPath(std::span<char> target, std::string_view text) {
    if (CopyText(target.data(), target.size(), text) != text.size()) throw Refused{"the path is too long"};
}

const Importer::Element* Importer::Find(std::string_view name) const {
    const auto find = [name](const auto& elements) -> const Element* {
        const auto* found = std::find_if(std::begin(elements), std::end(elements),
                                         [name](const Element& element) { return element.name == name; });
        return found == std::end(elements) ? nullptr : found;
    };
    // The same name can have two meanings: Retry leads to TakeCardRetry in a card rule and to
    // TakeMapRetry elsewhere.
    return isInCardRule_ ? find(kCardElements) : find(kMapElements);
}

void Importer::Open(const Tag& tag) {
    if (tag.isEmpty) return;
    const std::string name(tag.name);
    // Catches a missing end tag where the next element of that name begins. Names without an entry
    // may stand inside themselves.
    if (Find(tag.name) && std::ranges::find(open_, tag.name) != open_.end())
        throw Refused{"<" + name + "> begins inside another one: </" + name + "> is missing before it"};
    open_.push_back(tag.name);
}

void Importer::Close(std::string_view name) {
    if (!open_.empty() && open_.back() == name) return open_.pop_back();
    std::string reason = "</" + std::string(name) + "> stands ";
    if (std::ranges::find(open_, name) == open_.end()) throw Refused{reason + "without <" + std::string(name) + ">"};
    throw Refused{reason + "before </" + std::string(open_.back()) + ">"};
}

void Importer::TakeElement(const Tag& tag) {
    if (tag.EndsElement()) {
        Close(tag.name.substr(1));
    } else {
        Open(tag);
        const Element* element = Find(tag.name);
        if (isInCardRule_ && tag.variant == "Transaction") return TakeTransaction(tag);
        if (!element && !isInCardRule_) throw Refused{"<" + std::string(tag.name) + "> is not known here"};
        if (!element) CheckCardElement(tag);
        if (!isInCardRule_) CheckSetting(tag);
        if (element && element->begin) (this->*element->begin)(tag);
        // The end handler of an element with content waits for its end tag; an empty element has
        // none and goes on to it now.
        if (!tag.isEmpty) return;
    }
    // Looked up again, since begin may have switched tables: SourceRule begins in one and ends in
    // the other. For an end tag the true counts as 1, which drops the slash.
    const Element* element = Find(tag.name.substr(tag.EndsElement()));
    if (element && element->end) (this->*element->end)();
}

MapSourceHandle Importer::Run() {
    reader_.SkipProlog();
    while (!isDone_) TakeElement(reader_.Next());
    // Passes the source to the caller and leaves 0 behind, so the importer no longer holds it.
    return std::exchange(source_, 0);
}

namespace {

/// What the XML declaration says.
std::string EncodingOf(std::string_view document) {
    constexpr std::string_view kAttribute = "encoding=\"";
    // Ends before the second opening bracket, so that an encoding attribute further down is not
    // taken for that of the declaration.
    const std::string_view declaration = document.substr(0, document.find('<', 1));
    const size_t at = FindFolded(declaration, kAttribute);
    if (at == declaration.npos) return "UTF-8";
    const std::string_view name = declaration.substr(at + kAttribute.size());
    return std::string(name.substr(0, name.find('"')));
}

std::string InUtf8(std::string document) {
    if (document.starts_with("\xFF\xFE") || document.starts_with("\xFE\xFF"))
        throw Refused{"the document is in UTF-16; save it in UTF-8"};
    const std::string encoding = EncodingOf(document);
    if (EqualFolded(encoding, "UTF-8")) return document;
    UErrorCode error = U_ZERO_ERROR;
    const auto size = static_cast<int32_t>(document.size());
    // Without a target ICU only measures, and reports an overflow when that works; any other
    // outcome is taken for an unknown encoding.
    const int32_t needed = ucnv_convert("UTF-8", encoding.c_str(), nullptr, 0, document.data(), size, &error);
    if (error != U_BUFFER_OVERFLOW_ERROR) throw Refused{"the encoding '" + encoding + "' is unknown"};
    // ICU functions do nothing when they are handed a failure code.
    error = U_ZERO_ERROR;
    // Exactly as long as measured, without room for a final zero; ICU then gives a warning, which
    // U_FAILURE does not count.
    std::string text(static_cast<size_t>(needed), '\0');
    ucnv_convert("UTF-8", encoding.c_str(), text.data(), needed, document.data(), size, &error);
    if (U_FAILURE(error)) throw Refused{"the document is not in the encoding '" + encoding + "'"};
    return text;
}

/// Of the thread's last import.
struct Told {
    std::string error, remarks;
};
std::string& LastError() {
    return PerThread<Told>::Get().error;
}
std::string& LastRemarks() {
    return PerThread<Told>::Get().remarks;
}

MapSourceHandle Import(const char* path) {
    // ICU takes lengths as int32_t, and InUtf8 casts the size to it.
    constexpr size_t kMaxSize = INT32_MAX;
    std::optional<std::string> file = ReadTypedText(TextView(path));
    if (!file || file->size() > kMaxSize) throw Refused{"the document cannot be read"};
    const std::string document = InUtf8(std::move(*file));
    Importer importer(document);
    try {
        const MapSourceHandle source = importer.Run();
        // Reached only after a full run; a refused import leaves the remarks empty.
        LastRemarks() = importer.Remarks();
        return source;
    } catch (const Refused& refused) {
        // Adds the line where the importer stood. Refusals from reading or converting the file
        // come before it exists and carry none.
        throw Refused{"line " + std::to_string(importer.Line()) + ": " + refused.reason};
    }
}

}  // namespace

}  // namespace weft::mapintake

using namespace weft;
using namespace weft::mapintake;

extern "C" {

MapSourceHandle ImportMap(const char* path) {
    try {
        // Clears what the thread's previous import left, so that it cannot be taken for the
        // outcome of this one.
        LastError().clear();
        LastRemarks().clear();
        return Import(path);
    } catch (const Refused& refused) {
        LastError() = refused.reason;
    } catch (const std::bad_alloc&) {
        LastError() = "no memory";
    }
    return 0;
}

// Empty after a success. The pointer leads into the thread's own string, so the text must be
// copied before that thread imports again.
const char* GetLastImportError() {
    return LastError().c_str();
}

const char* GetLastImportRemarks() {
    return LastRemarks().c_str();
}

}  // extern "C"
