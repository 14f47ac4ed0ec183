// The execution options of a map.

#include <algorithm>

#include "design/mapintake/importer.h"

namespace weft::mapintake {

namespace {

/// Attributes that people write, with their words; others hold numbers, or words of which early documents have more.
struct Attribute {
    std::string_view element, name;
    // When empty, CheckSetting knows the attribute but leaves its value unchecked.
    std::span<const std::string_view> words;
};
// The table below keeps spans of these arrays, so they must live as long as it does.
constexpr std::string_view kSwitch[] = {"ON", "OFF"}, kOnError[] = {"Stop", "Continue"},
                           kRestrictions[] = {"Validate", "Ignore", "IgnoreNoWarnings"},
                           kFallbacks[] = {"SKIP", "SUBSTITUTE"}, kWarnings[] = {"fail", "warn", "ignore"};
// One row is enough to have all attributes of an element checked: whoever adds an element here
// must list each attribute it may have, or the others are remarked. Elements without a row are not
// checked by CheckSetting.
constexpr Attribute kAttributes[] = {
    {"MapAudit", "Switch", kSwitch},
    {"SummaryAudit", "execution", {}},
    {"SettingsAudit", "data", {}},
    {"SettingsAudit", "map", {}},
    {"MapTrace", "Switch", kSwitch},
    {"Validation", "OnValidationError", kOnError},
    {"Validation", "RestrictionError", kRestrictions},
    {"Validation", "SizeError", kRestrictions},
    {"Validation", "PresentationError", kRestrictions},
    {"Retry", "Switch", kSwitch},
    {"Retry", "MaxAttempts", {}},
    {"Retry", "Interval", {}},
    {"CodePageFallback", "Fallback", kFallbacks},
};

/// Kinds of an audit.
uint32_t AuditKind(std::string_view word) {
    // Words of both the early and the later elements are taken alike. A missing or unknown one
    // means AUDIT_NEVER.
    return Choose<uint32_t>(word,
                            {{"Always", AUDIT_ALWAYS},
                             {"ON", AUDIT_ALWAYS},
                             {"OnError", AUDIT_ON_ERROR},
                             {"OnBurstError", AUDIT_ON_ERROR},
                             {"OnWarningOrError", AUDIT_ON_WARNING},
                             {"OnBurstWarningOrError", AUDIT_ON_WARNING}},
                            AUDIT_NEVER);
}

uint16_t Number16(std::string_view text) {
    // Keeps the low 16 bits: "-1" becomes 65535, and 65537 becomes 1.
    return static_cast<uint16_t>(Number(text));
}

// Callers take 0, which missing and unknown variants give, as a trace that is switched off.
uint32_t TraceKindOf(std::string_view variant) {
    return Choose<uint32_t>(variant, {{"ALL", TRACE_ALL}, {"CARD", TRACE_ONE_CARD}, {"RANGE", TRACE_RANGE}}, 0);
}

}  // namespace

// Starts from the options the map already has, so that whatever the document leaves out keeps its
// value. The methods below change only options_; nothing reaches the map before EndSettings.
void Importer::BeginSettings(const Tag&) {
    if (!GetExecOptions(source_, map_, &options_)) throw Refused{"there is no map for these settings"};
}

void Importer::EndSettings() {
    if (!SetExecOptions(source_, map_, &options_)) throw Refused{"the settings cannot be taken"};
}

void Importer::CheckSetting(const Tag& tag) {
    if (std::ranges::find(kAttributes, tag.name, &Attribute::element) == std::end(kAttributes)) return;
    for (const Tag::Attribute& attribute : tag.attributes) {
        // Element and name must both match, as names such as Switch belong to several elements.
        const auto* known = std::ranges::find_if(
            kAttributes, [&](const Attribute& row) { return row.element == tag.name && row.name == attribute.name; });
        if (known == std::end(kAttributes)) {
            Remark(std::string(attribute.name) + " means nothing here");
        } else if (!known->words.empty()) {
            CheckWord(tag, known->name, known->words);
        }
    }
}

// ---- Audit log

void Importer::TakeAuditSwitch(const Tag& tag) {
    options_.bAuditOn = IsOn(tag["Switch"]);
}

/// Early documents have two attributes in place of the elements below.
void Importer::TakeBurstAudit(const Tag& tag) {
    // Without attributes the kinds come from the elements inside. Going on would set both to
    // AUDIT_NEVER.
    if (tag.attributes.empty()) return;
    // Taken by position, whatever the attributes are called: the first is for data, the second for
    // bursts. A missing second one reads as empty and gives AUDIT_NEVER.
    options_.dwDataLog = AuditKind(tag[0]);
    options_.dwBurstAudit = AuditKind(tag[1]);
}

void Importer::TakeBurstData(const Tag& tag) {
    // The size flag shares the field with the kind and is added whatever the kind is.
    options_.dwDataLog =
        AuditKind(tag.variant) | (tag["SizeValidation"] == "TooLongTooShort" ? uint32_t{DATA_AUDIT_EXACT_SIZES} : 0);
}

void Importer::TakeBurstExecution(const Tag& tag) {
    options_.dwBurstAudit = AuditKind(tag.variant);
}

void Importer::TakeSummaryAudit(const Tag& tag) {
    options_.dwAuditLog = AuditKind(tag["execution"]);
}

void Importer::TakeSettingsAudit(const Tag& tag) {
    options_.dwCSAudit = AuditKind(tag["data"]);
    options_.dwMSAudit = AuditKind(tag["map"]);
}

// Sets location_ for the folder and file name that follow, which would otherwise go to the place
// named last.
void Importer::BeginAuditLocation(const Tag& tag) {
    location_ = Location::Audit;
    options_.bMemoryLog = tag.variant == "Memory";
    if (options_.bMemoryLog) options_.bMemoryActionSized = IsOn(tag["sized"]);
}

// ---- Trace

void Importer::TakeTraceSwitch(const Tag& tag) {
    options_.bTraceOn = IsOn(tag["Switch"]);
}

void Importer::BeginTraceLocation(const Tag&) {
    location_ = Location::Trace;
}

void Importer::TakeInputTrace(const Tag& tag) {
    const uint32_t kind = TraceKindOf(tag.variant);
    options_.bTraceIn = kind != 0;
    // Only the switch is cleared; the flags and card number stay as they were.
    if (kind == 0) return;
    // The low half of the flags holds the kind for inputs, the high half the kind for rules, and
    // each method must spare the other's half. With kind 2, 0x00010001 becomes 0x00010002 here and
    // 0x00020001 in TakeRulesTrace.
    options_.dwTraceFlags = (options_.dwTraceFlags & 0xFFFF0000) | kind;
    if (kind == TRACE_ONE_CARD) options_.wTraceICardNo = Number16(tag["CardNumber"]);
    if (kind != TRACE_RANGE) return;
    options_.dwTraceInStart = Number(tag["StartObject"]);
    options_.dwTraceInEnd = Number(tag["EndObject"]);
}

void Importer::TakeRulesTrace(const Tag& tag) {
    const uint32_t kind = TraceKindOf(tag.variant);
    options_.bTraceOut = kind != 0;
    if (kind == 0) return;
    options_.dwTraceFlags = (options_.dwTraceFlags & 0xFFFF) | kind << 16;
    if (kind == TRACE_ONE_CARD) options_.wTraceOCardNo = Number16(tag["CardNumber"]);
}

void Importer::TakeTraceSummary(const Tag& tag) {
    options_.bCardSummary = IsOn(tag.variant);
}

// ---- Work space

void Importer::BeginWorkSpace(const Tag& tag) {
    location_ = Location::Work;
    // Tells only memory from files. TakeWorkFiles sets the type again and so has to come later to
    // make the files unique.
    options_.nWorkFileType = tag.variant == "Memory" ? WORK_IN_MEMORY : WORK_FILES_OF_MAP;
    options_.wPageSizeInK = Number16(tag["PageSize"]);
    options_.wPageCount = Number16(tag["PageCount"]);
}

void Importer::TakeWorkFiles(const Tag& tag) {
    options_.nWorkFileType = tag.variant == "Unique" ? WORK_FILES_UNIQUE : WORK_FILES_OF_MAP;
    // Without the attribute the loaded value stays. Once it is there, any word but "Create" has
    // the files deleted.
    if (tag.Has("action")) options_.bDeleteWorkFiles = tag["action"] != "Create";
}

// ---- The rest

void Importer::TakeCentury(const Tag& tag) {
    options_.bCenturySwitch = tag.variant == "Sliding";
    if (options_.bCenturySwitch) options_.wDateResolution = Number16(tag["CCLookup"]);
}

void Importer::TakeValidation(const Tag& tag) {
    // Matches "Ignore" and "IgnoreNoWarnings" alike, as size and presentation have a mere switch.
    // Restrictions below tell the two apart as 1 and 2, with 0 for "Validate" and everything else.
    const auto ignores = [&tag](std::string_view attribute) { return tag[attribute].starts_with("Ignore"); };
    options_.bCustomValidation = tag.variant == "Custom";
    // The values below count for custom validation only; otherwise they stay as loaded.
    if (!options_.bCustomValidation) return;
    options_.bStopOnFirstError = tag["OnValidationError"] == "Stop";
    options_.nRestrictions = Choose(tag["RestrictionError"], {{"Ignore", 1}, {"IgnoreNoWarnings", 2}}, 0);
    options_.bOmitSize = ignores("SizeError");
    options_.bOmitPresentation = ignores("PresentationError");
}

void Importer::TakeMapRetry(const Tag& tag) {
    options_.bMapRetry = IsOn(tag["Switch"]);
    options_.wRetryCount = Number16(tag["MaxAttempts"]);
    options_.wRetryInterval = Number16(tag["Interval"]);
}

/// The names of the single warnings vary between documents; their order does not.
void Importer::TakeWarnings(const Tag& tag) {
    // Seven warnings pass without a remark; the eighth then reads as empty and sets no bit.
    constexpr size_t kKinds = 8, kLeast = 7;
    // Each kind of warning has one bit in the low half for failing and one in the high half for
    // ignoring; "warn" sets neither. For the third kind, shifted by 2, "fail" gives 0x4 and
    // "ignore" 0x40000.
    static constexpr uint32_t kFail = 1, kIgnore = 0x10000;
    const size_t given = tag.attributes.size();
    const auto action = [](std::string_view word) {
        return Choose<uint32_t>(word, {{"fail", kFail}, {"ignore", kIgnore}}, 0);
    };
    options_.bEveryMapWarning = tag.variant == "Every";
    // Cleared first, since the loop only adds bits and those of the loaded options would remain.
    options_.dwFailFlags = 0;
    for (const Tag::Attribute& attribute : tag.attributes) CheckWord(tag, attribute.name, kWarnings);
    if (!options_.bEveryMapWarning && given != 0 && given < kLeast)
        Remark("<Warnings.Custom> needs all eight warnings, as their order tells which is meant");
    for (size_t kind = 0; kind < kKinds; ++kind) {
        // With "Every" the first attribute serves all eight kinds, so "fail" gives 0xFF. Positions
        // past the last attribute read as empty.
        options_.dwFailFlags |= action(tag[options_.bEveryMapWarning ? 0 : kind]) << kind;
    }
}

void Importer::TakeFallback(const Tag& tag) {
    // Anything but "SKIP" substitutes, a missing attribute included.
    options_.byCPSubstitute = tag["Fallback"] != "SKIP";
}

}  // namespace weft::mapintake
