// The rows of a map's settings: what exec_options.h promises.
#include <QCoreApplication>
#include <array>

#include "designer/model/settings/exec_options.h"
#include "designer/model/settings/setting_paths.h"
#include "designer/model/settings/setting_table.h"

namespace weft::designer {
namespace {

#define T(text) QT_TRANSLATE_NOOP("Setting", text)

using Options = CDGExecOptions;
using Row = Setting<Options>;

// ------ What is chosen from. The words are those of the map source's XML, so that people find them there.

constexpr NamedValue kSwitch[] = {{1, T("On")}, {0, T("Off")}};
constexpr NamedValue kOfMap[] = {{AUDIT_ALWAYS, T("Always")},
                                 {AUDIT_NEVER, T("Never")},
                                 {AUDIT_ON_ERROR, T("On error")},
                                 {AUDIT_ON_WARNING, T("On warning or error")}};
constexpr NamedValue kOfBurst[] = {{AUDIT_ALWAYS, T("Always")},
                                   {AUDIT_NEVER, T("Never")},
                                   {AUDIT_ON_ERROR, T("On burst error")},
                                   {AUDIT_ON_WARNING, T("On burst warning or error")}};
constexpr NamedValue kSizes[] = {{1, T("Too long, too short")}, {0, T("Wrong size")}};
constexpr NamedValue kLogPlaces[] = {{0, T("File")}, {1, T("Memory")}};
constexpr NamedValue kFolders[] = {{1, T("Map's folder")}, {0, T("Custom")}};
enum LogName : qint64 { kDefaultName, kUniqueName, kCustomName };
constexpr NamedValue kLogNames[] = {
    {kDefaultName, T("Default")}, {kUniqueName, T("Unique")}, {kCustomName, T("Custom")}};
constexpr NamedValue kTraceNames[] = {{1, T("Default")}, {0, T("Custom")}};
constexpr NamedValue kCreateOrAppend[] = {{0, T("Create")}, {1, T("Append")}};
constexpr qint64 kNoTrace = 0;
constexpr NamedValue kInputTraces[] = {
    {TRACE_ALL, T("All")}, {TRACE_ONE_CARD, T("One card")}, {TRACE_RANGE, T("Range")}, {kNoTrace, T("Off")}};
constexpr NamedValue kRuleTraces[] = {{TRACE_ALL, T("All")}, {TRACE_ONE_CARD, T("One card")}, {kNoTrace, T("Off")}};
constexpr qint64 kInFiles = 3;  ///< whichever names the files have
constexpr NamedValue kWorkPlaces[] = {{WORK_IN_MEMORY, T("Memory")}, {kInFiles, T("File")}};
constexpr NamedValue kWorkNames[] = {{WORK_FILES_OF_MAP, T("Map's name")}, {WORK_FILES_UNIQUE, T("Unique")}};
constexpr NamedValue kDeleteOrCreate[] = {{1, T("Delete")}, {0, T("Create")}};
constexpr NamedValue kCenturies[] = {{1, T("Sliding")}, {0, T("Current")}};
constexpr NamedValue kValidations[] = {{0, T("Standard")}, {1, T("Custom")}};
constexpr NamedValue kStops[] = {{1, T("Stop")}, {0, T("Continue")}};
constexpr NamedValue kChecks[] = {{0, T("Validate")}, {1, T("Ignore")}};
constexpr NamedValue kRestrictions[] = {{0, T("Validate")}, {1, T("Ignore")}, {2, T("Ignore without warnings")}};
constexpr NamedValue kWarnings[] = {{1, T("Every")}, {0, T("Custom")}};
enum WarningAction : qint64 { kWarn, kIgnore, kFail };
constexpr NamedValue kWarningActions[] = {{kWarn, T("Warn")}, {kIgnore, T("Ignore")}, {kFail, T("Fail")}};
constexpr NamedValue kFallbacks[] = {{1, T("Substitute")}, {0, T("Skip")}};

// ------ Plain fields

constexpr Row Heading(const char* path, const char* label) {
    return {.path = path, .label = label, .help = nullptr};
}

template <auto Field>
constexpr Row Bound(Row row) {
    row.get = [](const Options& options) { return QVariant(qint64(options.numbers.*Field)); };
    row.set = [](Options& options, const QVariant& value) {
        options.numbers.*Field = std::remove_reference_t<decltype(options.numbers.*Field)>(value.toLongLong());
    };
    return row;
}
template <auto Field>
constexpr Row Choice(const char* path, const char* label, const char* help, std::span<const NamedValue> choices) {
    return Bound<Field>(
        {.path = path, .label = label, .help = help, .editor = SettingEditor::Choice, .choices = choices});
}
template <auto Field>
constexpr Row Number(const char* path, const char* label, const char* help, qint64 least = 0, qint64 most = 65535) {
    return Bound<Field>(
        {.path = path, .label = label, .help = help, .editor = SettingEditor::Number, .least = least, .most = most});
}
constexpr Row ShownIf(Row row, bool (*isShown)(const Options&)) {
    row.isShown = isShown;
    return row;
}
/// Only while the number has this value.
template <auto Field, auto Value>
bool Is(const Options& options) {
    return options.numbers.*Field == Value;
}

// ------ Folder and name of log, trace and work files

QString Told(const char* what) {
    return table::Translated(what);
}

/// Folder and name share one field.
QString TooLong(const QString& path) {
    return WhyNotStored(path, EXEOPTS_TEXT_SIZE - 1);
}

/// Where no name is typed, the whole text is the folder, also without a separator at its end.
template <auto Path, auto IsMapFolder>
SettingPath PartsOf(const Options& options) {
    const EXEOPTS& numbers = options.numbers;
    const bool isMapFolder = numbers.*IsMapFolder;
    bool hasName = false;
    if constexpr (Path == &Options::auditPath) hasName = !numbers.bUniqueLog && !numbers.bDefaultAuditFileName;
    if constexpr (Path == &Options::tracePath) hasName = !numbers.bDefaultTraceFileName;
    return isMapFolder || hasName ? SettingPath::Of(options.*Path, isMapFolder) : SettingPath{options.*Path, {}};
}

template <auto Path, auto IsMapFolder>
constexpr std::array<Row, 2> Folder(const char* path, const char* custom, bool (*isShown)(const Options&)) {
    Row where{.path = path,
              .label = T("Folder"),
              .help = T("The map's folder is that of the compiled map."),
              .editor = SettingEditor::Choice,
              .choices = kFolders};
    where.get = [](const Options& options) { return QVariant(qint64(options.numbers.*IsMapFolder)); };
    where.set = [](Options& options, const QVariant& value) {
        SettingPath parts = PartsOf<Path, IsMapFolder>(options);
        options.numbers.*IsMapFolder = value.toInt();
        if (value.toInt()) parts.SetFolder({});
        options.*Path = parts.Text();
    };
    where.isShown = isShown;
    Row which{.path = custom,
              .label = T("Custom folder"),
              .help = T("Seen from the folder of the compiled map; %NAME% is a resource name."),
              .editor = SettingEditor::Folder};
    which.get = [](const Options& options) { return QVariant(PartsOf<Path, IsMapFolder>(options).folder); };
    which.set = [](Options& options, const QVariant& value) {
        SettingPath parts = PartsOf<Path, IsMapFolder>(options);
        parts.SetFolder(value.toString());
        options.*Path = parts.Text();
    };
    which.isShown = [](const Options& options) { return !(options.numbers.*IsMapFolder); };
    which.problem = [](const Options& options) {
        return PartsOf<Path, IsMapFolder>(options).folder.isEmpty() ? Told(T("A folder is missing."))
                                                                    : TooLong(options.*Path);
    };
    return {where, which};
}

template <auto Path, auto IsMapFolder>
constexpr Row CustomName(const char* path, bool (*isShown)(const Options&)) {
    Row row{.path = path, .label = T("Custom name"), .help = T("Without a folder."), .editor = SettingEditor::Text};
    row.get = [](const Options& options) { return QVariant(PartsOf<Path, IsMapFolder>(options).name); };
    row.set = [](Options& options, const QVariant& value) {
        SettingPath parts = PartsOf<Path, IsMapFolder>(options);
        parts.SetName(value.toString());
        options.*Path = parts.Text();
    };
    row.isShown = isShown;
    row.problem = [](const Options& options) {
        return PartsOf<Path, IsMapFolder>(options).name.isEmpty() ? Told(T("A file name is missing."))
                                                                  : TooLong(options.*Path);
    };
    return row;
}

/// A name can stand behind the folder, or no longer stands there. Before the choice is stored.
template <auto Path, auto IsMapFolder>
void ChangeName(Options& options, bool isTyped) {
    SettingPath parts = PartsOf<Path, IsMapFolder>(options);
    parts.SetFolder(parts.folder);
    if (!isTyped) parts.SetName({});
    options.*Path = parts.Text();
}

// ------ Audit log

constexpr Row BurstData() {
    Row row{.path = "audit/burst/data",
            .label = T("Data"),
            .help = T("Whether the log lists the objects of a burst."),
            .editor = SettingEditor::Choice,
            .choices = kOfBurst};
    row.get = [](const Options& options) { return QVariant(qint64(options.numbers.dwDataLog & DATA_AUDIT)); };
    row.set = [](Options& options, const QVariant& value) {
        const uint32_t kept = value.toUInt() == AUDIT_NEVER ? 0 : options.numbers.dwDataLog & DATA_AUDIT_EXACT_SIZES;
        options.numbers.dwDataLog = value.toUInt() | kept;
    };
    return row;
}

constexpr Row ExactSizes() {
    Row row{.path = "audit/burst/data/sizes",
            .label = T("Sizes"),
            .help = T("Whether the log tells if an object was too long or too short."),
            .editor = SettingEditor::Choice,
            .choices = kSizes};
    row.get = [](const Options& options) {
        return QVariant(qint64((options.numbers.dwDataLog & DATA_AUDIT_EXACT_SIZES) != 0));
    };
    row.set = [](Options& options, const QVariant& value) {
        const uint32_t data = options.numbers.dwDataLog & DATA_AUDIT;
        options.numbers.dwDataLog = value.toInt() ? data | DATA_AUDIT_EXACT_SIZES : data;
    };
    row.isShown = [](const Options& options) { return (options.numbers.dwDataLog & DATA_AUDIT) != AUDIT_NEVER; };
    return row;
}

qint64 LogNameOf(const Options& options) {
    if (options.numbers.bUniqueLog) return kUniqueName;
    return options.numbers.bDefaultAuditFileName ? kDefaultName : kCustomName;
}

constexpr Row AuditName() {
    Row row{.path = "audit/location/name",
            .label = T("File name"),
            .help = T("The default name is that of the map, with the ending .log."),
            .editor = SettingEditor::Choice,
            .choices = kLogNames};
    row.get = [](const Options& options) { return QVariant(LogNameOf(options)); };
    row.set = [](Options& options, const QVariant& value) {
        ChangeName<&Options::auditPath, &EXEOPTS::bUseQMCforAudit>(options, value.toLongLong() == kCustomName);
        options.numbers.bUniqueLog = value.toLongLong() == kUniqueName;
        if (options.numbers.bUniqueLog) options.numbers.bAppendLog = 0;
        options.numbers.bDefaultAuditFileName = value.toLongLong() != kCustomName;
    };
    row.isShown = Is<&EXEOPTS::bMemoryLog, 0>;
    return row;
}

constexpr Row kAudit[] = {
    Heading("audit", T("Audit log")),
    Choice<&EXEOPTS::bAuditOn>("audit/switch", T("Switch"), T("Whether a run writes an audit log."), kSwitch),
    Heading("audit/burst", T("Bursts")),
    BurstData(),
    ExactSizes(),
    Choice<&EXEOPTS::dwBurstAudit>("audit/burst/execution", T("Execution"),
                                   T("Whether the log tells how each burst ended."), kOfBurst),
    Choice<&EXEOPTS::dwAuditLog>("audit/summary", T("Summary"), T("Whether the log tells how the run ended."), kOfMap),
};
constexpr Row kAuditOfSettings[] = {
    Heading("audit/settings", T("Settings")),
    Choice<&EXEOPTS::dwCSAudit>("audit/settings/cards", T("Cards"), T("Whether the log lists the cards' settings."),
                                kOfMap),
    Choice<&EXEOPTS::dwMSAudit>("audit/settings/map", T("Map"), T("Whether the log lists the map's settings."), kOfMap),
};
constexpr Row kAuditLocation[] = {
    Choice<&EXEOPTS::bMemoryLog>("audit/location", T("Location"),
                                 T("In memory, the log goes to the program that runs the map."), kLogPlaces),
    ShownIf(Choice<&EXEOPTS::bMemoryActionSized>("audit/location/sized", T("Length in front"),
                                                 T("Whether the log in memory begins with its length."), kSwitch),
            Is<&EXEOPTS::bMemoryLog, 1>),
};
constexpr auto kAuditFolder = Folder<&Options::auditPath, &EXEOPTS::bUseQMCforAudit>(
    "audit/location/folder", "audit/location/folder/custom", Is<&EXEOPTS::bMemoryLog, 0>);
constexpr Row kAuditFile[] = {
    AuditName(),
    ShownIf(Choice<&EXEOPTS::bAppendLog>("audit/location/name/action", T("Action"),
                                         T("Whether a log that is there goes on or begins anew."), kCreateOrAppend),
            Is<&EXEOPTS::bUniqueLog, 0>),
    CustomName<&Options::auditPath, &EXEOPTS::bUseQMCforAudit>(
        "audit/location/name/custom", [](const Options& options) { return LogNameOf(options) == kCustomName; }),
};

// ------ Trace

constexpr int kRulesHalf = 16;  ///< of dwTraceFlags
constexpr uint32_t kHalf = 0xFFFF;

template <auto Switch, auto Card, int Shift>
constexpr Row Traced(const char* path, const char* label, const char* help, std::span<const NamedValue> choices) {
    Row row{.path = path, .label = label, .help = help, .editor = SettingEditor::Choice, .choices = choices};
    row.get = [](const Options& options) {
        return QVariant(options.numbers.*Switch ? qint64(options.numbers.dwTraceFlags >> Shift & kHalf) : kNoTrace);
    };
    row.set = [](Options& options, const QVariant& value) {
        const uint32_t kind = value.toUInt();
        options.numbers.*Switch = kind != kNoTrace;
        options.numbers.*Card = kind == TRACE_ONE_CARD || kind == kNoTrace;
        if (kind != kNoTrace)
            options.numbers.dwTraceFlags = (options.numbers.dwTraceFlags & ~(kHalf << Shift)) | kind << Shift;
    };
    return row;
}
template <auto Switch, int Shift, uint32_t Kind>
bool IsTraced(const Options& options) {
    return options.numbers.*Switch && (options.numbers.dwTraceFlags >> Shift & kHalf) == Kind;
}

constexpr Row TraceName() {
    Row row = Choice<&EXEOPTS::bDefaultTraceFileName>(
        "trace/name", T("File name"), T("The default name is that of the map, with the ending .qtr."), kTraceNames);
    row.set = [](Options& options, const QVariant& value) {
        ChangeName<&Options::tracePath, &EXEOPTS::bUseQMCforTrace>(options, !value.toBool());
        options.numbers.bDefaultTraceFileName = value.toInt();
    };
    return row;
}

constexpr Row TraceSwitch() {
    Row row = Choice<&EXEOPTS::bTraceOn>("trace/switch", T("Switch"),
                                         T("Whether a run writes a trace of what it does."), kSwitch);
    row.remark = [](const Options& options) {
        const EXEOPTS& numbers = options.numbers;
        const bool isEmpty = numbers.bTraceOn && !numbers.bTraceIn && !numbers.bTraceOut && !numbers.bCardSummary;
        return isEmpty ? Told(T("Nothing is traced: input, rules and summary are off.")) : QString();
    };
    return row;
}

constexpr qint64 kMostObjects = 0x7FFFFFFF;

constexpr Row kTrace[] = {
    Heading("trace", T("Trace")),
    TraceSwitch(),
};
constexpr auto kTraceFolder =
    Folder<&Options::tracePath, &EXEOPTS::bUseQMCforTrace>("trace/folder", "trace/folder/custom", nullptr);
constexpr Row kTraceContents[] = {
    TraceName(),
    CustomName<&Options::tracePath, &EXEOPTS::bUseQMCforTrace>("trace/name/custom",
                                                               Is<&EXEOPTS::bDefaultTraceFileName, 0>),
    Traced<&EXEOPTS::bTraceIn, &EXEOPTS::wTraceICardNo, 0>(
        "trace/input", T("Input"), T("Of which input objects the trace tells how they were read."), kInputTraces),
    ShownIf(Number<&EXEOPTS::wTraceICardNo>("trace/input/card", T("Card"), T("The card's number, from 1."), 1),
            IsTraced<&EXEOPTS::bTraceIn, 0, TRACE_ONE_CARD>),
    ShownIf(Number<&EXEOPTS::dwTraceInStart>("trace/input/from", T("From object"), nullptr, 0, kMostObjects),
            IsTraced<&EXEOPTS::bTraceIn, 0, TRACE_RANGE>),
    ShownIf(Number<&EXEOPTS::dwTraceInEnd>("trace/input/to", T("To object"), nullptr, 0, kMostObjects),
            IsTraced<&EXEOPTS::bTraceIn, 0, TRACE_RANGE>),
    Traced<&EXEOPTS::bTraceOut, &EXEOPTS::wTraceOCardNo, kRulesHalf>(
        "trace/rules", T("Rules"), T("Of which output cards the trace tells how their rules were evaluated."),
        kRuleTraces),
    ShownIf(Number<&EXEOPTS::wTraceOCardNo>("trace/rules/card", T("Card"), T("The card's number, from 1."), 1),
            IsTraced<&EXEOPTS::bTraceOut, kRulesHalf, TRACE_ONE_CARD>),
    Choice<&EXEOPTS::bCardSummary>("trace/summary", T("Summary"), T("Whether the trace ends with a line a card."),
                                   kSwitch),
};

// ------ Work space

constexpr Row WorkPlace() {
    Row row{.path = "work",
            .label = T("Work space"),
            .help = T("Where objects lie that do not fit into the pages."),
            .editor = SettingEditor::Choice,
            .choices = kWorkPlaces};
    row.get = [](const Options& options) {
        return QVariant(options.numbers.nWorkFileType == WORK_IN_MEMORY ? qint64(WORK_IN_MEMORY) : kInFiles);
    };
    row.set = [](Options& options, const QVariant& value) {
        int32_t& type = options.numbers.nWorkFileType;
        if (value.toLongLong() == WORK_IN_MEMORY)
            type = WORK_IN_MEMORY;
        else if (type == WORK_IN_MEMORY)
            type = WORK_FILES_OF_MAP;
    };
    return row;
}
bool IsInFiles(const Options& options) {
    return options.numbers.nWorkFileType != WORK_IN_MEMORY;
}

constexpr Row kWork[] = {
    WorkPlace(),
    Number<&EXEOPTS::wPageSizeInK>("work/size", T("Page size"), T("In KiB."), 1),
    Number<&EXEOPTS::wPageCount>("work/count", T("Pages"), T("How many of them lie in memory."), 1),
};
constexpr auto kWorkFolder =
    Folder<&Options::workFolder, &EXEOPTS::bUseQMCforWork>("work/folder", "work/folder/custom", IsInFiles);
constexpr Row kWorkFiles[] = {
    ShownIf(Choice<&EXEOPTS::nWorkFileType>("work/names", T("File names"),
                                            T("Unique ones let several runs of a map work side by side."), kWorkNames),
            IsInFiles),
    ShownIf(Choice<&EXEOPTS::bDeleteWorkFiles>("work/names/action", T("After the run"),
                                               T("Whether work files are deleted or stay for the next run."),
                                               kDeleteOrCreate),
            Is<&EXEOPTS::nWorkFileType, int32_t(WORK_FILES_OF_MAP)>),
};

// ------ Century, validation, retry

bool HasCentury(const Options& options) {
    return options.numbers.bCenturySwitch != 0;
}
bool HasOwnValidation(const Options& options) {
    return options.numbers.bCustomValidation != 0;
}

constexpr Row kChecksOfRuns[] = {
    Choice<&EXEOPTS::bCenturySwitch>("century", T("Century"), T("Of years that have two digits."), kCenturies),
    ShownIf(Number<&EXEOPTS::wDateResolution>("century/first", T("First year"),
                                              T("The hundred years that two digits stand for begin here.")),
            HasCentury),
    Choice<&EXEOPTS::bCustomValidation>("validation", T("Validation"), T("What is wrong in an input."), kValidations),
    ShownIf(Choice<&EXEOPTS::bStopOnFirstError>("validation/stop", T("On an error"), nullptr, kStops),
            HasOwnValidation),
    ShownIf(Choice<&EXEOPTS::nRestrictions>("validation/restrictions", T("Restrictions"),
                                            T("Values that the type does not allow."), kRestrictions),
            HasOwnValidation),
    ShownIf(Choice<&EXEOPTS::bOmitSize>("validation/size", T("Size"), T("Objects that are too long or too short."),
                                        kChecks),
            HasOwnValidation),
    ShownIf(Choice<&EXEOPTS::bOmitPresentation>("validation/presentation", T("Presentation"),
                                                T("Values that are not of the type's form."), kChecks),
            HasOwnValidation),
    Choice<&EXEOPTS::bMapRetry>("retry", T("Retry"), T("Whether files that are in use are tried again."), kSwitch),
    Number<&EXEOPTS::wRetryCount>("retry/attempts", T("Attempts"), nullptr),
    Number<&EXEOPTS::wRetryInterval>("retry/interval", T("Seconds between"), nullptr),
};

// ------ Warnings: a bit makes the run fail, the one 16 places up ignores the warning

constexpr uint32_t kAllWarnings = 0xFF;
constexpr int kIgnored = 16;

/// A settings file has the rows that are hidden, too: those set nothing, as they say the same in other words.
template <uint32_t Kinds>
constexpr Row Warning(const char* path, const char* label) {
    constexpr bool kIsEvery = Kinds == kAllWarnings;
    Row row{.path = path, .label = label, .help = nullptr, .editor = SettingEditor::Choice, .choices = kWarningActions};
    row.get = [](const Options& options) {
        const uint32_t flags = options.numbers.dwFailFlags;
        return QVariant(qint64(flags & Kinds ? kFail : flags & Kinds << kIgnored ? kIgnore : kWarn));
    };
    row.isShown = [](const Options& options) { return (options.numbers.bEveryMapWarning != 0) == kIsEvery; };
    row.set = [](Options& options, const QVariant& value) {
        if ((options.numbers.bEveryMapWarning != 0) != kIsEvery) return;
        uint32_t& flags = options.numbers.dwFailFlags;
        flags &= ~(Kinds | Kinds << kIgnored);
        if (value.toLongLong() == kFail) flags |= Kinds;
        if (value.toLongLong() == kIgnore) flags |= Kinds << kIgnored;
    };
    return row;
}
constexpr Row Warnings() {
    Row row = Choice<&EXEOPTS::bEveryMapWarning>("warnings", T("Warnings"),
                                                 T("Every warning alike, or each kind for itself."), kWarnings);
    row.set = [](Options& options, const QVariant& value) {
        options.numbers.bEveryMapWarning = value.toInt();
        options.numbers.dwFailFlags = 0;
    };
    return row;
}

constexpr Row kWarningKinds[] = {
    Warnings(),
    Warning<kAllWarnings>("warnings/every", T("Action")),
    Warning<0x01>("warnings/outputInvalid", T("An output was invalid")),
    Warning<0x02>("warnings/pages", T("Page use count error")),
    Warning<0x04>("warnings/inputUnknown", T("Input valid, but unknown data found")),
    Warning<0x08>("warnings/outputType", T("Output type in error")),
    Warning<0x10>("warnings/outputErrors", T("Output type contains errors")),
    Warning<0x20>("warnings/inputErrors", T("Input type contains errors")),
    Warning<0x40>("warnings/outputUnknown", T("Output valid, but unknown data found")),
    Warning<0x80>("warnings/tooFewPages", T("Too few pages requested, more allocated")),
};

constexpr Row kCodePage[] = {
    Choice<&EXEOPTS::byCPSubstitute>("codePage", T("Missing characters"),
                                     T("What a code page lacks is substituted or skipped."), kFallbacks),
};

#undef T

QList<Row> TableOf(MapRowsAsked asked) {
    QList<Row> table;
    const auto add = [&table](std::span<const Row> rows) {
        for (const Row& row : rows) table.append(row);
    };
    add(kAudit);
    if (asked.auditOfSettings) add(kAuditOfSettings);
    for (const std::span<const Row> rows :
         {std::span<const Row>(kAuditLocation), std::span<const Row>(kAuditFolder), std::span<const Row>(kAuditFile),
          std::span<const Row>(kTrace), std::span<const Row>(kTraceFolder), std::span<const Row>(kTraceContents),
          std::span<const Row>(kWork), std::span<const Row>(kWorkFolder), std::span<const Row>(kWorkFiles),
          std::span<const Row>(kChecksOfRuns), std::span<const Row>(kWarningKinds)})
        add(rows);
    if (asked.codePage) add(kCodePage);
    return table;
}

std::span<const Row> Span(const QList<Row>& table) {
    return {table.constData(), size_t(table.size())};
}

}  // namespace

QList<SettingRow> MapSettingRows(CDGExecOptions& options, MapRowsAsked asked) {
    return RowsOf<Options>(Span(TableOf(asked)), options);
}
QList<SettingRow> MapSettingRows(const CDGExecOptions& options, MapRowsAsked asked) {
    return RowsOf<Options>(Span(TableOf(asked)), options);
}

SettingTexts WriteMapSettings(const CDGExecOptions& options) {
    return WriteTexts<Options>(Span(TableOf({})), options);
}
void ReadMapSettings(const SettingTexts& texts, CDGExecOptions& options) {
    ReadTexts<Options>(Span(TableOf({})), texts, options);
}

}  // namespace weft::designer
