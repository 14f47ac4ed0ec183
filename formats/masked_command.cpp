#include <algorithm>
#include <iterator>
#include <span>

#include "formats/adapters.h"
#include "formats/masked_url.h"
#include "formats/sealed_values.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr std::string_view kMask = "***";
constexpr std::string_view kBlanks = " \t\r\n";

/// Options whose next word is a password. Some adapters shorten theirs to -p.
constexpr std::string_view kPasswordOptions[] = {"-p",     "-pw",    "-pwd",        "-pass",        "-password",
                                                 "-cpass", "-kpass", "-passphrase", "-passphrase2", "-token",
                                                 "-acct",  "-ac",    "-passin",     "-passout"};
/// Options whose next word may be a user with a password: "curl -u me:secret".
constexpr std::string_view kLoginOptions[] = {"-u", "-user"};
/// Options whose next word is a URL, which may begin with the user.
constexpr std::string_view kUrlOptions[] = {"-url", "-proxy", "-socks", "-firewall", "-fw"};
/// What a password follows within connection texts and header lines, up to a ";" or within quotes or braces.
constexpr std::string_view kPasswordKeys[] = {"pwd=", "password=", "passphrase=", "authorization:", "-key:", "-token:"};

/// The ends of names whose values in URLs let people in: "?access_token=x&page=2".
constexpr std::string_view kSecretParameters[] = {"token", "key", "secret", "password", "signature"};

/// With one hyphen or two.
bool IsOneOf(std::span<const std::string_view> options, std::string_view word) {
    word.remove_prefix(word.starts_with("--") ? 1 : 0);
    return std::ranges::any_of(options, [word](std::string_view option) { return EqualFolded(word, option); });
}

/// The length of the option and its sign in -password:x and -password=x, else 0.
size_t LengthBeforePassword(std::string_view word) {
    const size_t sign = word.find_first_of(":=");
    return sign != std::string_view::npos && IsOneOf(kPasswordOptions, word.substr(0, sign)) ? sign + 1 : 0;
}

/// The end of the word that begins at `start`, with its quotes.
size_t WordEnd(std::string_view text, size_t start) {
    const char first = text[start];
    if (first == '\'' || first == '"') {
        const size_t quote = text.find(first, start + 1);
        return quote == std::string_view::npos ? text.size() : quote + 1;
    }
    return std::min(text.find_first_of(kBlanks, start), text.size());
}

/// Behind the parenthesis in PGP(-PW x), which opens the command of a second adapter; `start` when there is none.
size_t OpenedCommand(std::string_view text, size_t start) {
    const size_t at = text.find_first_of(" \t\r\n-:=/@'\"(", start);
    return at != text.npos && text[at] == '(' ? at + 1 : start;
}

/// Where user:password@host ends at the latest. Passwords may hold "?" and "#", and people write them with a "/", too:
/// what stands behind the colon is a port only when it is a number.
size_t LoginEnd(std::string_view text) {
    const size_t slash = std::min(text.find('/'), text.size());
    const std::string_view server = text.substr(0, slash);
    const size_t colon = server.find(':');
    if (colon == server.npos || server.starts_with('[') || server.find('@') != server.npos) return slash;
    const bool isPort = server.find_first_not_of("0123456789", colon + 1) == server.npos;
    return isPort ? slash : text.size();
}

/// user:password@host, at most up to the host's end.
std::string MaskUserOf(std::string_view word, bool isUrl) {
    size_t begin = word.find("//");
    if (begin == std::string_view::npos && !isUrl) return std::string(word);
    begin = begin == std::string_view::npos ? word.find_first_not_of("'\"") : begin + 2;
    begin = std::min(begin, word.size());
    const std::string_view authority = word.substr(begin, LoginEnd(word.substr(begin)));
    const size_t at = authority.rfind('@');
    const size_t colon = authority.substr(0, at).find(':');
    if (at == std::string_view::npos || colon == std::string_view::npos) return std::string(word);
    std::string masked(word.substr(0, begin + colon + 1));
    return masked.append(kMask).append(word.substr(begin + at));
}

std::string MaskUrl(std::string_view word, bool isUrl) {
    const bool hasServer = isUrl || word.find("//") != word.npos;
    std::string masked = MaskUserOf(word, isUrl);
    return hasServer ? MaskUrlParameters(std::move(masked)) : masked;
}

