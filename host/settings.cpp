#include "host/settings.h"

#include <algorithm>
#include <charconv>
#include <mutex>

#include "host/files.h"
#include "host/immortal.h"
#include "host/own_files.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/threads.h"

namespace weft {
namespace {

constexpr std::string_view kBlanks = " \t\r";

std::string_view Trim(std::string_view text) {
    size_t start = text.find_first_not_of(kBlanks);
    if (start == text.npos) return {};
    return text.substr(start, text.find_last_not_of(kBlanks) - start + 1);
}

/// A ";" that begins the text or follows a blank begins a comment, but not between quotes.
std::string_view WithoutComment(std::string_view text) {
    const bool startsQuoted = !text.empty() && (text[0] == '"' || text[0] == '\'');
    const size_t quoteEnd = startsQuoted ? text.find(text[0], 1) : text.npos;
    for (size_t at = quoteEnd == text.npos ? 0 : quoteEnd; at < text.size(); ++at)
        if (text[at] == ';' && (at == 0 || kBlanks.find(text[at - 1]) != kBlanks.npos)) return text.substr(0, at);
    return text;
}

std::string_view Unquote(std::string_view text) {
    bool quoted = text.size() > 1 && text.front() == text.back() && (text[0] == '"' || text[0] == '\'');
    return quoted ? text.substr(1, text.size() - 2) : text;
}

/// One line of a settings file: a [section], a name=value, or neither.
struct Line {
    explicit Line(std::string_view line) {
        line = Trim(line);
        if (line.empty() || line[0] == ';' || line[0] == '#') return;
        if (line[0] == '[') {
            isSection = true;
            name = Trim(line.substr(1, line.find(']') - 1));
        } else if (size_t equals = line.find('='); equals != line.npos) {
            isValue = true;
            name = Trim(line.substr(0, equals));
            value = Unquote(Trim(WithoutComment(Trim(line.substr(equals + 1)))));
        }
    }
    bool isSection = false;
    bool isValue = false;
    std::string_view name, value;
};

std::vector<std::string_view> Lines(std::string_view text) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        size_t end = std::min(text.find('\n'), text.size());
        lines.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

// ----------------------------------------------------------------------------------------------------------- The store

/// What a line cannot hold as it is becomes %HH: control characters, "%" and ";" everywhere, blanks and quotes at the
/// ends, and in names what has a meaning of its own.
std::string Encode(std::string_view text, bool isName) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        auto c = static_cast<uint8_t>(text[i]);
        bool atEnd = i == 0 || i + 1 == text.size();
        bool plain = c > ' ' || (c == ' ' && !atEnd);
        if (c == '%' || c == ';' || (atEnd && (c == '"' || c == '\''))) plain = false;
        if (isName && std::string_view("=[]#").find(static_cast<char>(c)) != std::string_view::npos) plain = false;
        result += plain ? std::string(1, static_cast<char>(c)) : FormatTemplate("%%%02X", c);
    }
    return result;
}

std::string Decode(std::string_view text) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        uint8_t byte = 0;
        const char* digits = text.data() + i + 1;
        if (text[i] == '%' && i + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            result += static_cast<char>(byte);
            i += 2;
        } else {
            result += text[i];
        }
    }
    return result;
}

/// Its section name in the file: steps with one "/" between them.
std::string SectionOf(std::string_view key) {
    std::string section;
    for (char c : key) {
        if (c == '\\') c = '/';
        if (c != '/' || (!section.empty() && section.back() != '/')) section += c;
    }
    if (section.ends_with('/')) section.pop_back();
    return Encode(section, true);
}

/// The text with one value set; everything else stays as people wrote it.
std::string WithValue(std::string_view text, const std::string& section, const std::string& name,
                      const std::string& value) {
    std::vector<std::string> result;
    std::optional<size_t> sectionEnd;
    bool inside = false;
    bool isDone = false;
    for (std::string_view line : Lines(text)) {
        Line parsed(line);
        if (parsed.isSection) inside = EqualFolded(parsed.name, section);
        if (inside && parsed.isValue && EqualFolded(parsed.name, name)) {
            if (!isDone) result.push_back(name + "=" + value);
            isDone = true;
            continue;
        }
        result.emplace_back(line);
        if (inside && !Trim(line).empty()) sectionEnd = result.size();
    }
    if (!isDone && !sectionEnd) {
        result.push_back("[" + section + "]");
        sectionEnd = result.size();
    }
    if (!isDone) result.insert(result.begin() + ptrdiff_t(*sectionEnd), name + "=" + value);
    std::string joined;
    for (const std::string& line : result) joined += line + "\n";
    return joined;
}

