/*
 * Turns the options record of a map into the MapSettings element of the XML document.
 * WriteSettings is the way in: it writes the outer lines and calls a helper for each larger
 * section, so the order of its calls is the order of the elements in the text. The helpers are
 * handed the same Document and options, append finished lines and keep nothing between calls.
 * Indents are plain numbers of blanks that follow the nesting, so moving an element to another
 * level means changing the numbers in its helper as well.
 */
#include <array>

#include "design/sourcestore/export_document.h"
#include "host/texts.h"

namespace weft::sourcestore {

namespace {

/// Kinds of an audit: never, always, on error, on warning or error.
using Words = std::array<std::string_view, 4>;
// The position is the kind's number in the record, so the order of the words must not change.
constexpr Words kMapAudit = {"Never", "Always", "OnError", "OnWarningOrError"};
constexpr Words kBurstAudit = {"Never", "Always", "OnBurstError", "OnBurstWarningOrError"};

// A kind past the end of the table falls back to the first word instead of reading beyond the
// array: 2 gives "OnError" from kMapAudit, 7 gives "Never".
std::string_view Word(const Words& words, uint32_t kind) {
    return words[kind < words.size() ? kind : 0];
}

std::string_view AppendOrCreate(const EXEOPTS& options) {
    return options.bAppendLog ? "Append" : "Create";
}

void WriteFolder(Document& document, size_t indent, bool isMapFolder, std::string_view folder) {
    if (isMapFolder) {
        document.Line(indent, "<Directory.Map/>");
    } else {
        document.Line(indent, "<Directory.Custom>", folder, "</Directory.Custom>");
    }
}

void WriteAuditLocation(Document& document, const EXEOPTS& options) {
    if (options.bMemoryLog) {
        document.Line(4, "<AuditLocation.Memory sized=\"", OnOff(options.bMemoryActionSized), "\">");
        document.Line(4, "</AuditLocation.Memory>");
        return;
    }
    const std::string_view path = TextView(options.szAuditDir, EXEOPTS_TEXT_SIZE);
    SplitName split = SplitAtSeparator(path);
    // This line and the next correct the split, and the later one wins. With a generated file name
    // the whole path is the folder, so the "logs" of "/data/logs" is not taken for a file name.
    // With bUseQMCforAudit the whole path is the file name and the folder stays empty.
    if (options.bUniqueLog || options.bDefaultAuditFileName) split = {path, {}};
    if (options.bUseQMCforAudit) split = {{}, path};
    document.Line(4, "<AuditLocation.File>");
    WriteFolder(document, 5, options.bUseQMCforAudit, split.folder);
    // The unique name goes before the default one when both flags are set; split.name is written
    // only in the last case.
    if (options.bUniqueLog) {
        document.Line(5, "<FileName.Unique/>");
    } else if (options.bDefaultAuditFileName) {
        document.Line(5, "<FileName.Default action=\"", AppendOrCreate(options), "\"/>");
    } else {
        document.Line(5, "<FileName.Custom action=\"", AppendOrCreate(options), "\">", split.name,
                      "</FileName.Custom>");
    }
    document.Line(4, "</AuditLocation.File>");
}

void WriteAudit(Document& document, const EXEOPTS& options) {
    document.Line(3, "<MapAudit Switch=\"", OnOff(options.bAuditOn), "\">");
    document.Line(4, "<BurstAudit>");
    // dwDataLog holds two things: the kind, cut out with DATA_AUDIT to serve as an index, and a
    // separate flag for exact sizes.
    document.Line(5, "<Data.", Word(kBurstAudit, options.dwDataLog & DATA_AUDIT), " SizeValidation=\"",
                  options.dwDataLog & DATA_AUDIT_EXACT_SIZES ? "TooLongTooShort" : "WrongSize", "\"/>");
    document.Line(5, "<Execution.", Word(kBurstAudit, options.dwBurstAudit), "/>");
    document.Line(4, "</BurstAudit>");
    document.Line(4, "<SummaryAudit execution=\"", Word(kMapAudit, options.dwAuditLog), "\"/>");
    document.Line(4, "<SettingsAudit data=\"", Word(kMapAudit, options.dwCSAudit), "\" map=\"",
                  Word(kMapAudit, options.dwMSAudit), "\"/>");
    WriteAuditLocation(document, options);
    document.Line(3, "</MapAudit>");
}

void WriteInputTrace(Document& document, const EXEOPTS& options) {
    // Shown as signed: a stored 0xFFFFFFFF comes out as "-1" and not as "4294967295".
    const auto decimal = [](uint32_t number) { return std::to_string(static_cast<int32_t>(number)); };
    // The input side has the low half of the trace flags, the output side in WriteRulesTrace the
    // high half: 0x00020001 means kind 1 here and kind 2 there.
    const uint32_t kind = options.dwTraceFlags & 0xFFFF;
    // The switch goes before the kind, so the kind bits have no effect while it is off. A kind
    // outside the three cases adds no element.
    if (!options.bTraceIn) {
        document.Line(5, "<InputContentTrace.OFF/>");
    } else if (kind == TRACE_ALL) {
        document.Line(5, "<InputContentTrace.ALL/>");
    } else if (kind == TRACE_ONE_CARD) {
        document.Line(5, "<InputContentTrace.CARD CardNumber=\"", std::to_string(options.wTraceICardNo), "\"/>");
    } else if (kind == TRACE_RANGE) {
        document.Line(5, "<InputContentTrace.RANGE StartObject=\"", decimal(options.dwTraceInStart), "\" EndObject=\"",
                      decimal(options.dwTraceInEnd), "\"/>");
    }
}

void WriteRulesTrace(Document& document, const EXEOPTS& options) {
    const uint32_t kind = options.dwTraceFlags >> 16;
    if (!options.bTraceOut) {
        document.Line(5, "<RulesTrace.OFF/>");
    } else if (kind == TRACE_ALL) {
        document.Line(5, "<RulesTrace.ALL/>");
    } else if (kind == TRACE_ONE_CARD) {
        document.Line(5, "<RulesTrace.CARD CardNumber=\"", std::to_string(options.wTraceOCardNo), "\"/>");
    }
}

void WriteTrace(Document& document, const EXEOPTS& options) {
    const std::string_view path = TextView(options.szTraceDir, EXEOPTS_TEXT_SIZE);
    // With bUseQMCforTrace the whole path is the file name. Otherwise it is split, and the next
    // condition undoes that for a default file name unless the path has a backslash.
    SplitName split = options.bUseQMCforTrace ? SplitName{{}, path} : SplitAtSeparator(path);
    // Folders of this system need no separator at their end.
    if (options.bDefaultTraceFileName && !options.bUseQMCforTrace && path.find('\\') == path.npos) split = {path, {}};
    document.Line(3, "<MapTrace Switch=\"", OnOff(options.bTraceOn), "\">");
    document.Line(4, "<ContentTrace.File Switch=\"", OnOff(options.bTraceOn), "\">");
    document.Line(5, "<TraceLocation.File>");
    WriteFolder(document, 6, options.bUseQMCforTrace, split.folder);
    if (options.bDefaultTraceFileName) {
        document.Line(6, "<FileName.Default/>");
    } else {
        // The record has no such choice for the trace; the audit's stands for it.
        document.Line(6, "<FileName.Custom action=\"", AppendOrCreate(options), "\">", split.name,
                      "</FileName.Custom>");
    }
    document.Line(5, "</TraceLocation.File>");
    WriteInputTrace(document, options);
    WriteRulesTrace(document, options);
    document.Line(5, "<SummaryContentTrace.", OnOff(options.bCardSummary), "/>");
    document.Line(4, "</ContentTrace.File>");
    document.Line(3, "</MapTrace>");
}

void WriteWorkSpace(Document& document, const EXEOPTS& options) {
    const std::string pages = "PageSize=\"" + std::to_string(options.wPageSizeInK) + "\" PageCount=\"" +
                              std::to_string(options.wPageCount) + "\"";
    if (options.nWorkFileType == WORK_IN_MEMORY) {
        document.Line(3, "<WorkSpace.Memory ", pages, "/>");
        return;
    }
    document.Line(3, "<WorkSpace.File ", pages, ">");
    WriteFolder(document, 4, options.bUseQMCforWork, TextView(options.szWorkDir, EXEOPTS_TEXT_SIZE));
    // Whether work files are deleted is written only for names taken from the map; the unique form
    // has no place for it.
    if (options.nWorkFileType == WORK_FILES_UNIQUE) {
        document.Line(4, "<WorkFilePrefix.Unique/>");
    } else {
        document.Line(4, "<WorkFilePrefix.MapName action=\"", options.bDeleteWorkFiles ? "Delete" : "Create", "\"/>");
    }
    document.Line(3, "</WorkSpace.File>");
}

void WriteValidation(Document& document, const EXEOPTS& options) {
    if (!options.bCustomValidation) {
        document.Line(3, "<Validation.Standard/>");
        return;
    }
    // Three states in one number: 2 is "IgnoreNoWarnings", 1 is "Ignore", and any other value, 0
    // included, is "Validate".
    const int32_t restrictions = options.nRestrictions;
    const auto check = [](bool isIgnored) { return isIgnored ? "Ignore" : "Validate"; };
    document.Line(3, "<Validation.Custom OnValidationError=\"", options.bStopOnFirstError ? "Stop" : "Continue",
                  "\" RestrictionError=\"", restrictions == 2 ? "IgnoreNoWarnings" : check(restrictions == 1),
                  "\" SizeError=\"", check(options.bOmitSize), "\" PresentationError=\"",
                  check(options.bOmitPresentation), "\"/>");
}

void WriteWarnings(Document& document, const EXEOPTS& options) {
    // The low 16 bits of dwFailFlags mark warnings that fail, the high 16 bits those that are
    // ignored; fail wins if both are set. The shift binds tighter than the "&": for kinds 0x04,
    // bit 0x04 gives "fail", bit 0x40000 gives "ignore", neither gives "warn".
    const auto action = [&](uint32_t kinds) {
        if (options.dwFailFlags & kinds) return "fail";
        return options.dwFailFlags & kinds << 16 ? "ignore" : "warn";
    };
    if (options.bEveryMapWarning) {
        // One answer for the first seven kinds together: a single fail bit among them is enough
        // for "fail", else a single ignore bit for "ignore". The eighth kind is not consulted.
        constexpr uint32_t kAllButTheLast = 0x7F;
        document.Line(3, "<Warnings.Every action=\"", action(kAllButTheLast), "\"/>");
        return;
    }
    constexpr std::string_view kNames[] = {
        "OneOrMoreOutputsWasInvalid",     "PageUseCountError",
        "InputValidButUnknownDataFound",  "OutputTypeInError",
        "OutputTypeContainsErrors",       "InputTypeContainsErrors",
        "OutputValidButUnknownDataFound", "TooFewPagesRequestedMoreAllocated",
    };
    std::string attributes;
    // Carries the action of the previous kind into the next turn, where it decides on the
    // spelling: with kind 3 ignored, kind 4 is written as "OutputTypeContainsError".
    std::string_view before;
    // The index is the bit number in dwFailFlags, so kNames must keep its order.
    for (size_t kind = 0; kind < std::size(kNames); ++kind) {
        std::string_view name = kNames[kind];
        // These two lose their last letter behind an ignored warning.
        if ((kind == 4 || kind == 5) && before == "ignore") name.remove_suffix(1);
        before = action(1u << kind);
        attributes.append(" ").append(name).append("=\"").append(before).append("\"");
    }
    document.Line(3, "<Warnings.Custom", attributes, "/>");
}

}  // namespace

void WriteSettings(Document& document, const EXEOPTS& options) {
    document.Line(2, "<MapSettings>");
    WriteAudit(document, options);
    WriteTrace(document, options);
    WriteWorkSpace(document, options);
    if (options.bCenturySwitch) {
        document.Line(3, "<Century.Sliding CCLookup=\"", std::to_string(options.wDateResolution), "\"/>");
    } else {
        document.Line(3, "<Century.Current/>");
    }
    WriteValidation(document, options);
    document.Line(3, "<Retry Switch=\"", OnOff(options.bMapRetry), "\" MaxAttempts=\"",
                  std::to_string(options.wRetryCount), "\" Interval=\"", std::to_string(options.wRetryInterval),
                  "\"/>");
    WriteWarnings(document, options);
    document.Line(3, "<CodePageFallback Fallback=\"", options.byCPSubstitute ? "SUBSTITUTE" : "SKIP", "\"/>");
    document.Line(2, "</MapSettings>");
}

}  // namespace weft::sourcestore
