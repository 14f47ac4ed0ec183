#include <algorithm>
#include <iterator>
#include <span>

#include "formats/adapters.h"
#include "formats/sealed_values.h"
#include "formats/secrets.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr std::string_view kBlanks = " \t\r\n";

/// Options whose next word may be a user with a password: "curl -u me:secret".
constexpr std::string_view kLoginOptions[] = {"-u", "-user"};
/// Options whose next word is a URL, which may begin with the user.
constexpr std::string_view kUrlOptions[] = {"-url", "-proxy", "-socks", "-firewall", "-fw"};

/// With one hyphen or two.
bool IsOneOf(std::span<const std::string_view> options, std::string_view word) {
    word.remove_prefix(word.starts_with("--") ? 1 : 0);
    return std::ranges::any_of(options, [word](std::string_view option) { return EqualFolded(word, option); });
}

/// The length of the option and its sign in -password:x and -password=x, else 0.
size_t LengthBeforePassword(std::string_view word) {
    const size_t sign = word.find_first_of(":=");
    return sign != std::string_view::npos && IsSecretOption(word.substr(0, sign)) ? sign + 1 : 0;
}

/// The end of the word that begins at `start`, with its quotes.
size_t WordEnd(std::string_view text, size_t start) {
    const char first = text[start];
    if (first == '\'' || first == '"') {
        size_t quote = text.find(first, start + 1);
        while (quote != text.npos && quote + 1 < text.size() && text[quote + 1] == first)  // two are one of the word
            quote = text.find(first, quote + 2);
        return quote == text.npos ? text.size() : quote + 1;
    }
    return std::min(text.find_first_of(kBlanks, start), text.size());
}

/// Behind the parenthesis in PGP(-PW x), which opens the command of a second adapter; `start` when there is none.
size_t OpenedCommand(std::string_view text, size_t start) {
    const size_t at = text.find_first_of(" \t\r\n-:=/@'\"(", start);
    return at != text.npos && text[at] == '(' ? at + 1 : start;
}

std::string MaskLogin(std::string_view word) {
    const size_t colon = word.find(':');
    if (colon == std::string_view::npos) return std::string(word);
    const bool isQuoted = word[0] == '\'' || word[0] == '"';
    return std::string(word.substr(0, colon + 1)).append(kMask).append(word.substr(0, isQuoted ? 1 : 0));
}

/// A quoted word may itself be a command: -cmd 'load -password x'.
std::string MaskWord(std::string_view word, bool isUrl) {
    if (isUrl) return GetMaskedUrl(word);
    const bool isQuoted = word.size() > 2 && (word[0] == '\'' || word[0] == '"') && word.back() == word[0];
    if (!isQuoted || word.find_first_of(kBlanks) == std::string_view::npos)
        return word.find("//") == word.npos ? std::string(word) : GetMaskedUrl(word);
    std::string masked(1, word[0]);
    return masked.append(GetAdptMaskedCmd(word.substr(1, word.size() - 2))).append(1, word[0]);
}

/// Commands may be written as tags: <pass>x</pass>.
std::string MaskTags(std::string text) {
    for (size_t open = 0; (open = text.find('<', open)) != text.npos; ++open) {
        const size_t begin = text.find('>', open) + 1;
        if (begin == 0) break;
        const std::string name = text.substr(open + 1, begin - open - 2), option = "-" + name;
        const bool isUrl = IsOneOf(kUrlOptions, option);
        if (name.starts_with('/') || (!isUrl && !IsSecretOption(option))) continue;
        const size_t end = std::min(FindFolded(std::string_view(text), "</" + name + ">", begin), text.size());
        const std::string value = text.substr(begin, end - begin);
        text.replace(begin, end - begin, isUrl ? GetMaskedUrl(value) : std::string(kMask));
    }
    return text;
}

}  // namespace

bool EndsInSecret(std::string_view command) {
    return GetAdptMaskedCmd(command).ends_with(kMask);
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
        next = before != 0 || IsSecretOption(word) ? Next::Password
               : IsOneOf(kLoginOptions, word)      ? Next::Login
               : IsOneOf(kUrlOptions, word)        ? Next::Url
                                                   : Next::Any;
    }
    return Opened(MaskTags(MaskSecrets(std::move(masked))));
}

std::string GetMaskedRule(std::string_view rule) {
    std::string masked, command;  // the texts that "+" has joined so far
    for (size_t at = 0; at < rule.size();) {
        const size_t begin = std::min(rule.find('"', at), rule.size());
        const std::string_view between = rule.substr(at, begin - at);
        masked.append(between);
        if (between.find(',') != between.npos) command.clear();
        at = begin;
        if (begin == rule.size()) break;
        at = WordEnd(rule, begin);
        std::string text(rule.substr(begin + 1, at - begin - 1));
        const bool hasEnd = text.ends_with('"');
        if (hasEnd) text.pop_back();
        for (size_t quote = 0; (quote = text.find("\"\"", quote)) != text.npos; ++quote) text.erase(quote, 1);
        // "-pass " + "x"
        std::string shown = EndsInSecret(command + "x") ? std::string(kMask) : GetAdptMaskedCmd(text);
        command += text;
        for (size_t quote = 0; (quote = shown.find('"', quote)) != shown.npos; quote += 2) shown.insert(quote, 1, '"');
        masked.append(1, '"').append(shown).append(hasEnd ? 1 : 0, '"');
    }
    return masked;
}

}  // namespace weft
