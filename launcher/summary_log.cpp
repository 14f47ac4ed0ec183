/*
 * Writes a text log of the launcher's life: a header, the settings of the watches, how the start
 * went, runs with errors or warnings, and the figures at the end. The constructor reads which
 * sections are wanted and where the file is, saves the old file and begins a new one. Later
 * methods check their section, build their whole text in memory and pass it to Write, which
 * appends it under a lock. What concerns a run and cannot be logged, because the log is off or the
 * disk refuses, goes out as a notice instead. Fixed wording comes mostly from a text resource by
 * key, and names are forced into one line so that they cannot break the layout.
 */
#include "launcher/summary_log.h"

#include <algorithm>
#include <sstream>

#include "formats/adapters.h"
#include "formats/run_codes.h"
#include "host/clock.h"
#include "host/doubtful_files.h"
#include "host/files.h"
#include "host/immortal.h"
#include "host/lock_holders.h"
#include "host/notices.h"
#include "host/process.h"
#include "host/product.h"
#include "host/system_codepage.h"
#include "host/texts.h"
#include "maprun/maprun.h"
#include "resources/trace/trace_log.h"
#include "textcodec/bundle.h"

namespace weft::launcher {
namespace {

constexpr std::string_view kEnd = "\r\n", kTwoEnds = "\r\n\r\n";
constexpr size_t kRuleWidth = 78, kWatchRuleIndent = 6, kWatchRuleWidth = 66;

std::string Text(const std::string& key) {
    static Immortal<TextSource> texts("launchres");
    return texts->GetUtf8(key);
}

template <class... Values>
std::string Line(const std::string& key, const Values&... values) {
    return FormatTemplate(Text(key), values...).append(kEnd);
}
// Ends a paragraph: the second line end leaves an empty line after the text.
template <class... Values>
std::string LastLine(const std::string& key, const Values&... values) {
    return FormatTemplate(Text(key), values...).append(kTwoEnds);
}

std::string Rule() {
    return std::string(kRuleWidth, '=').append(kTwoEnds);
}

std::string YesOrNo(bool value) {
    return Text(value ? "LnchLogYes" : "LnchLogNo");
}
std::string None() {
    return Text("LnchLogNone");
}

/// The parts' names with their separators, without the last of them; "none" without any.
class Names {
  public:
    void Add(bool isOn, const std::string& text) {
        if (isOn) text_ += text;
    }
    // Cuts two characters, so each text added must bring its own separator of that length: "A, "
    // and "B, " give "A, B". A text without one would lose its own last characters.
    std::string Joined() const {
        constexpr size_t kSeparator = 2;
        return text_.size() < kSeparator ? None() : text_.substr(0, text_.size() - kSeparator);
    }

