#include "maprun/command_parser.h"

#include <algorithm>
#include <utility>

#include "formats/adapters.h"
#include "formats/sealed_paths.h"
#include "formats/sealed_values.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "maprun/command_line.h"
#include "maprun/outcome.h"
#include "maprun/run_names.h"

namespace weft::maprun {
namespace {

constexpr size_t kShownOfName = 6;
constexpr size_t kExtensionLength = 4;
constexpr std::string_view kMapExtension = ".qmc";

constexpr uint32_t kAllWarnings = 0xFF;

constexpr std::string_view kBlanks = " \t\r\n";

}  // namespace

// -------------------------------------------------------------------------------------------------------------- texts

std::string CommandParser::Quoted::Again() const {
    if (!wasQuoted && !HasSealed(text)) return text;
    std::string quoted = "'";
    for (const char c : Opened(text)) quoted.append(c == '\'' ? 2 : 1, c);
    return quoted += '\'';
}

bool CommandParser::NextWord() {
    const bool isWhole = isList_ && at_ == 0;  // an argument that nobody has read from yet may begin with blanks
    while (!isWhole && !AtEnd() && IsBlank(Peek())) ++at_;
    if (!isList_ || at_ < text_.size()) return !AtEnd();
    if (arguments_.empty()) return false;
    text_ = arguments_.front();
    arguments_ = arguments_.subspan(1);
    at_ = 0;
    return true;
}

/// A value may begin with a hyphen, too. A line has it in quotes; of a shell's arguments it is one that has a blank
/// where options have none.
bool CommandParser::IsOption(Value otherwise) const {
    if (!isList_ || Peek() != '-') return Peek() == '-';
    if (otherwise != Value::Map && !IsOptionLetter(Peek(1))) return false;  // "-12.5", "--help"
    const std::string_view word = text_.substr(at_);
    const size_t blank = word.find_first_of(kBlanks), quote = word.find('\'');
    if (otherwise == Value::Data) return blank == word.npos && quote == word.npos;
    // Commands may quote what has blanks, names of options end at the quote that begins their value.
    const size_t nameEnd = std::min(word.find('='), otherwise == Value::AdapterCommand ? word.npos : quote);
    return blank == word.npos || nameEnd < blank;
}

bool CommandParser::Take(char upper) {
    if (UpperAscii(Peek()) != upper) return false;
    ++at_;
    return true;
}

std::optional<uint32_t> CommandParser::TakeNumber(size_t maximumDigits) {
    const size_t start = at_;
    uint32_t number = 0;
    for (; at_ - start < maximumDigits && Peek() >= '0' && Peek() <= '9'; ++at_)
        number = number * 10 + static_cast<uint32_t>(Peek() - '0');
    return at_ == start ? std::nullopt : std::optional(number);
}

void CommandParser::SkipComment() {
    while (!AtEnd() && Peek() != '\n') ++at_;
}

CommandParser::Quoted CommandParser::TakeName() {
    Quoted name;
    name.wasQuoted = Peek() == '\'';
    if (!name.wasQuoted) {
        while (!AtBreak()) name.text += text_[at_++];
        return name;
    }
    ++at_;
    for (; !AtEnd(); ++at_) {
        at_ += SecondOfSealedQuotes(text_.substr(at_), '\'');
        if (Peek() == '\'') {
            if (Peek(1) != '\'') {
                ++at_;
                return name;
            }
            ++at_;
        }
        name.text += Peek();
    }
    name.wasClosed = false;
    return name;
}

CommandParser::Quoted CommandParser::TakeRest() {
    const std::string_view rest = text_.substr(at_);
    at_ = text_.size();
    const bool needsQuotes = rest.empty() || rest.starts_with(';') || rest.find_first_of(kBlanks) != rest.npos ||
                             rest.find('\'') != rest.npos;
    return {std::string(rest), needsQuotes};
}

/// Of a shell's arguments, quotes around all of it are the user's own; any other one belongs to the value.
CommandParser::Quoted CommandParser::TakeValue() {
    if (!isList_) return TakeName();
    const size_t start = at_;
    if (Peek() == '\'') {
        Quoted name = TakeName();
        if (name.wasClosed && at_ == text_.size()) return name;
        at_ = start;
    }
    return TakeRest();
}

std::string CommandParser::TakeFileSetting() {
    lastFile_.clear();
    if (!Take('=')) return {};
    const Quoted name = TakeValue();
    if (IsOfRule() && !OpenPath(name.text)) Refuse(kMapBadCmdLine, WhyNoPath(name.text));
    lastFile_ = "=" + name.Again();
    return name.text;
}

/// An option may also begin right behind a closing quote.
void CommandParser::NeedBreak(RunCode code, std::string wrong) const {
    if (!AtBreak() && text_[at_ - 1] != '\'') Refuse(code, std::move(wrong));
}

// --------------------------------------------------------------------------------------------------------------- loop

void CommandParser::Parse() {
    while (NextWord()) {
        const char c = Peek();
        if (c == ';' && !isList_) {
            if (at_ != 0 && text_[at_ - 1] != '\n') Refuse(kMapBadCmdLine, ";");
            SkipComment();
        } else if (c == '@') {
            if (isCommandFile_) Refuse(kMapRecursiveCmdFile);
            if (!arguments_.empty()) Refuse(kMapBadCmdLine, std::string(text_) + " must be the last argument");
            call_.commandFile = TextView(std::string(text_.substr(at_ + 1)).c_str());
            return;
        } else if (IsOption(Value::Map)) {
            ++at_;
            ReadOption();
        } else {
            ReadMap();
        }
    }
}

void CommandParser::ReadMap() {
    const Quoted name = TakeValue();
    if (IsEmptyValue(name.text)) return;
    if (IsOfRule() && HasMap()) Refuse(kMapBadCmdLine, "'" + GetAdptMaskedCmd(name.text) + "' stands behind no option");
    std::string path = name.text;
    const auto fileName = [&path] { return SplitPath(std::string_view(path)).Name(); };
    const std::string_view typed = fileName();
    if (typed.substr(typed.size() - std::min(typed.size(), kExtensionLength)).find('.') == typed.npos)
        path += kMapExtension;
    if (ToUtf16(fileName()).size() > MAP_NAME_LETTERS + kExtensionLength)
        Refuse(kMapInvalidMapName, std::string(CutText(fileName(), kShownOfName)) + "...");
    if (!IsAbsolutePath(path)) {
        const std::string folder = CurrentFolder();
        if (folder.empty()) Refuse(kMapBadCmdLine, "The current folder cannot be read");
        path = JoinPath(folder, path);
    }
    if (path.size() >= MAP_PATH_SIZE)
        Refuse(kMapInvalidMapName, std::string(CutText(fileName(), kShownOfName)) + "...");

    AddMap(path, name.wasQuoted ? Quoted{path, true}.Again() : path);
}

void CommandParser::AddMap(const std::string& path, std::string shown) {
    MapRun& map = call_.maps.emplace_back();
    map.path = path;
    map.commandText = std::move(shown);
    const MapSetEntry* prepared = call_.prepared;
    if (prepared && prepared->lpCardInfo && path == TextView(prepared->szPath, MAP_PATH_SIZE)) {
        map.options = prepared->ExeOpts;
        map.cardInfo.assign(prepared->lpCardInfo, prepared->lpCardInfo + prepared->nCards);
    } else {
        uint16_t error = 0;  // the run will meet it again and tell it
        ReadMapInformation(map, error);
    }
    BeginWithOptions(map);
    if (call_.firstYear) SetFirstYear(*call_.firstYear);
}

// ------------------------------------------------------------------------------------------------------------ options

const CommandParser::Option CommandParser::kOptions[] = {
    {'I', &CommandParser::ReadInputCard,
     R"(Sources and targets, for card number N; their files are looked for in the map's folder:
  -IFN FILE        input card N reads FILE              -IFNX   and deletes it after success
  -IEN DATA        input card N reads DATA              -IFNUF9 FILE  in bursts of 9 records
)"},
    {'O', &CommandParser::ReadOutputCard,
     R"(  -OFN FILE        output card N writes FILE            -OFN+   or appends to it
  "-IFNK'FILE'"    keeps a backup in FILE, "-OFNK'FILE'" one of what is written; the quotes belong to it
)"},
    {'A', &CommandParser::ReadAudit,
     R"(What a run leaves behind:
  -AE[=FILE]       audit log MAP.log with a summary (D data, P map settings, C card settings, B bursts)
)"},
    {'T', &CommandParser::ReadTrace,
     R"(  -TI[=FILE]       trace MAP.qtr of the input; -TO of what the rules build, -TIO of both (S summary)
)"},
    {'W', &CommandParser::ReadWorkSpace,
     R"(  -W[DUM][=FOLDER] work files: D deleted, U with unique names, M none but memory
)"},
    {'J', &CommandParser::ReadResultFile,
     R"(  -J               the return code in a file MAP.qmc.res
)",
     true},
    {'P', &CommandParser::ReadPaging,
     R"(How it runs:
  -P64:8           8 pages of 64 KB for the work space
)"},
    {'D', &CommandParser::ReadCentury,
     R"(  -D1950           years of two digits are 1950 to 2049; with -D they are those of this century
)"},
    {'G', &CommandParser::ReadValidation,
     R"(  -G[RSP]          restriction, size and presentation errors are warnings
)"},
    {'V', &CommandParser::ReadStopOnError,
     R"(  -V, -V3          reads no further input cards after an invalid one, or after one from the third on
)"},
    {'F', &CommandParser::ReadFailingWarnings,
     R"(  -F[CODES] -Z[CODES]  warnings that fail the map, or that do not count: -F14:21
)"},
    {'Z', &CommandParser::ReadIgnoredWarnings, ""},  // told with -F
    {'S', &CommandParser::ReadCharacters,
     R"(  -S, -S!          characters that an output's set lacks are left out, or become its substitute
)"},
    {'U', &CommandParser::ReadBurstRestart,
     R"(  -U, -U3          goes on after bursts that fail, or gives up with the third one
)"},
    {'Y', &CommandParser::ReadRetry,
     R"(  -Y3:10           three more attempts, 10 seconds apart, for files in use
)"},
    {'R', &CommandParser::ReadRefresh,
     R"(  -R0              says nothing unless something goes wrong; -R0T only how long it took
)",
     true},
    // Programs with a window heed them.
    {'B', &CommandParser::ReadCloseMode, "", true},
    {'C', &CommandParser::ReadConfirmExit, "", true},
    {'N', &CommandParser::ReadKeepSettings, "", true},
};

