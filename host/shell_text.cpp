#include "host/shell_text.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "host/paths.h"

namespace weft {
namespace {

bool Has(std::string_view letters, char c) {
    return letters.find(c) != letters.npos;
}

template <size_t N>
bool IsOneOf(const std::string_view (&names)[N], std::string_view word) {
    return std::ranges::find(names, SplitPath(word).Name()) != std::end(names);
}

/// The text that a shell will read, so far, of which the last word is a part; null when it is for no shell.
std::optional<std::string> TextForShell(const std::vector<std::string>& words) {
    // Behind these, with their own options, stands the program.
    constexpr std::string_view kBefore[] = {"sudo",    "env",     "nice", "timeout", "nohup", "setsid",
                                            "sshpass", "command", "exec", "time",    "if",    "while",
                                            "until",   "then",    "else", "do",      "!",     "xargs"};
    constexpr std::string_view kWithText[] = {"su", "runuser", "flock", "script"}, kJoining[] = {"ssh", "eval"};
    constexpr std::string_view kWithValue = "BbcDEeFIiJLlmOopQRSWw";  // options of ssh
    const size_t last = words.size() - 1;
    if (FindShell(words).text == last) return words[last];
    const bool mayFollow = IsOneOf(kBefore, words[0]) || words[0].find('=') != std::string::npos;
    const auto end = mayFollow ? words.end() : words.begin() + 1;
    const auto program = std::find_if(words.begin(), end, [&](const std::string& word) {
        return IsOneOf(kWithText, word) || IsOneOf(kJoining, word);
    });
    if (program == end) return std::nullopt;
    if (IsOneOf(kWithText, *program))
        return last > 0 && words[last - 1] == "-c" ? std::optional(words[last]) : std::nullopt;

    size_t first = static_cast<size_t>(program - words.begin()) + 1;
    if (*program != "eval") {
        while (first < last && words[first].starts_with('-'))
            first += words[first].size() == 2 && Has(kWithValue, words[first][1]) ? 2 : 1;
        ++first;  // the host
    }
    if (first > last) return std::nullopt;
    std::string text = words[first];
    while (++first <= last) text.append(" ").append(words[first]);
    return text;
}

/// The words of the command with which a shell's text ends; the last one is what stands directly before the end.
std::vector<std::string> LastCommand(std::string_view text) {
    std::vector<std::string> words(1);
    char quote = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        const bool isCommand = quote != '\'' && (c == '`' || (c == '(' && (!quote || text[i - 1] == '$')));
        if (isCommand || (!quote && Has(";|&\n(){}", c))) {
            words.assign(1, {});
            quote = 0;
        } else if (c == '\\' && quote != '\'' && i + 1 < text.size()) {
            words.back() += text[++i];
        } else if (quote ? c == quote : Has("'\"", c)) {
            quote = quote ? '\0' : c;
        } else if (quote || !Has(" \t", c)) {
            words.back() += c;
        } else if (!words.back().empty()) {
            words.emplace_back();
        }
    }
    return words;
}

/// As a part of a shell's word in which that quote is open.
std::string QuotedWithin(char quote, std::string_view value) {
    std::string text;
    for (const char c : value) {
        if (quote == '"') {
            if (Has("\"\\$`", c)) text += '\\';
            text += c;
        } else if (c == '\'') {
            text += "'\"'\"'";
        } else {
            text += c;
        }
    }
    return Has("'\"", quote) ? text : "'" + text + "'";
}

/// The quotes and the brackets of commands that are open at the end of a shell's text, the innermost last.
std::string OpenQuotes(std::string_view text) {
    std::string open;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i], inner = open.empty() ? '\0' : open.back(), end = inner == '(' ? ')' : inner;
        if (inner == '\'') {
            if (c == inner) open.pop_back();
        } else if (c == '\\') {
            ++i;
        } else if (!open.empty() && c == end) {
            open.pop_back();
        } else if (c == '"' || c == '`' || (c == '\'' && inner != '"') ||
                   (c == '(' && (inner != '"' || (i > 0 && text[i - 1] == '$')))) {
            open.push_back(c);
        }
    }
    return open;
}

/// A shell takes a command between backquotes apart twice; the first time nothing but \ keeps a character from it.
std::string ForBackquotes(std::string_view text) {
    std::string kept;
    for (const char c : text) {
        if (Has("\\$`", c)) kept += '\\';
        kept += c;
    }
    return kept;
}

}  // namespace

ShellPlaces FindShell(const std::vector<std::string>& words) {
    constexpr std::string_view kShells[] = {"sh", "ash", "bash", "dash", "ksh", "zsh"};
    const auto shell = std::ranges::find_if(words, [&](const std::string& word) {
        return std::ranges::find(kShells, SplitPath(std::string_view(word)).Name()) != std::end(kShells);
    });
    const auto place = static_cast<size_t>(shell - words.begin());
    for (size_t i = place + 1; i + 1 < words.size() && words[i].starts_with('-'); ++i) {
        if (words[i].ends_with('c') && !words[i].starts_with("--")) return {place, i + 1};
        if (words[i].ends_with('o')) ++i;  // "-o pipefail"
    }
    return {};
}

char OpenQuote(std::string_view text) {
    const std::string open = OpenQuotes(text);
    return open.empty() ? '\0' : open.back();
}

std::string ForShellsOf(const std::vector<std::string>& words, std::string value) {
    const std::optional<std::string> text = TextForShell(words);
    if (!text) return value;
    value = ForShellsWithin(*text, std::move(value));
    constexpr std::string_view kSpecial = " \t\r\n'\"\\$`;&|<>()[]{}*?#~!^";
    if (value.find_first_of(kSpecial) == value.npos) return value;
    const std::string open = OpenQuotes(*text);
    value = QuotedWithin(open.empty() ? '\0' : open.back(), value);
    for (const char quote : open)
        if (quote == '`') value = ForBackquotes(value);
    return value;
}

std::string ForShellsWithin(std::string_view text, std::string value) {
    return ForShellsOf(LastCommand(text), std::move(value));
}

}  // namespace weft