  private:
    std::string text_;
};

// Option texts are in the system's code page and are bounded by the field's size. They become
// UTF-8 by way of UTF-16.
std::string SystemText(const char* text) {
    return InOneLine(ToUtf8(SystemTextToUtf16(TextView(text, EXEOPTS_TEXT_SIZE))));
}

std::string CardType(uint16_t adapter) {
    // The adapter's own long name comes first. Without one, an adapter whose data is in an
    // application is called that, and the rest are unknown.
    const std::string_view name = GetAdptString(adapter, AdapterText::LongName);
    if (!name.empty()) return std::string(name);
    return PlaceOfData(adapter) == DataPlace::Application ? "Application" : Text("LnchLogUnknown");
}

/// For runs that ended before the run library had anything to say.
std::string CodeText(int32_t code) {
    constexpr size_t kSize = 256;
    char text[kSize];
    MapReturnText(code, text, kSize);
    return text;
}

// A count of 0 means no retries, whatever the interval says. Options uses this by passing 0 when
// retrying is switched off.
std::string Retries(uint32_t count, uint32_t interval) {
    return count == 0 ? None() : FormatTemplate(Text("LnchLogEverySec"), count, interval);
}

std::string Time(int64_t seconds) {
    return CalendarText(LocalTime(seconds * kNanosecondsPerSecond));
}

// ---------------------------------------------------------------------------------------------------- configuration

std::string WorkArea(const EXEOPTS& options) {
    // Work in memory leaves no files, so neither deletion nor a folder is mentioned.
    if (options.nWorkFileType == WORK_IN_MEMORY) return Text("LnchLogWorkInMem");
    std::string text = Text(options.nWorkFileType == WORK_FILES_UNIQUE ? "LnchLogWorkUnique" : "LnchLogWorkDefault");
    if (options.bDeleteWorkFiles) text += Text("LnchLogWorkDelete");
    if (*options.szWorkDir && !options.bUseQMCforWork) text += Text("LnchLogWorkIn") + SystemText(options.szWorkDir);
    return text;
}

std::string Options(const WatchDefinition& watch) {
    // Values 0 and 5 both read as highest. The remainder keeps larger values inside the table: 7
    // becomes 1, the lowest.
    constexpr const char* kPriorities[] = {"LnchLogPriHighest", "LnchLogPriLowest",    "LnchLogPriBelowNorm",
                                           "LnchLogPriNormal",  "LnchLogPriAboveNorm", "LnchLogPriHighest"};
    constexpr const char* kUnits[] = {"LnchLogHrs", "LnchLogMinutes", "LnchLogSeconds"};
    const EXEOPTS& options = watch.options;
    std::string text = Line("LnchLogPriority", Text(kPriorities[watch.priority % std::size(kPriorities)]));
    text += Line("LnchLogMapDelay", watch.startDelay == 0 ? None() : FormatTemplate("%d ms.", watch.startDelay));
    // A unit beyond the table counts as its last entry, seconds: 5 becomes 2.
    const size_t unit = std::min(static_cast<size_t>(watch.expiryUnit), std::size(kUnits) - 1);
    text += Line("LnchLogPendingExp", watch.expiry == 0 ? Text("LnchLogForEver")
                                                        : FormatTemplate("%d %s", watch.expiry, Text(kUnits[unit])));
    text += LastLine("LnchLogMapRetries", Retries(options.bMapRetry ? options.wRetryCount : 0, options.wRetryInterval));
    text += LastLine("LnchLogPaging", FormatTemplate("%d X %dK", options.wPageCount, options.wPageSizeInK));

    Names traced, ignored;
    // The single switches count only while tracing as a whole is on; otherwise the line says none,
    // even if they are set.
    traced.Add(options.bTraceOn && options.bTraceIn, Text("LnchLogTraceInput"));
    traced.Add(options.bTraceOn && options.bTraceOut, Text("LnchLogTraceOutput"));
    traced.Add(options.bTraceOn && options.bCardSummary, Text("LnchLogTraceSummary"));
    text += LastLine("LnchLogTrace", traced.Joined());
    // Custom validation is the master switch here. While it is off, the restrictions, presentation
    // and size flags have no effect on the text.
    ignored.Add(options.bCustomValidation && options.nRestrictions, Text("LnchLogIgnoreRest"));
    ignored.Add(options.bCustomValidation && options.bOmitPresentation, Text("LnchLogIgnorePres"));
    ignored.Add(options.bCustomValidation && options.bOmitSize, Text("LnchLogIgnoreSize"));
    text += Line("LnchLogValidation", ignored.Joined());
    text += LastLine("LnchLogStopOnFirst", YesOrNo(options.bCustomValidation && options.bStopOnFirstError));
    text += LastLine("LnchLogWorkArea", WorkArea(options));
    text +=
        LastLine("LnchLogMaxInst", watch.mostRuns == 0 ? Text("LnchLogAsSettings") : std::to_string(watch.mostRuns));
    text += Line("LnchLogInitHigh", watch.pendingHigh);
    return text + LastLine("LnchLogInitLow", watch.pendingLow);
}

std::string Omitted(const WatchSchedule& schedule) {
    constexpr const char* kDays[] = {"LnchLogDayMon", "LnchLogDayTue", "LnchLogDayWed", "LnchLogDayThu",
                                     "LnchLogDayFri", "LnchLogDaySat", "LnchLogDaySun"};
    constexpr unsigned kHours = 24, kNoon = 12;
    Names omitted;
    // Bit 0 of skipDays is Monday and bit 6 Sunday. In skipHours, bit 0 is the hour after midnight
    // and bit 23 the last of the day.
    for (unsigned day = 0; day < std::size(kDays); ++day) omitted.Add(schedule.skipDays >> day & 1, Text(kDays[day]));
    for (unsigned hour = 0; hour < kHours; ++hour) {
        // Turns 24 hours into 12: hour 0 shows as 12 AM, 12 as 12 PM and 13 as 1 PM.
        const unsigned shown = hour % kNoon == 0 ? kNoon : hour % kNoon;
        omitted.Add(schedule.skipHours >> hour & 1,
                    std::to_string(shown) + Text(hour < kNoon ? "LnchLogTimeAM" : "LnchLogTimePM") + ", ");
    }
    return omitted.Joined();
}

// Shows only the parts smaller than the unit, since the larger ones change from run to run. Every
// two hours with minute 5 and second 30 gives "05:30", every few minutes just the second. Other
// units and schedules that run once give an empty text.
std::string AtText(const WatchSchedule& schedule) {
    if (schedule.OnlyOnce()) return {};
    const std::string at = Text("LnchLogTimeOnThe");
    switch (schedule.unit) {
        case WatchSchedule::Unit::Days:
            return FormatTemplate("%s %02d:%02d:%02d", at, schedule.atHour, schedule.atMinute, schedule.atSecond);
        case WatchSchedule::Unit::Hours:
            return FormatTemplate("%s %02d:%02d", at, schedule.atMinute, schedule.atSecond);
        case WatchSchedule::Unit::Minutes:
            return FormatTemplate("%s %02d", at, schedule.atSecond);
        default:
            return {};
    }
}

std::string ScheduleText(const Watch& watch) {
    const WatchSchedule& schedule = watch.Definition().schedule;
    // An interval of 0 means that time does not start this watch, unless it is to run just once.
    if (schedule.interval == 0 && !schedule.OnlyOnce()) return LastLine("LnchLogTimeTrigger", None());
    // Values 0 and 3 both read as days, and the remainder below wraps larger ones: 5 becomes 0.
    constexpr const char* kUnits[] = {"LnchLogTimeDays", "LnchLogTimeMinutes", "LnchLogTimeHours", "LnchLogTimeDays",
                                      "LnchLogTimeSeconds"};
    std::string trigger = Text("LnchLogTimeOnce");
    if (!schedule.OnlyOnce()) {
        const size_t unit = static_cast<size_t>(schedule.unit) % std::size(kUnits);
        trigger = Text("LnchLogTimeEvery") + FormatTemplate("%d %s", schedule.interval, Text(kUnits[unit]));
        if (schedule.skipsIfBusy) trigger += Text("LnchLogTimeSkip");
        // How time and the other triggers combine is worth telling only when there are others.
        if (watch.HasTriggers()) trigger += Text(schedule.AllOrNone() ? "LnchLogTimeAll" : "LnchLogTimeFirst");
    }
    const std::string after =
        FormatTemplate(Text("LnchLogTimeAfter"), schedule.startHour, schedule.startMinute, schedule.startSecond);
    return Line("LnchLogTimeTrigger", trigger) + Line("LnchLogTimeTriggerStart", after, AtText(schedule)) +
           LastLine("LnchLogTimeTriggerOmit", Omitted(schedule));
}

std::string CardText(const WatchedCard& card, size_t number, const std::string& resource) {
    // Only inputs can be marked as triggers in the text; for an output the flag is not looked at.
    const char* name = !card.isInput ? "LnchLogOutOutput" : card.triggers ? "LnchLogInInputTrig" : "LnchLogInInput";
    std::string text = FormatTemplate("%s\t%s: %s%s", FormatTemplate(Text(name), number), CardType(card.adapter),
                                      InOneLine(resource), kEnd);
    text.insert(0, "\t");
    text += Line("LnchLogRollback", YesOrNo(card.rollback));
    // The same field serves both directions. The label below turns it into deletion for an input,
    // and for an output into whether it is not made.
    const std::string deleted = card.afterSuccess == AfterSuccess::Keep     ? Text("LnchLogNo")
                                : card.afterSuccess == AfterSuccess::Delete ? Text("LnchLogYes")
                                                                            : Text("LnchLogIfEmpty");
    text += Line(card.isInput ? "LnchLogDelete" : "LnchLogNotMade", deleted);
    text += card.isInput ? Line("LnchLogReuseWF", YesOrNo(card.reusesWorkFile))
                         : Line("LnchLogAppend", YesOrNo(card.appends));
    return text + LastLine("LnchLogRetries", Retries(card.retryCount, card.retryInterval));
}

std::string Audit(const EXEOPTS& options) {
    if (!options.bAuditOn) return LastLine("LnchLogAuditFile", None());
    constexpr const char* kModes[] = {"LnchLogAuditNever", "LnchLogAuditAlways", "LnchLogAuditOnError",
                                      "LnchLogAuditOnWarn"};
    // Takes the remainder by the four entries, so that a mode outside the table still finds a
    // name: 5 reads like 1.
    const auto modeOf = [&kModes](uint32_t mode) { return Text(kModes[mode % std::size(kModes)]); };
    std::string text = Line("LnchLogAuditFile", "");
    // The field holds more than the mode, so the mask must come before the lookup.
    text += Line("LnchLogBurstData", modeOf(options.dwDataLog & DATA_AUDIT));
    text += Line("LnchLogBurstExecution", modeOf(options.dwBurstAudit));
    text += Line("LnchLogSummaryExe", modeOf(options.dwAuditLog));
    text += Line("LnchLogDataSettings", modeOf(options.dwCSAudit));
    text += Line("LnchLogMapSettings", modeOf(options.dwMSAudit));
    if (options.bAppendLog) text += Line("LnchLogAuditAppend");
    if (options.bUniqueLog) text += Line("LnchLogAuditUnique");
    if (*options.szAuditDir) text += Text("LnchLogAuditIn") + SystemText(options.szAuditDir) + std::string(kEnd);
    // Lines above end with a single line end, and this one adds the empty line that closes the
    // paragraph.
    return text.append(kEnd);
}

std::string WatchText(const Watch& watch) {
    const WatchDefinition& definition = watch.Definition();
    std::string text = std::string(kWatchRuleIndent, ' ') + std::string(kWatchRuleWidth, '-') + std::string(kTwoEnds);
    text += Line("LnchLogWatch", watch.Index() + 1) + Line("LnchLogMSLFile", InOneLine(watch.SystemFile()));
    text +=
        Line("LnchLogSystem", InOneLine(watch.System())) + Line("LnchLogComponent", InOneLine(definition.component));
    text += LastLine("LnchLogMapName", InOneLine(definition.map));
    text += Options(definition) + ScheduleText(watch);
    for (size_t i = 0; i < definition.cards.size(); ++i) {
        const size_t inputs = definition.InputCount();
        const WatchedCard& card = definition.cards[i];
        // Numbers start at 1 for inputs and again for outputs, which relies on the inputs coming
        // first. With two inputs, the card at index 2 gets 3 - 2, so it is output 1.
        text += CardText(card, i < inputs ? i + 1 : i + 1 - inputs, watch.ShownCard(i, card.text));
    }
    return text + Audit(definition.options);
}

// ---------------------------------------------------------------------------------------------------------- the start

class FolderCheck {
  public:
    explicit FolderCheck(const Watch& watch) : watch_(watch) {}