bool CommandParser::IsOptionLetter(char letter) {
    return std::ranges::find(kOptions, UpperAscii(letter), &Option::letter) != std::end(kOptions);
}

std::string CommandParser::Help() {
    std::string text;
    for (const Option& option : kOptions) text += option.help;
    return text;
}

void CommandParser::ReadOption() {
    // The server takes these itself, but not behind a map, where they may be data.
    for (const std::string_view own : {"prof=", "N=", "n=", "?", "-help", "-version"}) {
        if (call_.server && text_.substr(at_).starts_with(own))
            Refuse(kMapBadCmdLine,
                   "-" + std::string(own.substr(0, own.find('='))) + " must stand in front of the first map");
    }
    const char letter = Peek();
    const auto* option = std::ranges::find(kOptions, UpperAscii(letter), &Option::letter);
    if (option == std::end(kOptions) || (option->letter == 'J' && !call_.server))
        Refuse(kMapBadCmdLine, letter == '-' ? '-' + TakeName().text : std::string(AtEnd() ? 0 : 1, letter));
    const size_t start = at_++;
    (this->*option->read)();
    if (!HasMap() && !option->isOfCall) call_.idleOptions += " -" + std::string(text_.substr(start, at_ - start));
}

void CommandParser::ReadAudit() {
    EXEOPTS& options = Options();
    options.dwAuditLog = options.dwDataLog = options.dwMSAudit = options.dwCSAudit = options.dwBurstAudit = 0;
    options.bAuditOn = options.bUniqueLog = options.bAppendLog = options.bMemoryLog = options.bMemoryActionSized = 0;

    struct Part {
        char letter;
        uint32_t EXEOPTS::*kind;
    };
    constexpr Part kParts[] = {{'E', &EXEOPTS::dwAuditLog},
                               {'D', &EXEOPTS::dwDataLog},
                               {'P', &EXEOPTS::dwMSAudit},
                               {'C', &EXEOPTS::dwCSAudit},
                               {'B', &EXEOPTS::dwBurstAudit}};
    const Part* last = nullptr;  // the part that R, W and digits belong to
    bool isGraded = false;
    for (;; ++at_) {
        const char letter = UpperAscii(Peek());
        if (const auto* part = std::ranges::find(kParts, letter, &Part::letter); part != std::end(kParts)) {
            last = part;
            isGraded = false;
            options.*part->kind = AUDIT_ALWAYS;
            options.bAuditOn = 1;
        } else if (letter == 'R' || letter == 'W') {
            if (!last || isGraded) Refuse(kMapBadCmdLine, "-A");
            options.*last->kind = letter == 'R' ? AUDIT_ON_ERROR : AUDIT_ON_WARNING;
            isGraded = true;
        } else if (letter == '1' || letter == '2') {
            if (!last || last->letter != 'D') Refuse(kMapBadCmdLineA);
            if (letter == '2') options.dwDataLog |= DATA_AUDIT_EXACT_SIZES;
            last = nullptr;
        } else if (letter == 'U' || letter == 'M' || letter == 'S') {
            (letter == 'U' ? options.bUniqueLog : letter == 'M' ? options.bMemoryLog : options.bMemoryActionSized) = 1;
            last = nullptr;
        } else {
            break;
        }
    }
    options.bAppendLog = Take('+');
    if (const std::string file = TakeFileSetting(); !file.empty()) Map().auditFile = file;
    if (options.bMemoryActionSized && !options.bMemoryLog) Refuse(kMapBadCmdLineA);
    NeedBreak(kMapBadCmdLineA);

    const auto show = [&options](char letter, uint32_t kind) {
        constexpr const char* kGrades[] = {"", "", "R", "W"};
        return (kind & 3) == 0 ? std::string() : letter + std::string(kGrades[kind & 3]);
    };
    Keep(" -A" + show('E', options.dwAuditLog) + show('D', options.dwDataLog) +
         (options.dwDataLog & DATA_AUDIT_EXACT_SIZES ? "2" : "") + (options.bUniqueLog ? "U" : "") +
         (options.bMemoryLog ? "M" : "") + (options.bMemoryActionSized ? "S" : "") + show('P', options.dwMSAudit) +
         show('C', options.dwCSAudit) + show('B', options.dwBurstAudit) + (options.bAppendLog ? "+" : "") + lastFile_);
}