/// Held while the store is changed, against other threads and processes.
File LockStore(const std::string& path) {
    constexpr int kTries = 500;
    constexpr auto kPause = std::chrono::milliseconds(10);
    CreateFolder(SplitPath(std::string_view(path)).folder);
    File lock;
    for (int i = 0; i < kTries; ++i) {
        lock = CreateOwnFile(path + ".lock", FileLock::Exclusive);
        if (lock || lock.Error() != std::errc::resource_unavailable_try_again) break;
        Sleep(kPause);
    }
    return lock;
}

}  // namespace

IniFile::IniFile(std::string_view text) {
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
    std::optional<std::string> section;
    for (std::string_view line : Lines(text)) {
        Line parsed(line);
        if (parsed.isSection) section = parsed.name;
        if (parsed.isValue && section)
            entries_.push_back({*section, std::string(parsed.name), std::string(parsed.value)});
    }
}

std::optional<IniFile> IniFile::Load(const PathArg& path) {
    std::optional<std::string> text = ReadTextFile(path);
    return text ? std::optional<IniFile>(*text) : std::nullopt;
}

std::optional<std::string> IniFile::Get(std::string_view section, std::string_view name) const {
    for (const Entry& entry : entries_)
        if (EqualFolded(entry.section, section) && EqualFolded(entry.name, name)) return entry.value;
    return std::nullopt;
}

std::string IniFile::Get(std::string_view section, std::string_view name, std::string_view otherwise) const {
    return Get(section, name).value_or(std::string(otherwise));
}

int64_t IniFile::GetNumber(std::string_view section, std::string_view name, int64_t otherwise) const {
    std::string value = Get(section, name).value_or("");
    int64_t number = otherwise;
    std::from_chars(value.data(), value.data() + value.size(), number);
    return number;
}

std::error_code SetIniValue(const PathArg& path, std::string_view section, std::string_view name,
                            std::string_view value) {
    std::error_code error;
    const std::optional<std::string> text = ReadTextFile(path, &error);
    if (!text && error != std::errc::no_such_file_or_directory) return error;
    return WriteFileSafely(path,
                           WithValue(text.value_or(""), std::string(section), std::string(name), std::string(value)));
}

std::string SettingsPath() {
    std::string path = GetVariable("VRX_SETTINGS").value_or("");
    if (!path.empty()) return path;
    std::string folder = GetVariable("XDG_CONFIG_HOME").value_or("");
    if (folder.empty()) folder = JoinPath(GetVariable("HOME").value_or("/"), ".config");
    return JoinPath(folder, "weftmaker/settings.ini");
}

std::optional<std::string> GetSetting(std::string_view key, std::string_view name) {
    IniFile store = IniFile::Load(SettingsPath()).value_or(IniFile());
    std::optional<std::string> value = store.Get(SectionOf(key), Encode(name, true));
    return value ? std::optional(Decode(*value)) : std::nullopt;
}

bool HasSettings(std::string_view key) {
    const std::string section = SectionOf(key) + "/", text = ReadTextFile(SettingsPath()).value_or("");
    return std::ranges::any_of(Lines(text), [&](std::string_view line) {
        const Line parsed(line);
        return parsed.isSection && EqualFolded((std::string(parsed.name) + "/").substr(0, section.size()), section);
    });
}

std::error_code SetSetting(std::string_view key, std::string_view name, std::string_view value) {
    return SetSettings({{std::string(key), std::string(name), std::string(value)}});
}

std::error_code SetSettings(const std::vector<Setting>& settings) {
    if (settings.empty()) return {};
    std::string path = SettingsPath();
    File lock = LockStore(path);
    if (!lock) return lock.Error();
    std::error_code error;
    std::optional<std::string> stored = ReadTextFile(path, &error);
    if (!stored && error != std::errc::no_such_file_or_directory) return error;
    std::string text = stored.value_or("");
    for (const Setting& setting : settings)
        text = WithValue(text, SectionOf(setting.key), Encode(setting.name, true), Encode(setting.value, false));
    return WriteFileSafely(path, text);
}

}  // namespace weft
