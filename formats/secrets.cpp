#include "formats/secrets.h"

#include <algorithm>
#include <optional>

#include "host/texts.h"

namespace weft {
namespace {

/// What is missing here is shown in logs, traces, messages and lists of processes.
struct SecretName {
    enum Where { Option, Value, Both };  // "-token x", "token=x"

    std::string_view text;
    Where where = Both;
    bool isWhole = false;  ///< else it ends a word of the name
};
constexpr SecretName kSecretNames[] = {
    {"password"},
    {"passwd"},
    {"passphrase"},
    {"pass"},
    {"pwd"},
    {"pw"},
    {"secret"},
    {"token"},
    {"session"},
    {"authorization"},
    {"credential"},
    {"credentials"},
    {"cookie"},
    {"key", SecretName::Value},  // many options of that name take a file
    {"api-key", SecretName::Option},
    {"apikey", SecretName::Option},
    {"access-key", SecretName::Option},
    {"account-key", SecretName::Option},
    {"secret-key", SecretName::Option},
    {"signature", SecretName::Value},
    {"sessionid", SecretName::Value},
    {"session-id", SecretName::Value},
    {"sessid", SecretName::Value},
    {"sid", SecretName::Value, true},
    {"sig", SecretName::Value, true},
    {"code", SecretName::Value, true},
    {"p", SecretName::Option, true},
    {"ac", SecretName::Option, true},
    {"acct", SecretName::Option, true},
    {"passin", SecretName::Option, true},
    {"passout", SecretName::Option, true},
};
/// Values of these may have blanks in texts of connections: "DSN=x;PWD=my secret;A=1".
constexpr std::string_view kWithBlanks[] = {"pwd", "password", "passphrase"};

bool EndsIn(std::string_view name, std::string_view end) {
    return name.size() >= end.size() && EqualFolded(name.substr(name.size() - end.size()), end);
}

bool IsLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
bool IsOfName(char c) {
    return IsLetter(c) || (c >= '0' && c <= '9') || c == '_' || c == '-' || c == '.';
}

/// Whether a word of the name ends there: "accessToken" has two.
bool IsWordEnd(std::string_view name, size_t at) {
    if (at == name.size() || !IsLetter(name[at])) return true;
    const auto isCapital = [](char c) { return c <= 'Z'; };
    return isCapital(name[at]) && !isCapital(name[at - 1]);
}

/// A name and the sign behind it: "PWD=", "X-Api-Key:", "\"password\":".
struct Assignment {
    size_t begin;
    std::string_view name;
    bool isQuoted;
};
Assignment AssignmentAt(std::string_view text, size_t sign) {
    size_t end = sign;
    while (end > 0 && (text[end - 1] == '"' || text[end - 1] == '\\')) --end;
    size_t begin = end;
    while (begin > 0 && IsOfName(text[begin - 1])) --begin;
    return {begin, text.substr(begin, end - begin), end < sign};
}

/// "?name=x" or "&name=x"
bool IsInUrl(std::string_view text, const Assignment& found) {
    return found.begin > 0 && (text[found.begin - 1] == '?' || text[found.begin - 1] == '&');
}

/// A colon stands in many texts; behind a header's name a value follows, and behind a name in quotes.
bool HasValue(std::string_view text, const Assignment& found, char sign) {
    constexpr std::string_view kOrdinary[] = {"key", "code"};  // but for URLs
    if (sign == '=' && !IsInUrl(text, found) &&
        std::ranges::any_of(kOrdinary, [&](std::string_view word) { return EqualFolded(word, found.name); }))
        return false;
    if (sign == '=') return !found.isQuoted && IsSecretName(found.name);
    const bool isHeader = found.name.find('-') != found.name.npos || EqualFolded(found.name, "authorization") ||
                          EqualFolded(found.name, "cookie");
    return (found.isQuoted || isHeader) && IsSecretName(found.name);
}

/// Where a value in quotes or braces ends, behind its last sign; null for another one.
std::optional<size_t> EnclosedEnd(std::string_view text, size_t start) {
    constexpr std::string_view kOpening = "'\"{", kClosing = "'\"}";
    const size_t sign = start < text.size() ? kOpening.find(text[start]) : text.npos;
    if (sign == text.npos) return std::nullopt;
    const size_t end = text.find(kClosing[sign], start + 1);
    return end == text.npos ? text.size() : end + 1;
}

size_t ValueEnd(std::string_view text, size_t start, const Assignment& found, char sign) {
    if (found.isQuoted) {
        const size_t value = std::min(text.find_first_not_of(" \\", start), text.size());
        if (value < text.size() && text[value] == '"') return std::min(text.find('"', value + 1), text.size() - 1) + 1;
        return std::min(text.find_first_of(",}", start), text.size());
    }
    if (const std::optional<size_t> end = EnclosedEnd(text, start)) return *end;
    if (sign == ':') return std::min(text.find_first_of("'\"\r\n", start), text.size());
    // Texts of connections have blanks in their values.
    const bool mayHaveBlanks = !IsInUrl(text, found) && std::ranges::any_of(kWithBlanks, [&](std::string_view name) {
        return EndsIn(found.name, name);
    });
    return std::min(text.find_first_of(mayHaveBlanks ? ";'\"\r\n" : " \t\r\n&;#'\"", start), text.size());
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
std::string MaskPassword(std::string_view url) {
    size_t begin = url.find("//");
    begin = begin == url.npos ? url.find_first_not_of("'\"") : begin + 2;
    begin = std::min(begin, url.size());
    const std::string_view authority = url.substr(begin, LoginEnd(url.substr(begin)));
    const size_t at = authority.rfind('@');
    const size_t colon = authority.substr(0, at).find(':');
    if (at == url.npos || colon == url.npos) return std::string(url);
    std::string masked(url.substr(0, begin + colon + 1));
    return masked.append(kMask).append(url.substr(begin + at));
}

/// Whoever knows the address of a hook, or of a bot, may use it: "https://hooks.example.com/T1/x", "/bot12:x/send".
std::string MaskHook(std::string url) {
    const std::string_view path = std::string_view(url).substr(0, url.find_first_of("?'\""));
    size_t begin = std::min(path.find('/', FindFolded(path, "hook")), path.size()), end = path.size();
    if (const size_t bot = path.find("/bot"); bot != path.npos && path.find(':', bot) != path.npos) {
        begin = bot;
        end = std::min(path.find('/', bot + 1), path.size());
    }
    return begin + 1 < end ? url.replace(begin + 1, end - begin - 1, kMask) : url;
}

}  // namespace

bool IsSecretName(std::string_view name) {
    return std::ranges::any_of(kSecretNames, [name](const SecretName& secret) {
        if (secret.where == SecretName::Option) return false;
        if (secret.isWhole) return EqualFolded(name, secret.text);
        for (size_t at = 0; (at = FindFolded(name, secret.text, at)) != name.npos;)
            if (IsWordEnd(name, at += secret.text.size())) return true;
        return false;
    });
}

bool IsSecretOption(std::string_view word) {
    const size_t dashes = word.find_first_not_of('-');
    if (dashes != 1 && dashes != 2) return false;
    word.remove_prefix(dashes);
    while (!word.empty() && word.back() >= '0' && word.back() <= '9') word.remove_suffix(1);
    return std::ranges::any_of(kSecretNames, [word](const SecretName& secret) {
        return secret.where != SecretName::Value &&
               (secret.isWhole ? EqualFolded(word, secret.text) : EndsIn(word, secret.text));
    });
}

std::string MaskSecrets(std::string text) {
    for (size_t sign = 0; (sign = text.find_first_of("=:", sign)) != text.npos; ++sign) {
        const Assignment found = AssignmentAt(text, sign);
        const size_t begin = sign + 1;
        if (!HasValue(text, found, text[sign]) || text.compare(begin, kMask.size(), kMask) == 0) continue;
        const size_t end = ValueEnd(text, begin, found, text[sign]);
        text.replace(begin, end - begin, kMask);
    }
    return text;
}

std::string GetMaskedUrl(std::string_view url) {
    return MaskSecrets(MaskHook(MaskPassword(url)));
}

}  // namespace weft