// Three for programs with windows

void CommandParser::ReadCloseMode() {
    const bool onSuccess = Take('I');
    if (!onSuccess) NeedBreak(kMapBadCmdLineB);
    call_.switches.window.bClose = 1;
    call_.switches.window.bOnlyOnSuccess = onSuccess;
    Keep(onSuccess ? " -BI" : " -B");
}

void CommandParser::ReadConfirmExit() {
    call_.switches.window.bConfirmClosing = 1;
}
void CommandParser::ReadKeepSettings() {
    Keep(" -N");
}

void CommandParser::ReadCentury() {
    constexpr uint32_t kFirstYear = 1000;
    const std::optional<uint32_t> year = TakeNumber(4);
    if ((!year && !AtBreak()) || (year && *year != 0 && *year < kFirstYear)) Refuse(kMapBadCmdLineD);
    SetFirstYear(static_cast<uint16_t>(year.value_or(0)));
    Keep(" -D" + std::to_string(year.value_or(0)));
}

void CommandParser::SetFirstYear(uint16_t year) {
    Options().wDateResolution = year;
    Options().bCenturySwitch = year != 0;
    Map().firstYear = year;
}

void CommandParser::ReadFailingWarnings() {
    ReadWarnings('F', 0, kMapBadCmdLineF);
}
void CommandParser::ReadIgnoredWarnings() {
    ReadWarnings('Z', 16, kMapBadCmdLineZ);
}
/// -F and -Z go together; what is said last of a warning counts.
void CommandParser::ReadWarnings(char letter, int shift, RunCode code) {
    constexpr size_t kLongestList = 50;
    const size_t start = at_;
    const bool allBut = Take('!');
    uint32_t named = 0;
    while (!AtBreak()) {
        const std::optional<uint32_t> number = TakeNumber(3);
        const auto* warning = std::ranges::find(kWarningCodes, number.value_or(0));
        if (warning == std::end(kWarningCodes)) Refuse(code);
        named |= 1u << (warning - kWarningCodes);
        if (!Take(':')) break;
    }
    NeedBreak(code);
    if (at_ - start > kLongestList) Refuse(code);
    const uint32_t bits = named == 0 ? kAllWarnings : allBut ? kAllWarnings & ~named : named;
    constexpr uint32_t kBothMeanings = 0x10001;
    const uint32_t others = Options().dwFailFlags & ~(kAllWarnings << shift) & ~(bits * kBothMeanings);
    Options().dwFailFlags = others | bits << shift;
    Options().bEveryMapWarning = 0;
    Keep(" -" + std::string(1, letter) + std::string(text_.substr(start, at_ - start)));
}

