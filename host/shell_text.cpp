#include "host/shell_text.h"

#include <algorithm>
#include <iterator>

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

/// These hand their last word to a shell, behind "-c", or all of them as one text.
constexpr std::string_view kWithText[] = {"su", "runuser", "flock", "script"}, kJoining[] = {"ssh", "eval"};

/// Where such a program stands; the number of words without one.
size_t FindCaller(const std::vector<std::string>& words) {
    // Behind these, with their own options, stands the program.
    constexpr std::string_view kBefore[] = {"sudo",    "env",     "nice", "timeout", "nohup", "setsid",
                                            "sshpass", "command", "exec", "time",    "if",    "while",
                                            "until",   "then",    "else", "do",      "!",     "xargs"};
    const bool mayFollow = !words.empty() && (IsOneOf(kBefore, words[0]) || words[0].find('=') != std::string::npos);
    for (size_t i = 0; i < (mayFollow ? words.size() : std::min<size_t>(words.size(), 1)); ++i)
        if (IsOneOf(kWithText, words[i]) || IsOneOf(kJoining, words[i])) return i;
    return words.size();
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

std::optional<std::string> TextForShell(const std::vector<std::string>& words) {
    constexpr std::string_view kWithValue = "BbcDEeFIiJLlmOopQRSWw";  // options of ssh
    const size_t last = words.size() - 1, caller = FindCaller(words);
    if (FindShell(words).text == last) return words[last];
    if (caller == words.size()) return std::nullopt;
    if (IsOneOf(kWithText, words[caller]))
        return last > 0 && words[last - 1] == "-c" ? std::optional(words[last]) : std::nullopt;

    size_t first = caller + 1;
    if (words[caller] != "eval") {
        while (first < last && words[first].starts_with('-'))
            first += words[first].size() == 2 && Has(kWithValue, words[first][1]) ? 2 : 1;
        ++first;  // the host
    }
    if (first > last) return std::nullopt;
    std::string text = words[first];
    while (++first <= last) text.append(" ").append(words[first]);
    return text;
}

ShellPlaces FindShell(const std::vector<std::string>& words) {
    constexpr std::string_view kShells[] = {"sh", "ash", "bash", "dash", "ksh", "zsh"};
    const auto shell = std::ranges::find_if(words, [&](const std::string& word) {
        return std::ranges::find(kShells, SplitPath(std::string_view(word)).Name()) != std::end(kShells);
    });
    const auto place = static_cast<size_t>(shell - words.begin());
    // Of "ssh host sh -c 'cat in'" another shell reads all words before this one does.
    if (const size_t caller = FindCaller(words); caller < place && IsOneOf(kJoining, words[caller])) return {};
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
