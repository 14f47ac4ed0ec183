#include "maprun/audit_log.h"

#include <string>
#include <utility>

#include "formats/adapters.h"
#include "formats/run_codes.h"
#include "host/append_file.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/product.h"
#include "host/texts.h"
#include "maprun/host_calls.h"
#include "maprun/outcome.h"
#include "maprun/run_files.h"
#include "maprun/run_names.h"
#include "maprun/settlement.h"

namespace weft::maprun {
namespace {

constexpr size_t kLongestMessage = 60;

/// How a run or burst went, as the settings of the log's parts see it.
enum class Grade { Clean, Warning, Error };
Grade GradeOf(const Outcome& outcome) {
    return !outcome.succeeded ? Grade::Error : outcome.code != 0 ? Grade::Warning : Grade::Clean;
}

constexpr std::string_view kEnd = "\r\n</MapAudit>\r\n";

bool IsWanted(uint32_t kind, Grade grade) {
    return kind == AUDIT_ALWAYS || (kind == AUDIT_ON_ERROR && grade == Grade::Error) ||
           (kind == AUDIT_ON_WARNING && grade != Grade::Clean);
}

/// A value from outside, which must not be taken for a part of the log.
std::string Escaped(std::string_view value, bool isAttribute = false) {
    constexpr std::string_view kLineEnds = "\t\r\n";
    const std::string valid = IsUtf8(value) ? std::string() : ToUtf8(ToUtf16(value));
    std::string text;
    for (const char c : valid.empty() ? value : std::string_view(valid)) {
        if (c == '&') {
            text += "&amp;";
        } else if (c == '<') {
            text += "&lt;";
        } else if (c == '>' && text.ends_with("]]")) {
            text += "&gt;";
        } else if (c == '"' && isAttribute) {
            text += "&quot;";
        } else if (static_cast<unsigned char>(c) < ' ' && kLineEnds.find(c) == kLineEnds.npos) {
            text += '?';
        } else {
            text += c;
        }
    }
    return text;
}

/// Seconds with four decimals.
std::string Seconds(int64_t nanoseconds) {
    constexpr int64_t kUnit = 100'000, kUnitsPerSecond = 10'000;
    const int64_t units = nanoseconds / kUnit;
    return FormatTemplate("%d.%04d", units / kUnitsPerSecond, units % kUnitsPerSecond);
}

std::string Date(int64_t time) {
    constexpr const char* kMonths[] = {"January", "February", "March",     "April",   "May",      "June",
                                       "July",    "August",   "September", "October", "November", "December"};
    const CalendarTime local = LocalTime(time);
    return FormatTemplate("%02d:%02d:%02d %s %d, %d", local.hour, local.minute, local.second, kMonths[local.month - 1],
                          local.day, local.year);
}

/// Never with a password.
std::string Resource(const RunCard& card) {
    const DataPlace place = PlaceOfData(card.adapter);
    if (place == DataPlace::Memory || place == DataPlace::Stream || place == DataPlace::Nowhere) return {};
    if (card.IsFile()) return card.text;
    return GetAdptMaskedCmd(card.database.empty() ? card.text : card.database);
}

/// A file as settings describe it: they have chosen its folder and name, or left them to the map.
struct LogPlace {
    const char *folderType, *nameType;
    std::string_view folder, name;
};
LogPlace PlaceOf(const MapRun& map, std::string_view file, bool hasDefaultName) {
    const PathParts<std::string_view> parts = SplitPath(file);
    std::string_view folder = parts.folder;
    if (folder.size() > 1) folder.remove_suffix(1);
    return {folder == map.folder ? "Map" : "Custom", hasDefaultName ? "Default" : "Custom", folder, parts.Name()};
}

void ExamineFile(RunCard& card) {
    uint64_t& bytes = card.reportedBytes;
    if (card.adapterReturn != 0) {
        card.time = 0;
        bytes = 0;
        if (card.input || card.message.empty())
            card.message = Text(card.input ? "SourceNotAvailable" : "TargetNotAvailable");
        return;
    }
    std::optional<FileInfo> file;
    if (card.followed && card.followed->IsTaken()) {
        file = FileInfo{.size = card.followed->State().size, .modified = card.followed->State().modified};
    } else {
        file = GetFileInfo(card.text);
    }
    const bool mayBeMissing = !card.input && card.success != OnSuccess::Keep;
    if (file) card.time = file->modified;
    if (card.input) bytes = file ? file->size : 0;
    if (!file && !mayBeMissing) {
        card.time = 0;
        card.adapterReturn = -1;
    }
    card.message = card.adapterReturn == 0 ? Text(card.input ? "DataReadSuccessfully" : "DataWrittenSuccessfully")
                                           : Text(card.input ? "SourceNotAvailable" : "TargetNotAvailable");
}

}  // namespace

bool AuditLog::Begin() {
    if (!file_.Open()) return false;
    map_.audit = this;
    Print("<MapAudit StartTime=\"%s\">\r\n\r\n<Platform>%s - Version %s</Platform>\r\n", Date(NanosecondsSince1970()),
          call_.platform, kProductLabel);
    lastBurstEnd_ = map_.started;
    BeginBurst();
    return true;
}

// ------------------------------------------------------------------------------------------------------------- bursts

void AuditLog::OpenBurst() {
    inBurst_ = true;
    burstAt_ = file_.Position();
    Print("\r\n<Burst count=\"%d\">\r\n", map_.bursts.count + 1);
    burstDataAt_ = file_.Position();
}

void AuditLog::CloseBurst() {
    if (inBurst_) Put("\r\n</Burst>\r\n");
    inBurst_ = false;
}

void AuditLog::EndBurst(uint16_t code) {
    if (!WantsBursts()) return;
    if (!inBurst_) OpenBurst();
    const int64_t now = SteadyNanoseconds(), elapsed = now - std::exchange(lastBurstEnd_, now);
    const Grade grade = GradeOf(Classify(code, map_.options.dwFailFlags));
    const bool keepsData = IsWanted(BurstData(), grade);
    const bool keepsLog = IsWanted(map_.options.dwBurstAudit, grade);
    if (!keepsData) file_.CutTo(keepsLog ? burstDataAt_ : burstAt_);
    if (!keepsData && !keepsLog) {
        inBurst_ = false;
        return;
    }
    isWorthKeeping_ = true;
    if (keepsLog) {
        Print("\r\n<ExecutionLog   burstreturn=\"%d\" ElapsedSec=\"%s\">\r\n", code, Seconds(elapsed));
        for (const RunCard& card : map_.cards) {
            if (!card.isOpened) continue;
            Print("\r\n<%s card=\"%d\"   bytes=\"%u\"   adapterreturn=\"%d\"   contentreturn=\"%d\"/>",
                  card.input ? "inputstatus   " : "outputstatus  ", card.number, card.burstBytes, card.adapterReturn,
                  card.code);
        }
        Put("\r\n\r\n</ExecutionLog>\r\n");
    }
    CloseBurst();
}

// ------------------------------------------------------------------------------------------------------------ summary

void AuditLog::WriteSummary(uint16_t code, int64_t elapsed, std::span<const RunCard> cards) {
    const Outcome outcome = Classify(code, map_.options.dwFailFlags);
    const Grade grade = GradeOf(outcome);
    const char* status = grade == Grade::Clean ? "Valid" : grade == Grade::Warning ? "Warning" : "Error";
    std::string message(CutText(ReturnText(code), kLongestMessage));
    if (code == kMapFailFunction && map_.failText.lpszText)
        message.append(":").append(map_.failText.lpszText, map_.failText.dwLength);
    Print(
        "\r\n<ExecutionSummary MapStatus=\"%s\" mapreturn=\"%d\" ElapsedSec=\"%s\" "
        "BurstRestartCount=\"%d\">\r\n   <Message>%s</Message>\r\n   <CommandLine>%s</CommandLine>\r\n",
        status, outcome.code, Seconds(elapsed), map_.bursts.restarts, Escaped(message), Escaped(map_.commandText));
    if (map_.status.dwObjectsFound != 0 || map_.status.dwObjectsBuilt != 0)
        Print("   <ObjectsFound>%u</ObjectsFound>\r\n   <ObjectsBuilt>%u</ObjectsBuilt>\r\n",
              map_.status.dwObjectsFound, map_.status.dwObjectsBuilt);
    for (const std::string& remark : map_.remarks.Lines()) Print("   <Remark>%s</Remark>\r\n", Escaped(remark));
    for (const std::string& fault : map_.invalid.Lines()) Print("   <Remark>%s</Remark>\r\n", Escaped(fault));
    for (const RunCard& card : cards)
        if (card.isOpened) WriteCardReport(card);
    WriteWorkArea();
    Put("\r\n</ExecutionSummary>\r\n");
}

void AuditLog::ExamineCards(MapRun& map) {
    for (RunCard& card : map.cards) {
        if (!card.isOpened) continue;
        card.reportedBytes = card.bytes;
        if (card.IsFile()) {
            ExamineFile(card);
        } else if (card.memory) {
            card.message = Text(card.input ? "DataRetrievedSuccessfully" : "DataPutSuccessfully");
            card.reportedBytes = card.memory->Data().size();
        } else if (card.adapterReturn == 0 && card.message.empty()) {
            card.message = Text("AdptSuccess");
        }
    }
}

void AuditLog::WriteCardReport(const RunCard& card) {
    const char* element = card.input ? "SourceReport" : "TargetReport";
    Print(
        "\r\n<%s   card=\"%d\"   adapter=\"%s\"   bytes=\"%u\"   adapterreturn=\"%d\">\r\n"
        "   <Message>%s</Message>",
        element, card.number, GetAdptString(card.adapter, AdapterText::LogName), card.reportedBytes, card.adapterReturn,
        Escaped(card.message));
    if (const std::string resource = Resource(card); !resource.empty())
        Print("\r\n   <Settings>%s</Settings>", Escaped(resource));
    if (card.adapterReturn >= 0) Print("\r\n   <TimeStamp>%s</TimeStamp>", Date(card.time));
    Print("\r\n</%s>\r\n", element);
}

void AuditLog::WriteWorkArea() {
    if (map_.WorksInMemory()) return;
    bool isOpen = false;
    for (const RunCard& card : map_.cards) {
        const std::string name = WorkFileName(map_.workFiles, card);
        const std::optional<FileInfo> file = GetFileInfo(Exactly(name));
        if (!file) continue;
        if (!isOpen) Put("\r\n<WorkArea type=\"File\">");
        isOpen = true;
        Print("\r\n<%s card=\"%d\"   Path=\"%s\" TimeStamp=\"%s\" bytes=\"%u\"/>",
              card.input ? "inputarea " : "outputarea", card.number, Escaped(name, true), Date(file->modified),
              file->size);
    }
    if (isOpen) Put("\r\n</WorkArea>\r\n");
}

// ----------------------------------------------------------------------------------------------------------- settings

void AuditLog::WriteMapSettings() {
    const EXEOPTS& options = map_.options;
    Put("\r\n<MapSettings>\r\n\r\n");
    WriteAuditSettings();
    WriteTraceSettings();
    WriteWorkSpaceSettings();

    const auto writeSwitch = [this](const char* element, bool isOn, const std::string& content) {
        Print("<%s switch=\"%s\">%s</%s>\r\n\r\n", element, isOn ? "ON" : "OFF", isOn ? content : "", element);
    };
    writeSwitch("SlidingCentury", options.wDateResolution != 0, std::to_string(options.wDateResolution));
    const auto ignored = [](int32_t isIgnored) { return isIgnored ? "Ignore" : "Validate"; };
    writeSwitch("CustomValidation", options.bCustomValidation != 0,
                FormatTemplate("\r\n   <OnValidationError>%s</OnValidationError>\r\n   <RestrictionError>%s"
                               "</RestrictionError>\r\n   <SizeError>%s</SizeError>\r\n   <PresentationError>%s"
                               "</PresentationError>\r\n",
                               options.bStopOnFirstError ? "Stop" : "Continue", ignored(options.nRestrictions == 1),
                               ignored(options.bOmitSize), ignored(options.bOmitPresentation)));
    writeSwitch("Retry", options.bMapRetry != 0,
                FormatTemplate("\r\n   <MaxAttempts>%d</MaxAttempts>\r\n   <Interval>%d</Interval>\r\n",
                               map_.retry.attempts, map_.retry.interval));
    writeSwitch("BurstRestart", options.bBurstRestart != 0,
                options.wBurstErrorLimit == 0 ? "S" : std::to_string(options.wBurstErrorLimit - 1));
    WriteWarningSettings();
    Put("</MapSettings>\r\n");
}

void AuditLog::WriteAuditSettings() {
    constexpr const char* kKinds[] = {"Never", "Always", "OnError", "OnWarningOrError"};
    constexpr const char* kBurstKinds[] = {"Never", "Always", "OnBurstError", "OnBurstWarningOrError"};
    constexpr uint32_t kKindBits = 3;
    const EXEOPTS& options = map_.options;
    Print(
        "<MapAudit switch=\"ON\">\r\n   <Log executionsummary=\"%s\" databurst=\"%s\" "
        "databurst_sizevalidation=\"%s\" executionburst=\"%s\" mapsettings=\"%s\" "
        "datasettings=\"%s\"/>\r\n",
        kKinds[options.dwAuditLog & kKindBits], kBurstKinds[BurstData() & kKindBits],
        options.dwDataLog & DATA_AUDIT_EXACT_SIZES ? "TooLongTooShort" : "WrongSize",
        kBurstKinds[options.dwBurstAudit & kKindBits], kKinds[options.dwMSAudit & kKindBits],
        kKinds[options.dwCSAudit & kKindBits]);
    if (map_.AuditInMemory()) {
        Print("   <Location type=\"Memory\" action=\"%s\">\r\n   </Location>\r\n</MapAudit>\r\n",
              options.bMemoryActionSized ? "Sized" : "!Sized");
    } else {
        const LogPlace place =
            PlaceOf(map_, map_.auditFile, options.bUniqueLog || map_.auditFile.ends_with(map_.name + ".log"));
        Print(
            "   <Location type=\"File\" action=\"%s\">\r\n      <Directory type=\"%s\">%s</Directory>\r\n"
            "      <FileName type=\"%s\" prefix=\"%s\">%s</FileName>\r\n   </Location>\r\n"
            "</MapAudit>\r\n\r\n",
            options.bAppendLog ? "Append" : "Create", place.folderType, Escaped(place.folder), place.nameType,
            options.bUniqueLog ? "Unique" : "MapName", Escaped(place.name));
    }
}

void AuditLog::WriteTraceSettings() {
    const EXEOPTS& options = map_.options;
    if (!options.bTraceOn) return Put("<MapTrace switch=\"OFF\"></MapTrace>\r\n\r\n");
    const LogPlace place = PlaceOf(map_, map_.traceFile, map_.traceFile.ends_with(map_.name + ".qtr"));
    Print(
        "<MapTrace switch=\"ON\">\r\n   <Location type=\"File\">\r\n"
        "      <Directory type=\"%s\">%s</Directory>\r\n      <FileName type=\"%s\">%s</FileName>\r\n"
        "   </Location>\r\n",
        place.folderType, Escaped(place.folder), place.nameType, Escaped(place.name));
    const auto detail = [this](const char* element, bool isOn, uint16_t card, uint32_t from, uint32_t to) {
        if (!isOn) return Print("   <%s switch=\"OFF\"></%s>\r\n", element, element);
        Print("   <%s switch=\"ON\">\r\n", element);
        if (card != 0) {
            Print("      <Detail type=\"Card\">\r\n         <CardNumber>%d</CardNumber>\r\n", card);
        } else if (from != 0 || to != 0) {
            Print("      <Detail type=\"Range\">\r\n         <Start>%d</Start>\r\n         <End>%d</End>\r\n", from,
                  to);
        } else {
            Put("      <Detail type=\"All\">\r\n");
        }
        Print("      </Detail>\r\n   </%s>\r\n", element);
    };
    detail("InputTrace", options.bTraceIn, options.wTraceICardNo, options.dwTraceInStart, options.dwTraceInEnd);
    detail("OutputTrace", options.bTraceOut, options.wTraceOCardNo, 0, 0);
    Print("   <SummaryTrace switch=\"%s\"></SummaryTrace>\r\n</MapTrace>\r\n\r\n", options.bCardSummary ? "ON" : "OFF");
}

void AuditLog::WriteWorkSpaceSettings() {
    const EXEOPTS& options = map_.options;
    if (map_.WorksInMemory()) {
        Put("<WorkSpace>\r\n   <Location type=\"Memory\">\r\n   </Location>\r\n");
    } else {
        const LogPlace place = PlaceOf(map_, map_.workFiles, true);
        Print(
            "<WorkSpace>\r\n   <Location type=\"File\" action=\"%s\">\r\n"
            "      <Directory type=\"%s\">%s</Directory>\r\n"
            "      <FileName type=\"Default\" prefix=\"%s\"></FileName>\r\n   </Location>\r\n",
            options.bDeleteWorkFiles ? "Delete" : "Create", place.folderType, Escaped(place.folder),
            options.nWorkFileType == WORK_FILES_UNIQUE ? "Unique" : "MapName");
    }
    Print(
        "   <Paging>\r\n      <PageSize>%d</PageSize>\r\n      <PageCount>%d</PageCount>\r\n"
        "   </Paging>\r\n</WorkSpace>\r\n\r\n",
        options.wPageSizeInK, options.wPageCount);
}

void AuditLog::WriteWarningSettings() {
    const uint32_t flags = map_.options.dwFailFlags;
    const auto actionOf = [flags](uint32_t fails) {
        return (flags & fails) == fails ? "Fail" : (flags & fails << 16) == fails << 16 ? "Ignore" : "Warn";
    };
    if (map_.options.bEveryMapWarning) {
        constexpr uint32_t kAll = 0xFF;
        return Print("<Warnings type=\"Every\" action=\"%s\"></Warnings>\r\n\r\n", actionOf(kAll));
    }
    struct Warning {
        const char* text;
        uint32_t bit;
        const char* gap;  // in front of its action
    };
    constexpr Warning kShown[] = {
        {"One or more outputs was invalid", 0x01, "   "},
        {"Page usage count error", 0x02, "      "},
        {"Input valid but unknown data found", 0x04, "   "},
        {"Output valid but unknown data found", 0x40, "   "},
        {"Output type in error", 0x08, "      "},
        {"Input type contains errors", 0x20, "      "},
        {"Output type contains errors", 0x10, "      "},
        {"Too few pages requested, more allocated", 0x80, "      "},
    };
    std::string text = "<Warnings type=\"Custom\">\r\n";
    for (const Warning& warning : kShown)
        text += FormatTemplate("   <warning>%s</warning>%s<action>%s</action>\r\n", warning.text, warning.gap,
                               actionOf(warning.bit));
    Put(text + "</Warnings>\r\n\r\n");
}

void AuditLog::WriteCardSettings() {
    Put("\r\n<DataSettings>\r\n");
    for (size_t i = 0; i < map_.cards.size(); ++i) {
        const RunCard& card = map_.cards[i];
        const CARDINFO& info = map_.cardInfo[i];
        if (card.input) {
            Print("\r\n<InputData card=\"%d\"   CardMode=\"%s\"   WorkArea=\"%s\">\r\n", card.number,
                  card.inBursts ? "Burst" : "Integral", info.byFlag & CARD_REUSE_WORK_FILE ? "Reuse" : "!Reuse");
        } else {
            Print("\r\n<OutputData card=\"%d\">\r\n", card.number);
        }
        if (card.backup != RunCard::Backup::None) {
            Print(
                "   <Backup switch=\"ON\"   when=\"%s\"   action=\"%s\">\r\n      <Path>%s</Path>\r\n"
                "   </Backup>\r\n",
                card.backup == RunCard::Backup::Always ? "Always" : "OnError", card.appendsBackup ? "Append" : "Create",
                Escaped(card.backupFile));
        } else {
            Put("   <Backup switch=\"OFF\"></Backup>\r\n");
        }
        const char* element = card.input ? "Source" : "Target";
        const uint16_t action = card.appends ? OnSuccess::Append : card.success;
        const std::string_view scope = WordOfBit(kScopeWords, card.scope);
        Print(
            "   <%s adapter=\"%s\" OnSuccess=\"%s\" OnFailure=\"%s\" Scope=\"%s\" Warnings=\"%s\">\r\n"
            "      <Resource>%s</Resource>\r\n",
            element, GetAdptString(card.adapter, AdapterText::LogName),
            card.input ? WordOfBit(kSourceActionWords, action) : WordOfBit(kTargetActionWords, action),
            card.rollback ? "Rollback" : "Commit", scope.empty() ? "Rule" : scope,
            info.bIgnoreAdapterWarnings ? "Ignore" : "Fail", Escaped(Resource(card)));
        if (card.retry.attempts != 0 && card.retry.interval != 0) {
            Print(
                "      <Retry switch=\"ON\">\r\n         <MaxAttempts>%d</MaxAttempts>\r\n"
                "         <Interval>%d</Interval>\r\n      </Retry>\r\n",
                card.retry.attempts, card.retry.interval);
        } else {
            Put("      <Retry switch=\"OFF\"></Retry>\r\n");
        }
        Print("   </%s>\r\n</%s>\r\n", element, card.input ? "InputData" : "OutputData");
    }
    Put("\r\n</DataSettings>\r\n");
}

// ---------------------------------------------------------------------------------------------------------------- end

void AuditLog::Draft(uint16_t code, int64_t elapsed) {
    const Grade grade = GradeOf(Classify(code, map_.options.dwFailFlags));
    if (map_.temporaryAudit.empty() || !IsWanted(map_.options.dwAuditLog, grade)) return;
    CloseBurst();
    draftAt_ = file_.Position();
    WriteSummary(code, elapsed, {});
    Put(kEnd);
    file_.Flush();
}

void AuditLog::Finish(uint16_t code, int64_t elapsed) {
    if (draftAt_) file_.CutTo(*draftAt_);
    CloseBurst();
    Grade grade = GradeOf(Classify(code, map_.options.dwFailFlags));
    if (grade == Grade::Clean && map_.remarks.Losses() != 0) grade = Grade::Warning;
    const auto part = [&](uint32_t kind, auto&& write) {
        if (!IsWanted(kind, grade)) return;
        isWorthKeeping_ = true;
        write();
    };
    part(map_.options.dwAuditLog, [&] { WriteSummary(code, elapsed, map_.cards); });
    part(map_.options.dwMSAudit, [&] { WriteMapSettings(); });
    part(map_.options.dwCSAudit, [&] { WriteCardSettings(); });
    Put(kEnd);
    Close();
}

void AuditLog::Close() {
    const bool isWhole = file_.Close();
    if (map_.temporaryAudit.empty()) return;
    const std::string log = std::exchange(map_.temporaryAudit, {});
    if (!isWorthKeeping_ || !isWhole) {
        RemoveExactly(log);  // the log before it stays
        return;
    }
    std::error_code error;
    if (map_.options.bAppendLog) {
        error = AppendFile(map_.auditFile, log, Durable::No);  // notes by itself what a crash would leave
    } else {
        TellPlacing(call_, map_, nullptr, false);
        error = ReplaceFile(map_.auditFile, log, Durable::No);
        if (!error) TellPlacing(call_, map_, nullptr, true);
    }
    if (error) map_.NoteTrouble(map_.auditFile, error.message() + "; the new log is in " + log);
}

}  // namespace weft::maprun