    // Collects into a member, so a second call on the same object would repeat the warnings.
    // Started makes a new object for each watch.
    std::string Warnings() {
        const WatchDefinition& definition = watch_.Definition();
        const EXEOPTS& options = definition.options;
        for (const WatchedCard& card : definition.cards)
            if (IsFileAdapter(card.adapter))
                CheckFolderOf(card.text, card.isInput ? "LnchLogWarningInput" : "LnchLogWarningOutput");
        if (options.bAuditOn && !options.bUseQMCforAudit)
            CheckFolderOf(Setting(options.szAuditDir), "LnchLogWarningAudit");
        // This setting names a folder itself, so it is checked as it stands. The others may name a
        // file, and CheckFolderOf then looks at the folder around it.
        if (options.nWorkFileType != WORK_IN_MEMORY && !options.bUseQMCforWork)
            Check(Setting(options.szWorkDir), "LnchLogWarningWorkfile");
        if (options.bTraceOn && !options.bUseQMCforTrace)
            CheckFolderOf(Setting(options.szTraceDir), "LnchLogWarningTrace");
        return text_;
    }

  private:
    // A relative path counts from the folder of the map. An empty one stays empty and is not
    // checked, as it would otherwise turn into that folder.
    std::string Setting(const char* text) const {
        const std::string path = ToUtf8(SystemTextToUtf16(TextView(text, EXEOPTS_TEXT_SIZE)));
        return path.empty() ? path : AbsolutePath(path, SplitPath(std::string_view(watch_.Definition().map)).folder);
    }
    // A path that is itself a folder passes. Otherwise the part before the last name must exist:
    // for "/data/out/a.txt" that is "/data/out".
    void CheckFolderOf(const std::string& path, const char* kind) {
        if (!path.empty() && !FolderExists(path)) Check(std::string(SplitPath(std::string_view(path)).folder), kind);
    }
    void Check(const std::string& folder, const char* kind) {
        // Without a folder part there is nothing to look for, so no warning comes.
        if (folder.empty() || FolderExists(folder)) return;
        text_ +=
            Line("LnchLogUnknownPath", watch_.Index() + 1, Text(kind)) + "\t" + InOneLine(folder) + std::string(kEnd);
    }

