#include "engine/base/settings.h"

#include <algorithm>

#include "host/machine_memory.h"

namespace weft::engine {
namespace {

std::string TextOf(const char* text) {
    return text ? text : "";
}

constexpr int kFewBlocks = 4;
constexpr int kMostPages = 1024;

TraceSettings TraceOf(const MapLoadSettings& settings) {
    TraceSettings trace;
    trace.file = TextOf(settings.lpszTraceFile);
    trace.input = settings.bTraceFlags & TRACE_INPUT;
    trace.rules = settings.bTraceFlags & TRACE_RULES;
    trace.summary = settings.bTraceFlags & TRACE_SUMMARY;
    trace.inputCard = settings.wTraceInputCard;
    trace.outputCard = settings.wTraceRulesCard;
    if (trace.inputCard == 0) {
        trace.firstObject = settings.dwTraceFrom;
        trace.lastObject = settings.dwTraceTo;
    }
    return trace;
}

ProfileOptions ProfileOf(const ProfileSettings& settings) {
    return {
        .functions = settings.wFunctionsOn != 0,
        .types = settings.wTypesOn != 0,
        .functionSummary = settings.wFunctionSummary != 0,
        .typeSummary = settings.wTypeSummary != 0,
        .functionThreshold = settings.wFunctionThreshold,
        .typeThreshold = settings.wTypeThreshold,
        .commas = settings.bDelimited != 0,
        .file = TextOf(settings.lpszFile),
    };
}

/// What may lie in memory of a card that rules search: row by row from the file that takes a hundred times as long.
uint32_t BytesForSearches() {
    constexpr uint64_t kLeast = 64 << 20, kMost = 1 << 30, kPart = 8;
    return static_cast<uint32_t>(std::clamp(MachineMemory() / kPart, kLeast, kMost));
}

}  // namespace

RunSettings::RunSettings(const MapLoadSettings& settings)
    : restrictionErrorsWarn(settings.bValidationFlags & IGNORE_RESTRICTION_ERRORS),
      sizeErrorsWarn(settings.bValidationFlags & IGNORE_SIZE_ERRORS),
      presentationErrorsWarn(settings.bValidationFlags & IGNORE_PRESENTATION_ERRORS),
      skipRestrictions(settings.bValidationFlags & SKIP_RESTRICTIONS),
      stopOnError(static_cast<uint16_t>(std::max<int16_t>(settings.wStopOnError, 0))),
      century(settings.wCenturyLookup),
      auditLogOpen(settings.hAudit >= 0),
      auditFile(settings.hAudit),
      auditTellsLengths(settings.bAuditDataSized != 0),
      keepsWorkFiles(settings.bKeepWorkFiles != 0),
      workPrefix(TextOf(settings.lpszWorkPrefix)),
      pageSize(settings.dwPageSize),
      threads(settings.bThreads),
      handleInFile(TextOf(settings.lpszHfnFile)),
      trace(TraceOf(settings)) {
    if (settings.bCommandSwitch != 0) substituteCharacters = settings.bCommandSwitch == 2;
    if (settings.lpProfile) profile = ProfileOf(*settings.lpProfile);

    // Half of the pages each for data and for objects. Maps that nobody has given a work space get more as they need
    // it: searches in large cards would read the same pages again and again.
    constexpr int kUsual = 8, kAsNeeded = 256;
    constexpr uint32_t kUsualSize = 64 * 1024;
    const bool isUsual = settings.wPageCount == kUsual && settings.dwPageSize == kUsualSize;
    const int pages = isUsual ? kAsNeeded : settings.wPageCount;
    dataBlocks = static_cast<uint16_t>(std::clamp(pages / 2, kFewBlocks, kMostPages));
    objectPages = static_cast<uint16_t>(std::min(pages - pages / 2, kMostPages));
    constexpr uint16_t kPagesForSearches = 4096;  // 256 MiB, and 16 million objects
    constexpr uint32_t kBlock = 256 * 1024;
    mostObjectPages = isUsual ? kPagesForSearches : objectPages;
    mostLoaded = isUsual ? BytesForSearches() : dataBlocks * kBlock;
}

}  // namespace weft::engine
