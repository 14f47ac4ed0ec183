/*
 * Writes trace lines whose number decides whether and how they appear: KindOf splits it into level
 * and component, which select the bit that switches the line on and the letters it carries. Write
 * asks Wants, looks up the text, builds the whole line and takes lock_ only for the file. Wants
 * reads the atomics levels_ and isOpen_ without the lock. SetLevels announces changes through
 * Write, so its order of steps counts.
 */
#include "resources/trace/trace_log.h"

#include <optional>

#include "host/clock.h"
#include "host/immortal.h"
#include "host/threads.h"
#include "textcodec/bundle.h"

namespace weft {
namespace {

// In order of level: the place in this list is also the bit in TraceLevels, the place in
// kLevelLetters and the thousands digit of a number.
constexpr std::string_view kLevelKeys[] = {"LogTrace", "LogDebug", "LogInfo", "LogWarning", "LogError", "LogFatal"};
constexpr std::string_view kLevelLetters = "TDIWEF";
// Must keep the order of kTraceComponents, whose indexes are used here.
constexpr struct {
    std::string_view section, code;
} kComponents[] = {{"Launcher", "LN"}, {"Resource Manager", "RM"}, {"Connections Manager", "CM"}};
constexpr int32_t kLevelUnit = 1000, kComponentUnit = 100;

/// Where a number belongs.
struct MessageKind {
    size_t level, component;
    uint16_t Bit() const { return static_cast<uint16_t>(1u << level); }
};

// 2511 gives level 2 and 511 / 100 = 5, which is Connections at index 2. 2211 belongs to no
// component and gives nothing, as does a number outside 0 to 5999.
std::optional<MessageKind> KindOf(int32_t number) {
    if (number < 0 || number >= static_cast<int32_t>(kLevelLetters.size()) * kLevelUnit) return std::nullopt;
    const int32_t digit = number % kLevelUnit / kComponentUnit;
    for (size_t i = 0; i < std::size(kTraceComponents); ++i)
        if (digit == static_cast<int32_t>(kTraceComponents[i]))
            return MessageKind{static_cast<size_t>(number / kLevelUnit), i};
    return std::nullopt;
}

std::string TextOf(const std::string& key) {
    static Immortal<TextSource> texts("lumores");
    return texts->GetUtf8(key);
}

}  // namespace

std::string InOneLine(std::string_view text) {
    std::string line(text);
    // Bytes of UTF-8 from 128 on are negative where char is signed; without the cast they would
    // become '?' too.
    for (char& c : line)
        if (static_cast<unsigned char>(c) < ' ') c = '?';
    return line;
}

uint16_t ReadTraceLevels(const IniFile& settings, TraceComponent component) {
    uint16_t levels = 0;
    for (size_t i = 0; i < std::size(kTraceComponents); ++i) {
        if (kTraceComponents[i] != component) continue;
        // LogInfo and LogError alone give 4 + 16 = 20; a missing key counts as off.
        for (size_t level = 0; level < std::size(kLevelKeys); ++level)
            if (settings.GetNumber(kComponents[i].section, kLevelKeys[level], 0) != 0)
                levels |= static_cast<uint16_t>(1u << level);
    }
    return levels;
}

bool TraceLog::Open(const PathArg& path, FileMode mode) {
    const std::lock_guard guard(lock_);
    file_ = File(path, mode);
    isOpen_ = file_.IsOpen();
    return isOpen_;
}

void TraceLog::Close() {
    const std::lock_guard guard(lock_);
    // A Write that passed Wants before this still finds the file closed under the lock, and gives
    // false.
    isOpen_ = false;
    file_ = File();
}

TraceLevels TraceLog::Levels() const {
    TraceLevels levels;
    for (size_t i = 0; i < levels.size(); ++i) levels[i] = levels_[i];
    return levels;
}

void TraceLog::SetLevels(const TraceLevels& levels) {
    constexpr uint16_t kOn = 1, kOff = 2;
    const TraceLevels before = Levels();
    TraceLevels goingOff, comingOn;
    for (size_t i = 0; i < levels.size(); ++i) {
        goingOff[i] = static_cast<uint16_t>(before[i] & ~levels[i]);
        comingOn[i] = static_cast<uint16_t>(levels[i] & ~before[i]);
    }
    // Write drops lines of a level that is off, so this must come before the new levels are
    // stored, and the other Announce after. From 20 to 4, bit 16 is told here.
    Announce(goingOff, kOff);
    for (size_t i = 0; i < levels.size(); ++i) levels_[i] = levels[i];
    Announce(comingOn, kOn);
}

void TraceLog::Announce(const TraceLevels& levels, uint16_t onOrOff) {
    for (size_t i = 0; i < levels.size(); ++i) {
        for (size_t level = 0; level < std::size(kLevelKeys); ++level) {
            if (!(levels[i] >> level & 1)) continue;
            // Info of Connections has the base 2000 + 500, so 2501 says on and 2502 off.
            const int32_t base =
                static_cast<int32_t>(level) * kLevelUnit + static_cast<int32_t>(kTraceComponents[i]) * kComponentUnit;
            Write(base + onOrOff, {}, kNoInstance, "trace", __LINE__);
        }
    }
}

bool TraceLog::Wants(int32_t number) const {
    const std::optional<MessageKind> kind = KindOf(number);
    return kind && isOpen_ && (levels_[kind->component] & kind->Bit()) != 0;
}

bool TraceLog::Write(int32_t number, std::string_view text, int32_t instance, std::string_view module, int32_t line) {
    if (!Wants(number)) return false;
    const MessageKind kind = *KindOf(number);
    // Padded to four digits, 511 as 0511, both for the bundle's key and for the line.
    const std::string key = FormatTemplate("%04d", number);
    const std::string meaning = TextOf(key);
    if (meaning.empty()) return false;
    const std::string whole =
        FormatTemplate("VRX%s%s%c - %s - tid:%6d inst:%6d - %s : %s (%s:%d)\n", kComponents[kind.component].code, key,
                       kLevelLetters[kind.level], CalendarText(LocalNow()), ThreadId(), instance, meaning,
                       InOneLine(text), module, line);
    const std::lock_guard guard(lock_);
    return file_.IsOpen() && file_.Write(whole);
}

}  // namespace weft