void CommandParser::ReadValidation() {
    EXEOPTS& options = Options();
    options.nRestrictions = options.bOmitPresentation = options.bOmitSize = 0;
    bool warns = false, skips = false;
    for (; !AtBreak(); ++at_) {
        switch (UpperAscii(Peek())) {
            case 'R':
                warns = true;
                break;
            case 'S':
                options.bOmitSize = 1;
                break;
            case 'P':
                options.bOmitPresentation = 1;
                break;
            case 'T':
                skips = true;
                break;
            default:
                Refuse(kMapBadCmdLineG);
        }
    }
    // Restrictions that nobody looks at cannot be violated.
    options.nRestrictions = skips ? 2 : warns ? 1 : 0;
    options.bCustomValidation = 1;
    Keep(std::string(" -G") + (warns ? "R" : "") + (options.bOmitSize ? "S" : "") +
         (options.bOmitPresentation ? "P" : "") + (skips ? "T" : ""));
}

void CommandParser::ReadResultFile() {
    call_.switches.writesResult = true;
    Keep(" -J");
}

void CommandParser::ReadPaging() {
    constexpr uint32_t kUsualSize = 64, kSmallest = 2, kLargest = 1024;  // in KiB
    uint32_t size = TakeNumber(4).value_or(UINT32_MAX);
    const uint32_t count = size != UINT32_MAX && Take(':') ? TakeNumber(5).value_or(0) : 0;
    if (count == 0 || count > UINT16_MAX) Refuse(kMapBadCmdLineP);
    NeedBreak(kMapBadCmdLineP);
    size = size >= kSmallest && size <= kLargest ? size & ~1u : kUsualSize;
    Options().wPageSizeInK = static_cast<uint16_t>(size);
    Options().wPageCount = static_cast<uint16_t>(count);
    Keep(" -P" + std::to_string(size) + ":" + std::to_string(count));
}

