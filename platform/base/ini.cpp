#include "platform/ini.h"

#include <algorithm>
#include <cstdlib>

#include "host/files.h"
#include "host/texts.h"
#include "platform/base/entry.h"

using weft::TextView;
using namespace weft::platform;

namespace {

constexpr std::string_view kBlanks = " \t";

std::string_view SkipBlanks(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(kBlanks), text.size()));
}

/// How well a line names what is wanted. Names that only end with the wanted one count too, for reading.
enum class Match { None, Ending, Exact };

/// The name must be followed by blanks and the closing character; `rest` becomes what comes after that.
Match MatchName(std::string_view line, std::string_view name, char close, std::string_view& rest) {
    auto isWordPart = [](char c) {
        return (c >= '0' && c <= '9') || (weft::UpperAscii(c) >= 'A' && weft::UpperAscii(c) <= 'Z');
    };
    size_t word = static_cast<size_t>(std::find_if_not(line.begin(), line.end(), isWordPart) - line.begin());
    for (size_t start = 0; start == 0 || start < word; ++start) {
        if (!weft::EqualFolded(line.substr(start, name.size()), name)) continue;
        rest = SkipBlanks(line.substr(start + name.size()));
        if (!rest.starts_with(close)) continue;
        rest.remove_prefix(1);
        return start == 0 ? Match::Exact : Match::Ending;
    }
    return Match::None;
}

/// Walks a text line by line. Without any CR LF in it, LF ends a line.
class Lines {
  public:
    explicit Lines(std::string_view text)
        : text_(text), end_(text.find("\r\n") == text.npos && text.find('\n') != text.npos ? "\n" : "\r\n") {}

    std::string_view End() const { return end_; }
    size_t Position() const { return at_; }
    void Seek(size_t position) { at_ = position; }
    std::string_view Line() const { return text_.substr(at_, text_.find(end_, at_) - at_); }
    /// False when there is no further line.
    bool Next() {
        size_t found = text_.find(end_, at_);
        if (found == text_.npos) return false;
        at_ = found + end_.size();
        return true;
    }

  private:
    std::string_view text_;
    std::string_view end_;
    size_t at_ = 0;
};

struct KeyPlace {
    bool hasSection = false;
    bool hasKey = false;
    size_t at = 0;  ///< of the value, else where a new key line belongs
    size_t length = 0;
};

/// A ";" behind a blank begins a comment.
std::string_view ValueOf(std::string_view text) {
    std::string_view value = text.substr(0, text.find_first_of("\r\n"));
    value = value.substr(0, value.find_last_not_of(kBlanks) + 1);
    if (value.starts_with(';')) return value.substr(0, 0);
    for (size_t at = 1; at < value.size(); ++at)
        if (value[at] == ';' && kBlanks.find(value[at - 1]) != kBlanks.npos) return value.substr(0, at - 1);
    return value;
}

Match MatchSection(std::string_view line, std::string_view section) {
    line = SkipBlanks(line);
    std::string_view rest;
    return line.starts_with('[') ? MatchName(line.substr(1), section, ']', rest) : Match::None;
}

/// The first section that matches best, and in it the first key that does.
KeyPlace Find(std::string_view text, std::string_view section, std::string_view key, Match least) {
    KeyPlace place;
    Match best = Match::None;
    Lines lines(text);
    size_t header = 0;
    do {
        Match match = MatchSection(lines.Line(), section);
        if (match < least || match <= best) continue;
        best = match;
        header = lines.Position();
    } while (best != Match::Exact && lines.Next());
    place.at = text.size();
    if (best == Match::None) return place;

    place.hasSection = true;
    lines.Seek(header);
    best = Match::None;
    while (lines.Next()) {
        std::string_view line = lines.Line(), rest;
        if (line.starts_with('[') || line.starts_with(']')) {
            if (!place.hasKey) place.at = lines.Position();
            break;
        }
        Match match = MatchName(line, key, '=', rest);
        if (match < least || match <= best) continue;
        best = match;
        std::string_view value = ValueOf(SkipBlanks(rest));
        place.hasKey = true;
        place.at = static_cast<size_t>(value.data() - text.data());
        place.length = value.size();
        if (match == Match::Exact) break;
    }
    return place;
}

}  // namespace

int CQpiIni::Load(const char* path) {
    std::optional<std::string> text = path ? weft::ReadTextFile(std::string_view(path)) : std::nullopt;
    if (text) text_ = std::move(*text);
    return text.has_value();
}

int CQpiIni::Save(const char* path) const {
    return path && !weft::WriteFileSafely(std::string_view(path), text_);
}

int CQpiIni::GetInt(const char* section, const char* key, int otherwise) const {
    if (!section || !key) return otherwise;
    KeyPlace place = Find(text_, section, key, Match::Ending);
    if (!place.length) return otherwise;
    return static_cast<int>(std::strtol(text_.substr(place.at, place.length).c_str(), nullptr, 10));
}

const char* CQpiIni::GetText(const char* section, const char* key, const char* otherwise, CQpiString<char>& out) const {
    KeyPlace place;
    if (section && key) place = Find(text_, section, key, Match::Ending);
    try {
        out.Assign(place.hasSection ? std::string_view(text_).substr(place.at, place.length) : TextView(otherwise));
        return out.GetPtr();
    } catch (const CQpiException&) {
        return otherwise;
    }
}

int CQpiIni::SetInt(const char* section, const char* key, int value) {
    return SetText(section, key, std::to_string(value).c_str());
}

int CQpiIni::SetText(const char* section, const char* key, const char* value) {
    std::string_view newValue = TextView(value);
    // What could not be read back, or would change other settings.
    bool isSafe = section && key && ValueOf(SkipBlanks(newValue)) == newValue &&
                  std::string_view(section).find_first_of("\r\n]") == std::string_view::npos &&
                  std::string_view(key).find_first_of("\r\n=") == std::string_view::npos && *key != '[' && *key != ']';
    if (!isSafe) return 0;

    KeyPlace place = Find(text_, section, key, Match::Exact);
    if (place.hasKey) {
        bool meetsComment = text_.substr(place.at + place.length, 1) == ";";
        text_.replace(place.at, place.length, std::string(newValue) + (meetsComment ? " " : ""));
        return 1;
    }
    std::string end(Lines(text_).End());
    std::string line = std::string(key) + "=" + std::string(newValue) + end;
    std::string header = place.hasSection ? "" : "[" + std::string(section) + "]" + end;
    text_.insert(place.at, end + header + line);
    return 1;
}

// ---------------------------------------------------------------------------------------------------------------- In C

int qpiIniCreate(QPIINI** ini) {
    return Create(ini, __func__, [] { return std::make_unique<CQpiIni>(); });
}

void qpiIniDestroy(QPIINI* ini) {
    std::unique_ptr<CQpiIni> owned(ini);
}

int qpiIniLoad(QPIINI* ini, const char* path) {
    return ini->Load(path);
}

int qpiIniSave(QPIINI* ini, const char* path) {
    return ini->Save(path);
}

int qpiIniGetInt(QPIINI* ini, const char* section, const char* key, int otherwise) {
    return ini->GetInt(section, key, otherwise);
}

const char* qpiIniGetText(QPIINI* ini, const char* section, const char* key, const char* otherwise, QPISTR* out) {
    return out ? ini->GetText(section, key, otherwise, *out) : otherwise;
}

int qpiIniSetInt(QPIINI* ini, const char* section, const char* key, int value) {
    return ini->SetInt(section, key, value);
}

int qpiIniSetText(QPIINI* ini, const char* section, const char* key, const char* value) {
    return ini->SetText(section, key, value);
}