std::string MaskLogin(std::string_view word) {
    const size_t colon = word.find(':');
    if (colon == std::string_view::npos) return std::string(word);
    const bool isQuoted = word[0] == '\'' || word[0] == '"';
    return std::string(word.substr(0, colon + 1)).append(kMask).append(word.substr(0, isQuoted ? 1 : 0));
}

/// A quoted word may itself be a command: -cmd 'load -password x'.
std::string MaskWord(std::string_view word, bool isUrl) {
    const bool isQuoted = word.size() > 2 && (word[0] == '\'' || word[0] == '"') && word.back() == word[0];
    if (!isQuoted || word.find_first_of(kBlanks) == std::string_view::npos) return MaskUrl(word, isUrl);
    std::string masked(1, word[0]);
    return masked.append(GetAdptMaskedCmd(word.substr(1, word.size() - 2))).append(1, word[0]);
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

/// Commands may be written as tags: <pass>x</pass>.
template <class Mask>
std::string MaskTags(std::string text, std::span<const std::string_view> options, Mask mask) {
    for (std::string_view option : options) {
        const std::string name(option.substr(option.find_first_not_of('-')));
        const std::string begin = "<" + name + ">", end = "</" + name + ">";
        for (size_t at = 0; (at = FindFolded(std::string_view(text), begin, at)) != std::string::npos;) {
            at += begin.size();
            const size_t length = std::min(FindFolded(std::string_view(text), end, at), text.size()) - at;
            text.replace(at, length, mask(std::string_view(text).substr(at, length)));
        }
    }
    return text;
}

}  // namespace

std::string MaskUrlParameters(std::string url) {
    for (size_t at = url.find('?'); at < url.size(); at = url.find('&', at)) {
        const size_t begin = ++at;
        const size_t end = std::min(url.find_first_of(" &#'\"", begin), url.size()), sign = url.find('=', begin);
        if (sign >= end) continue;
        const std::string_view name = std::string_view(url).substr(begin, sign - begin);
        const bool isSecret = std::ranges::any_of(kSecretParameters, [&](std::string_view ending) {
            return name.size() >= ending.size() && EqualFolded(name.substr(name.size() - ending.size()), ending);
        });
        if (isSecret) url.replace(sign + 1, end - sign - 1, kMask);
    }
    return url;
}

bool EndsInSecret(std::string_view command) {
    return GetAdptMaskedCmd(command).ends_with(kMask);
}

std::string GetMaskedUrl(std::string_view url) {
    return MaskUrl(url, true);
}

std::string GetAdptMaskedCmd(std::string_view command) {
    std::string masked;
    enum class Next { Any, Password, Login, Url } next = Next::Any;
    for (size_t at = 0; at < command.size();) {
        const size_t start = std::min(command.find_first_not_of(kBlanks, at), command.size());
        masked.append(command.substr(at, start - at));
        if (start == command.size()) break;
        at = next != Next::Any ? start : OpenedCommand(command, start);
        if (at > start) {
            masked.append(command.substr(start, at - start));
            continue;
        }
        at = WordEnd(command, start);
        const std::string_view word = command.substr(start, at - start);
        const size_t before = next == Next::Password ? 0 : LengthBeforePassword(word);
        if (before != 0 && before < word.size()) {
            masked.append(word.substr(0, before)).append(kMask);
            at = WordEnd(command, start + before);  // it may be quoted
            next = Next::Any;
            continue;
        }
        masked.append(next == Next::Password ? std::string(kMask)
                      : next == Next::Login  ? MaskLogin(word)
                                             : MaskWord(word, next == Next::Url));
        next = before != 0 || IsOneOf(kPasswordOptions, word) ? Next::Password
               : IsOneOf(kLoginOptions, word)                 ? Next::Login
               : IsOneOf(kUrlOptions, word)                   ? Next::Url
                                                              : Next::Any;
    }
    masked = MaskTags(MaskKeys(std::move(masked)), kPasswordOptions, [](std::string_view) { return kMask; });
    return Opened(MaskTags(std::move(masked), kUrlOptions, GetMaskedUrl));
}

}  // namespace weft