void CommandParser::ReadRefresh() {
    const std::optional<uint32_t> period = TakeNumber(2);
    const bool showsTime = period == 0u && Take('T');
    NeedBreak(kMapBadCmdLineR);
    if (!period) return;
    call_.switches.refreshPeriod = static_cast<uint8_t>(*period);
    call_.switches.showsElapsed = *period != 0 || showsTime;
    Keep(" -R" + std::to_string(*period) + (showsTime ? "T" : ""));
}

void CommandParser::ReadCharacters() {
    const bool substitutes = Take('!');
    Map().unknownCharacters = substitutes ? 2 : 1;
    Keep(substitutes ? " -S!" : " -S");
}

void CommandParser::ReadTrace() {
    EXEOPTS& options = Options();
    options.bTraceOn = options.bTraceIn = options.bTraceOut = options.bCardSummary = 0;
    options.dwTraceFlags = options.dwTraceInStart = options.dwTraceInEnd = 0;
    options.wTraceICardNo = options.wTraceOCardNo = 0;
    uint32_t input = 0, rules = 0;
    std::string inputText, rulesText;
    for (;;) {
        if (Take('I')) {
            options.bTraceIn = 1;
            input = TRACE_ALL;
            inputText = "I";
            options.wTraceICardNo = 0;
            options.dwTraceInStart = options.dwTraceInEnd = 0;
            if (Take('C')) {
                options.wTraceICardNo = static_cast<uint16_t>(TakeNumber(2).value_or(0));
                if (options.wTraceICardNo != 0) input = TRACE_ONE_CARD;
                inputText += "C" + std::to_string(options.wTraceICardNo);
            } else {
                const std::optional<uint32_t> from = TakeNumber(9);
                const bool hasEnd = Take(':');
                if (!from && !hasEnd) continue;
                input = TRACE_RANGE;
                options.dwTraceInStart = from.value_or(0);
                if (hasEnd) options.dwTraceInEnd = TakeNumber(9).value_or(0);
                inputText += std::to_string(options.dwTraceInStart) + ":" + std::to_string(options.dwTraceInEnd);
            }
        } else if (Take('O')) {
            options.bTraceOut = 1;
            rules = TRACE_ALL;
            rulesText = "O";
            options.wTraceOCardNo = 0;
            if (Take('C')) {
                options.wTraceOCardNo = static_cast<uint16_t>(TakeNumber(2).value_or(0));
                if (options.wTraceOCardNo != 0) rules = TRACE_ONE_CARD;
                rulesText += "C" + std::to_string(options.wTraceOCardNo);
            }
        } else if (Take('S')) {
            options.bCardSummary = 1;
        } else {
            break;
        }
    }
    options.dwTraceFlags = input | rules << 16;
    options.bTraceOn = options.bTraceIn || options.bTraceOut || options.bCardSummary;
    const std::string file = TakeFileSetting();
    Map().traceFile = options.bTraceOn ? file : "";
    NeedBreak(kMapBadCmdLineT);
    Keep(" -T" + inputText + rulesText + (options.bCardSummary ? "S" : "") + (options.bTraceOn ? lastFile_ : ""));
}