    const Watch& watch_;
    std::string text_;
};

std::string ErrorText(const StartError& error) {
    // In the order of StartError::Kind, whose value is the index; a new kind needs its key at the
    // same position. A value past the end gets the first key, for unknown errors.
    constexpr const char* kKeys[] = {
        "LnchLogStartupUnknown",   "LnchLogStartupNoMap",     "LnchLogStartupNoDir",   "LnchLogStartupMismatch",
        "LnchLogStatupAdapInit",   "LnchLogStartupInvMSL",    "LnchLogStartupReadMSL", "LnchLogStartupOpenMSL",
        "LnchLogStartupNoSystems", "LnchLogStartupCardCount", "LnchLogStartupNoINI",   "LnchLogStartupPortTaken",
        "LnchLogStartupInUse",     "LnchLogStartupNoNames",   "LnchLogStartupClash",   "LnchLogStartupOpenName"};
    const auto kind = static_cast<size_t>(error.kind);
    const std::string key = kKeys[kind < std::size(kKeys) ? kind : 0];
    // From NoSystems on, the text has a place for what the error is about. For the kinds before
    // it, that follows on a line of its own, after two tabs.
    if (error.kind >= StartError::Kind::NoSystems) return LastLine(key, InOneLine(error.about));
    return Line(key) + "\t\t" + InOneLine(error.about) + std::string(kEnd);
}

}  // namespace

// Makes one line of the log's layout: "A\\r\\n\\t\\tB\\r\\n" first loses the returns and tabs,
// then its line feeds become spaces, and the last one is cut, leaving "A B". A text of nothing but
// spaces becomes empty, as npos + 1 is 0.
std::string TextOf(const StartError& error) {
    std::string text = ErrorText(error);
    std::erase_if(text, [](char c) { return c == '\r' || c == '\t'; });
    std::ranges::replace(text, '\n', ' ');
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

std::string RunTimeText(int64_t nanoseconds) {
    // One unit is 100,000 nanoseconds, the fourth decimal place. The rest is cut, not rounded:
    // 1,234,567,890 gives "1.2345".
    constexpr int64_t kUnit = kNanosecondsPerSecond / 10'000;
    return FormatTemplate("%d.%04d", nanoseconds / kNanosecondsPerSecond, nanoseconds % kNanosecondsPerSecond / kUnit);
}

// Leading parts that are 0 are left out, but minutes stay: 59 gives "0:59", 3,725 gives "1:02:05"
// and 90,061 gives "1:01:01:01", with the day in front.
std::string DurationText(int64_t seconds) {
    constexpr int64_t kMinute = 60, kHour = 3600, kDay = 86'400;
    const int64_t days = seconds / kDay, hours = seconds % kDay / kHour, minutes = seconds % kHour / kMinute;
    const int64_t rest = seconds % kMinute;
    if (days != 0) return FormatTemplate("%d:%02d:%02d:%02d", days, hours, minutes, rest);
    if (hours != 0) return FormatTemplate("%d:%02d:%02d", hours, minutes, rest);
    return FormatTemplate("%d:%02d", minutes, rest);
}

SummaryLog::SummaryLog(const std::vector<std::string>& settings) {
    for (const std::string& setting : settings) Read(setting);
    if (!IsOn()) return;
    // Must come before the file is created anew, which would empty it. The handle stays in begun_
    // with its exclusive lock, by which another Launcher's KeepOld can tell that the file is in
    // use; Write opens the file again for itself.
    KeepOld();
    begun_ = OpenPastReaders(file_, FileMode::Create, FileLock::Exclusive);
    Header();
}

// Takes letters, letters with "=" and a path, or a path alone. Sections add up over several
// settings, but the file is set anew each time, so the last setting decides it.
void SummaryLog::Read(std::string_view setting) {
    constexpr struct {
        char letter;
        Section section;
    } kLetters[] = {{'C', kConfiguration}, {'S', kStart}, {'E', kErrors}, {'W', kWarnings}, {'H', kExit}};
    // A path alone gets all five letters put before it: "/tmp/a.txt" is read again as
    // "csewh=/tmp/a.txt". That has an equals sign, so the method calls itself only once.
    const size_t equals = setting.find('=');
    // The letters of a path mean nothing.
    if (equals == setting.npos && setting.find('/') != setting.npos) return Read("csewh=" + std::string(setting));
    // Without an equals sign the whole setting is letters. Case does not matter, and letters not
    // in the table are skipped.
    for (const char c : setting.substr(0, equals))
        for (const auto& row : kLetters)
            if (UpperAscii(c) == row.letter) sections_ |= row.section;

    constexpr const char* kUsualName = "launcher.txt";
    std::string path(equals == setting.npos ? std::string_view() : setting.substr(equals + 1));
    // Quotes around the path are dropped. The check of the size keeps a lone quote from counting
    // as both the first and the last.
    if (path.starts_with('\'') && path.ends_with('\'') && path.size() > 1) path = path.substr(1, path.size() - 2);
    file_ = AbsolutePath(path.empty() ? kUsualName : path, HomeFolder());
    // If the path is a folder, the log goes into it under the usual name.
    if (FolderExists(file_)) file_ = JoinPath(file_, kUsualName);
}

/// After a crash it tells why, and the next start may come by itself.
void SummaryLog::KeepOld() const {
    const std::optional<FileInfo> info = GetFileInfo(Exactly(file_));
    // A missing or empty file has nothing worth keeping, and a device is not copied. Skipping the
    // empty one also leaves an earlier backup as it is.
    if (!info || info->isDevice || info->size == 0) return;
    const File own(file_, FileMode::ReadWrite, FileLock::Exclusive);  // else another Launcher writes to it
    if (own) CopyFile(file_, file_ + ".bak");
}

// Returns false when the text is not in the log, so that callers can tell it another way. The lock
// keeps texts of several threads from mixing and also covers the size taken for undoing a write.
bool SummaryLog::Write(const std::string& text) {
    const std::lock_guard guard(lock_);
    File file(file_, FileMode::Append);
    const uint64_t before = file ? file.Size().value_or(0) : 0;
    if (file && file.Write(text)) return true;
    // Taken before the truncation, which could replace it with an error of its own.
    const std::error_code error = file.Error();
    if (before != 0) file.Truncate(before);  // the disk had room for a part
    // Told once in the life of the object, not for each text that fails.
    if (!std::exchange(isFailureTold_, true))
        Notify("launcherapp", "The summary log cannot be written: " + file_ + ": " + error.message());
    return false;
}

void SummaryLog::Header() {
    Names sections;
    sections.Add(Has(kConfiguration), Text("LnchLogConfig"));
    sections.Add(Has(kStart), Text("LnchLogStartup"));
    sections.Add(Has(kErrors), Text("LnchLogErrors"));
    sections.Add(Has(kWarnings), Text("LnchLogWarnings"));
    sections.Add(Has(kExit), Text("LnchLogExit"));
    std::string text = FormatTemplate("***\t\t%s %s%s", kProductName, "Launcher for Linux", kTwoEnds);
    text += Line("LnchLogVersion", kProductVersion);
    text += std::string(kEnd) + LastLine("LnchLogNotice");
    text += Line("LnchLogStarted", Time(SecondsSince1970())) + LastLine("LnchLogComputer", ComputerName());
    text += LastLine("LnchLogLogging", sections.Joined()) + LastLine("LnchLogNote");
    Write(text + Rule());
}

void SummaryLog::Configuration(const Watches& watches) {
    if (!Has(kConfiguration) || watches.empty()) return;
    std::string text = LastLine("LnchLogConfiguration") + LastLine("LnchLogCfgTime", Time(SecondsSince1970()));
    for (const std::unique_ptr<Watch>& watch : watches) text += WatchText(*watch);
    // One call for all watches, so that lines from other threads cannot come between them.
    Write(text + Rule());
}

void SummaryLog::Started(const Watches& watches) {
    if (!Has(kStart)) return;
    std::string text = LastLine("LnchLogStartupStatus") + Line("LnchLogStartupState", Text("LnchLogStartupSuccess")) +
                       LastLine("LnchLogCfgTime", Time(SecondsSince1970()));
    std::string warnings;
    for (const std::unique_ptr<Watch>& watch : watches) warnings += FolderCheck(*watch).Warnings();
    // The warnings end with single line ends; this sets them apart from the rule, and without
    // warnings no empty line is added.
    if (!warnings.empty()) warnings += kEnd;
    Write(text + warnings + Rule());
}

void SummaryLog::NotStarted(const StartErrors& errors) {
    if (!Has(kStart)) return;
    std::string text = LastLine("LnchLogStartupStatus") + Line("LnchLogStartupState", Text("LnchLogStartupFailure")) +
                       LastLine("LnchLogCfgTime", Time(SecondsSince1970())) + Line("LnchLogStartupErrors");
    for (const StartError& error : errors) text += ErrorText(error);
    // A failed start without a recorded error is put down to lack of memory.
    if (errors.empty()) text += Line("LnchLogStartupMemory");
    Write(text + std::string(kEnd) + Rule());
}

namespace {

// After a success a file that is left will start the map again. After a failure it is either whole
// or, if its state is in doubt, perhaps only a part; a file whose state cannot be had counts as
// left.
const char* FateOfLeft(const RunRecord& run, const std::string& file) {
    if (run.succeeded) return "LnchLogMapAgain";
    const std::optional<FileState> state = GetFileState(Exactly(file));
    return state && IsInDoubt(file, *state) ? "LnchLogMapPart" : "LnchLogMapLeft";
}

/// In one line, for standard error.
std::string Sentence(const RunRecord& run) {
    std::string message = run.message.empty() ? CodeText(run.code) : run.message;
    // The code in brackets follows, and a full stop before it would end the sentence too early.
    if (message.ends_with('.')) message.pop_back();
    std::string text = run.watch->Definition().map + ": ";
    text += run.code == 0 ? "done, but" : FormatTemplate("%s (%d)", message, run.code);
    // One reason per line. Skipping white space first drops empty lines and indents, and also ends
    // the loop at trailing ones instead of giving an empty reason.
    std::istringstream reasons(run.trouble);
    // A colon leads to the first reason and semicolons to the rest: map "m" with code 0 and the
    // troubles "a" and "b" gives "m: done, but: a; b".
    const char* separator = ": ";
    for (std::string reason; std::getline(reasons >> std::ws, reason); separator = "; ")
        text.append(separator).append(InOneLine(reason));
    // These texts are made for lines of the log and lose their first character here. They must not
    // be empty, or substr(1) throws.
    for (const std::string& file : run.left)
        text.append("; ").append(FormatTemplate(Text(FateOfLeft(run, file)).substr(1), InOneLine(file)));
    return text;
}

/// What becomes of that for which a failed run was started, when it is no file.
std::string FateOfFetched(const RunRecord& run) {
    // The first card that triggers, is no file and fits a case decides. Data from a database can
    // be asked for again; other data is gone unless there are backups, which RunEnds lists itself.
    for (const WatchedCard& card : run.watch->Definition().cards) {
        if (!card.triggers || IsFileAdapter(card.adapter)) continue;
        if (AdptTestCondition(card.adapter, AdapterAbility::AsksDatabases)) return Line("LnchLogMapAsked");
        if (run.backups.empty()) return Line("LnchLogMapGone");
    }
    return {};
}

}  // namespace

/// The map lets them pass, so nobody else tells how many there were.
void SummaryLog::TellWrongData(const RunRecord& run) {
    const std::string why =
        run.auditFile.empty() ? "" : FormatTemplate(Text("LnchLogMapWhyWrong"), InOneLine(run.auditFile));
    // The index is shared by ends, cards and the watch's own cards, so all three must have the
    // same order and `ends` may not be longer than `cards`.
    for (size_t i = 0; i < run.ends.size(); ++i) {
        if (run.ends[i].dwWrong == 0) continue;
        const std::string now = Time(SecondsSince1970());
        WriteLine(now, FormatTemplate(Text("LnchLogMapWrong"), now, run.watch->Definition().map,
                                      InOneLine(run.watch->ShownCard(i, TextView(run.cards[i].szFileName))),
                                      run.ends[i].dwWrong) +
                           why);
    }
}

void SummaryLog::RunEnds(const RunRecord& run) {
    // Wrong data in a successful run is told even when the run ends without a warning. The
    // excepted code already makes the run a warning by itself.
    if (run.succeeded && run.code != kMapInContainsErrWarn) TellWrongData(run);
    // A source that could not be deleted comes again.
    const bool isWarning = run.succeeded && (run.code != 0 || !run.trouble.empty());
    // Without a log, errors and warnings still reach the user, shortened to one sentence.
    if (!IsOn() && (isWarning || !run.succeeded)) return Notify("launcherapp", Sentence(run));
    // A success without code or trouble is neither a warning nor an error, so it ends here and
    // leaves no entry.
    if (!(isWarning && Has(kWarnings)) && !(!run.succeeded && Has(kErrors))) return;
    const Watch& watch = *run.watch;
    std::string text = LastLine(isWarning ? "LnchLogMapWarning" : "LnchLogMapError");
    text += Line("LnchLogSystem", InOneLine(watch.System()));
    text += Line("LnchLogComponent", InOneLine(watch.Definition().component));
    text += Line("LnchLogMapName", InOneLine(watch.Definition().map));
    text += Line("LnchLogMapStartTime", Time(run.started));
    text += Line("LnchLogStartInstance", run.numberInWatch) + Line("LnchLogRunTime", RunTimeText(run.elapsed));
    text += LastLine("LnchLogMapReturn", run.code, run.message.empty() ? CodeText(run.code) : run.message);
    if (run.cards.empty()) text += LastLine("LnchLogMapNoSources");
    size_t inputs = 0;
    for (size_t i = 0; i < run.cards.size(); ++i) {
        const CARDINFO& card = run.cards[i];
        const bool isInput = card.byFlag & CARD_INPUT;
        // Counts the inputs passed so far, so that outputs are numbered from 1: after two inputs,
        // index 2 gives 3 - 2. This needs the inputs to come first.
        inputs += isInput;
        text += Line(isInput ? "LnchLogMapInput" : "LnchLogMapOutput", isInput ? i + 1 : i + 1 - inputs,
                     CardType(card.wIOType), InOneLine(watch.ShownCard(i, TextView(card.szFileName))));
    }
    std::istringstream reasons(run.trouble);
    for (std::string reason; std::getline(reasons >> std::ws, reason);)
        text += "\t" + InOneLine(reason) + std::string(kEnd);
    for (const std::string& file : run.backups) text += Line("LnchLogMapKept", InOneLine(file));
    // Backups come first, then the fate of fetched data, which speaks of a loss only if there were
    // none.
    if (!run.succeeded) text += FateOfFetched(run);
    for (const std::string& file : run.left) text += Line(FateOfLeft(run, file), InOneLine(file));
    text += std::string(kEnd) + LastLine("LnchLogMapAudit", run.auditFile.empty() ? None() : InOneLine(run.auditFile));
    // The entry did not get into the file, so its short form is told instead.
    if (!Write(text + Rule())) Notify("launcherapp", Sentence(run));
}

void SummaryLog::RunWaits(const RunRecord& run, std::chrono::seconds time, std::string_view why) {
    std::string reason(why);
    // A reason may span lines, but the entry has to stay a single one.
    std::ranges::replace_if(
        reason, [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
    const std::string now = Time(SecondsSince1970()), &map = run.watch->Definition().map;
    // A time of 0 does not mean a short wait: the run is kept, and the text names no time.
    WriteLine(now, time.count() == 0
                       ? FormatTemplate(Text("LnchLogMapIsKept"), now, map, InOneLine(reason))
                       : FormatTemplate(Text("LnchLogMapWaits"), now, map, time.count(), InOneLine(reason)));
}

void SummaryLog::HasWaited(const Watch& watch, int64_t seconds) {
    const std::string now = Time(SecondsSince1970());
    WriteLine(now, FormatTemplate(Text("LnchLogMapHasWaited"), now, watch.Definition().map, seconds));
}

// The text must begin with `now` and one more character, which the notice leaves out: with 19
// characters of time, 20 are cut. Callers therefore format the same string into the text that they
// pass here.
void SummaryLog::WriteLine(std::string_view now, const std::string& text) {
    // With a log that wants neither warnings nor errors the line is dropped without a notice. With
    // no log at all it is told.
    if (IsOn() && !Has(kWarnings) && !Has(kErrors)) return;
    if (!IsOn() || !Write(text + std::string(kEnd))) Notify("launcherapp", text.substr(now.size() + 1));
}

void SummaryLog::JournalFails(bool fails) {
    // The exchange stores the new state and gives the old one, so only a change is told, however
    // often the same state is reported.
    if (lacksJournal_.exchange(fails) == fails) return;
    const std::string text =
        fails ? "The journal cannot be written. A crash would leave runs half done." : "The journal is written again.";
    Add(text);
    Notify("launcherapp", text);
}

void SummaryLog::Exits(const Figures& figures) {
    if (!Has(kExit)) return;
    // Read once, so that the time shown and the time since the start belong together.
    const int64_t now = SecondsSince1970();
    std::string text = LastLine("LnchLogExitStatus") + LastLine("LnchLogCfgTime", Time(now));
    text += Line("LnchLogUpTime", DurationText(now - figures.started)) + Line("LnchLogTotalMaps", figures.begun);
    text += Line("LnchLogFailures", figures.failed);
    // This figure is in nanoseconds, while the start time above is in seconds.
    text += Line("LnchLogSuccessTime", DurationText(figures.succeededTime / kNanosecondsPerSecond));
    Write(text);
}

// Asks only whether there is a log, not for a section, so these lines appear whatever sections
// were chosen.
void SummaryLog::Add(std::string_view text) {
    if (IsOn()) Write(Time(SecondsSince1970()) + "\t" + std::string(text) + std::string(kEnd));
}

}  // namespace weft::launcher
