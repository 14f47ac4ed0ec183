#include "formats/sealed_values.h"

#include <algorithm>

namespace weft {
namespace {

/// Begins each sign of two bytes.
constexpr char kSign = '\x1A';
/// Of SealedAs, in its order.
constexpr std::string_view kBegin = "BWR";
constexpr char kEnd = 'E';
/// What means something to some reader of commands. Its sign is the letter at its place.
constexpr std::string_view kSealed("\0\t\n\r \"'()\\<>%,\x1A", 15), kLetters = "abcdfghijklmnop";

/// Values of nothing else need no seal, so that numbers may also be a part of an option: "-Y" + "3:10".
bool MeansNothing(char c) {
    constexpr std::string_view kMarks = "_:";
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
           static_cast<signed char>(c) < 0 || kMarks.find(c) != kMarks.npos;
}

bool IsSign(std::string_view text, size_t at, char letter) {
    return at + 1 < text.size() && text[at] == kSign && text[at + 1] == letter;
}

/// The place in kBegin of the sign with which a value begins there; npos for none.
size_t BeginAt(std::string_view text, size_t at) {
    return at + 1 < text.size() && text[at] == kSign ? kBegin.find(text[at + 1]) : kBegin.npos;
}

/// The byte at `at`, which moves behind it; nothing for the ends of a value.
std::string_view Next(std::string_view text, size_t& at) {
    const size_t start = at++;
    if (text[start] != kSign || at == text.size()) return text.substr(start, 1);
    const char letter = text[at];
    const size_t place = kLetters.find(letter);
    if (place == kLetters.npos && kBegin.find(letter) == kBegin.npos && letter != kEnd) return text.substr(start, 1);
    ++at;
    return place == kLetters.npos ? std::string_view() : kSealed.substr(place, 1);
}

/// Up to `end`.
std::string Open(std::string_view text, size_t& at, size_t end) {
    std::string opened;
    while (at < end) opened += Next(text, at);
    return opened;
}

void Add(std::string& command, std::string_view text, std::string_view sealed) {
    for (const char c : text) {
        if (sealed.find(c) == sealed.npos) {
            command += c;
        } else {
            command.append({kSign, kLetters[kSealed.find(c)]});
        }
    }
}

}  // namespace

std::string Sealed(std::string_view value, SealedAs kind) {
    std::string sealed = {kSign, kBegin[static_cast<size_t>(kind)]};
    Add(sealed, value, kSealed);
    return sealed.append({kSign, kEnd});
}

void AddSealed(std::string& command, std::string_view value, SealedAs kind) {
    const bool isPlain = kind == SealedAs::Text && !value.empty() && std::ranges::all_of(value, MeansNothing);
    command += isPlain ? std::string(value) : Sealed(value, kind);
}

void AddAsItStands(std::string& command, std::string_view text) {
    if (!HasSealed(text)) {
        command += text;
    } else {
        Add(command, text, {&kSign, 1});
    }
}

std::string Opened(std::string_view text) {
    size_t at = 0;
    return HasSealed(text) ? Open(text, at, text.size()) : std::string(text);
}

std::string Opened(std::string_view text,
                   const std::function<std::string(std::string value, std::string_view before)>& write) {
    std::string opened;
    for (size_t at = 0; at < text.size();) {
        if (BeginAt(text, at) == kBegin.npos) {
            opened += Next(text, at);
            continue;
        }
        const size_t end = at + SealedBeginning(text.substr(at));
        std::string value = Open(text, at, end);
        opened += write(std::move(value), opened);
    }
    return opened;
}

std::vector<OpenedPart> OpenedParts(std::string_view text) {
    std::vector<OpenedPart> parts;
    const auto last = [&](SealedAs kind) -> std::string& {
        if (parts.empty() || parts.back().kind != kind) parts.push_back({kind, {}});
        return parts.back().text;
    };
    for (size_t at = 0; at < text.size();) {
        const size_t kind = BeginAt(text, at);
        if (kind == kBegin.npos) {
            last(SealedAs::Text) += Next(text, at);
        } else {
            last(static_cast<SealedAs>(kind)) += Open(text, at, at + SealedBeginning(text.substr(at)));
        }
    }
    return parts;
}

std::string WithOpenBeginning(std::string_view command) {
    const size_t size = SealedBeginning(command);
    std::string whole;
    AddAsItStands(whole, Opened(command.substr(0, size)));
    return whole.append(command.substr(size));
}

bool HasSealed(std::string_view text) {
    return text.find(kSign) != text.npos;
}

bool IsEmptyValue(std::string_view word) {
    return HasSealed(word) && Opened(word).empty();
}

size_t SealedBeginning(std::string_view text) {
    if (BeginAt(text, 0) == kBegin.npos) return 0;
    size_t at = 0;
    while (at < text.size() && !IsSign(text, at, kEnd)) ++at;
    return std::min(at + 2, text.size());
}

size_t SizeInSealed(std::string_view text, size_t opened) {
    if (!HasSealed(text.substr(0, opened))) return std::min(opened, text.size());
    size_t at = 0;
    while (opened > 0 && at < text.size()) opened -= Next(text, at).size();
    return IsSign(text, at, kEnd) ? at + 2 : at;
}

size_t SecondOfSealedQuotes(std::string_view text, char quote) {
    const char letter = kLetters[kSealed.find(quote)];
    return IsSign(text, 0, letter) && IsSign(text, 2, letter) ? 2 : 0;
}

}  // namespace weft