void CommandParser::ReadBurstRestart() {
    Options().wBurstErrorLimit = static_cast<uint16_t>(TakeNumber(2).value_or(0));
    Options().bBurstRestart = 1;
    NeedBreak(kMapBadCmdLine, "-U");
}

void CommandParser::ReadStopOnError() {
    const std::optional<uint32_t> card = TakeNumber(2);
    Options().bCustomValidation = 1;
    Options().bStopOnFirstError = 1;
    Map().stopAtCard = std::max<int32_t>(static_cast<int32_t>(card.value_or(0)), 1);
    Keep(" -V" + (card ? std::to_string(*card) : ""));
}

void CommandParser::ReadWorkSpace() {
    bool deletes = false, unique = false, inMemory = false;
    for (;;) {
        if (Take('D')) {
            deletes = true;
        } else if (Take('U')) {
            unique = true;
        } else if (Take('M')) {
            inMemory = true;
        } else {
            break;
        }
    }
    Map().workFolder = TakeFileSetting();
    NeedBreak(kMapBadCmdLineW);
    Options().bDeleteWorkFiles = deletes || unique;
    Options().nWorkFileType = inMemory ? WORK_IN_MEMORY : unique ? WORK_FILES_UNIQUE : WORK_FILES_OF_MAP;
    Keep(std::string(" -W") + (deletes ? "D" : "") + (unique ? "U" : "") + (inMemory ? "M" : "") + lastFile_);
}

void CommandParser::ReadRetry() {
    const std::optional<uint32_t> attempts = TakeNumber(6);
    const std::optional<uint32_t> interval = attempts && Take(':') ? TakeNumber(6) : std::nullopt;
    if (!interval) Refuse(kMapBadCmdLineY);
    NeedBreak(kMapBadCmdLineY);
    Options().bMapRetry = 1;
    Map().retry = {static_cast<int32_t>(*attempts), static_cast<int32_t>(*interval)};
    Keep(" -Y" + std::to_string(*attempts) + ":" + std::to_string(*interval));
}

}  // namespace weft::maprun
