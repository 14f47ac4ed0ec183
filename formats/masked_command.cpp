#include <algorithm>
#include <iterator>

#include "formats/adapters.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr std::string_view kMask = "***";
constexpr std::string_view kBlanks = " \t\r\n";

/// Options whose next word is a password. Some adapters shorten theirs to -p.
constexpr std::string_view kPasswordOptions[] = {"-p",     "-pw",    "-pwd",        "-pass",       "-password",
                                                 "-cpass", "-kpass", "-passphrase", "-passphrase2"};
/// What a password follows within connection texts, up to a ";" or within quotes or braces.
constexpr std::string_view kPasswordKeys[] = {"pwd=", "password="};

/// The end of the word that begins at `start`, with its quotes.
size_t WordEnd(std::string_view text, size_t start) {
    const char first = text[start];
    if (first == '\'' || first == '"') {
        const size_t quote = text.find(first, start + 1);
        return quote == std::string_view::npos ? text.size() : quote + 1;
    }
    return std::min(text.find_first_of(kBlanks, start), text.size());
}

/// user:password@host, at most up to the host's end.
std::string MaskUrl(std::string_view word) {
    const size_t begin = word.find("//");
    if (begin == std::string_view::npos) return std::string(word);
    const std::string_view authority = word.substr(begin + 2, word.find_first_of("/?#", begin + 2) - begin - 2);
    const size_t at = authority.rfind('@');
    const size_t colon = authority.substr(0, at).find(':');
    if (at == std::string_view::npos || colon == std::string_view::npos) return std::string(word);
    std::string masked(word.substr(0, begin + 2 + colon + 1));
    return masked.append(kMask).append(word.substr(begin + 2 + at));
}

size_t ValueEnd(std::string_view text, size_t start) {
    constexpr std::string_view kOpening = "'\"{", kClosing = "'\"}";
    const size_t quote = start < text.size() ? kOpening.find(text[start]) : std::string_view::npos;
    if (quote == std::string_view::npos) return std::min(text.find_first_of(";'\"", start), text.size());
    const size_t end = text.find(kClosing[quote], start + 1);
    return end == std::string_view::npos ? text.size() : end + 1;
}

std::string MaskKeys(std::string text) {
    for (std::string_view key : kPasswordKeys) {
        for (size_t at = 0; (at = FindFolded(std::string_view(text), key, at)) != std::string::npos;) {
            at += key.size();
            text.replace(at, ValueEnd(text, at) - at, kMask);
            at += kMask.size();
        }
    }
    return text;
}

}  // namespace

std::string GetAdptMaskedCmd(std::string_view command) {
    std::string masked;
    bool passwordFollows = false;
    for (size_t at = 0; at < command.size();) {
        const size_t start = std::min(command.find_first_not_of(kBlanks, at), command.size());
        masked.append(command.substr(at, start - at));
        if (start == command.size()) break;
        at = WordEnd(command, start);
        const std::string_view word = command.substr(start, at - start);
        masked.append(passwordFollows ? std::string(kMask) : MaskUrl(word));
        passwordFollows = std::any_of(std::begin(kPasswordOptions), std::end(kPasswordOptions),
                                      [word](std::string_view option) { return EqualFolded(word, option); });
    }
    return MaskKeys(std::move(masked));
}

}  // namespace weft
