#include "launcher/wildcards.h"

#include <algorithm>
#include <cctype>

#include "formats/adapter_words.h"
#include "formats/sealed_paths.h"
#include "formats/sealed_values.h"
#include "host/child_process.h"
#include "host/paths.h"
#include "host/shell_text.h"
#include "host/texts.h"

namespace weft::launcher {
namespace {

constexpr std::string_view kWildcards = "*?", kBlanks = " \t\r\n", kQuotes = "'\"";

bool IsControl(char c) {
    constexpr char kDelete = 0x7F;
    return static_cast<unsigned char>(c) < ' ' || c == kDelete;
}

std::string Replace(std::string_view text, std::string_view wildcard) {
    std::string result;
    for (const char c : text) {
        if (c == '*') {
            result += wildcard;
        } else {
            result += c;
        }
    }
    return result;
}

/// Options that take a word for a name or for data; others may be the command itself.
bool IsPlainOption(std::string_view word) {
    constexpr std::string_view kOptions[] = {"-file", "-f",     "-stdin", "-<",    "-trace",
                                             "-t",    "-audit", "-a",     "-name", "-nm"};
    return std::ranges::any_of(kOptions, [&](std::string_view option) { return EqualFolded(option, word); });
}

/// Whether the place is in a statement for a database.
enum class Statement : uint8_t { None, Code, Text };
Statement StatementAt(std::string command, size_t at) {
    constexpr std::string_view kStatements[] = {"-query", "-trig"};
    constexpr char kMark = '\1';
    command[at] = kMark;
    const std::vector<std::string> words = AdapterWords(command);
    for (size_t i = 1; i < words.size(); ++i) {
        const size_t size = words[i].find(kMark);
        const auto isBefore = [&](std::string_view option) { return EqualFolded(option, words[i - 1]); };
        if (size == words[i].npos || std::ranges::none_of(kStatements, isBefore)) continue;
        const auto quotes = std::ranges::count(words[i].substr(0, size), '\'');
        return quotes % 2 != 0 ? Statement::Text : Statement::Code;
    }
    return Statement::None;
}

/// Whether a text with blanks or brackets, in place of the "*" there, is one word for whoever gets it: the adapter
/// reads options, a command among them is read as words, and one of these perhaps by a shell.
bool StaysOneWord(std::string command, size_t at) {
    constexpr std::string_view kProbe = "\1 \1";
    command.replace(at, 1, kProbe);
    const auto find = [&](const std::vector<std::string>& words) {
        return std::ranges::find_if(words, [&](const std::string& word) { return word.find(kProbe) != word.npos; });
    };
    const std::vector<std::string> options = AdapterWords(command);
    const auto option = find(options);
    if (option == options.end()) return false;
    if (option != options.begin() && IsPlainOption(option[-1])) return true;
    for (command = *option;;) {
        const std::vector<std::string> words = CommandWords(command);
        const auto word = find(words);
        if (word == words.end()) return false;
        std::vector<std::string> before(words.begin(), word + 1);
        before.back().resize(word->find(kProbe));
        const std::optional<std::string> text = TextForShell(before);
        if (!text) return true;
        const char quote = OpenQuote(*text);
        if (quote == 0 || kQuotes.find(quote) == kQuotes.npos) return false;
        command = *word;
    }
}

/// In a URL "Order #7" would end at its "#", and "a&b" would be two values. Letters of other alphabets may stand there
/// as they are: whoever sends the URL writes them as its server wants them.
std::string EscapedForUrl(std::string_view name) {
    constexpr std::string_view kPlain = "-._~", kDigits = "0123456789ABCDEF";
    std::string escaped;
    for (const char c : name) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte > 0x7F || std::isalnum(byte) || kPlain.find(c) != kPlain.npos) {
            escaped += c;
        } else {
            escaped.append({'%', kDigits[byte >> 4], kDigits[byte & 0xF]});
        }
    }
    return escaped;
}

}  // namespace

std::optional<std::string> WildcardText(std::string_view pattern, std::string_view name) {
    const size_t first = pattern.find_first_of(kWildcards);
    if (first == pattern.npos) return std::nullopt;
    const size_t behind = pattern.size() - pattern.find_last_of(kWildcards) - 1;
    if (name.size() < first + behind) return std::nullopt;
    return std::string(name.substr(first, name.size() - first - behind));
}

std::optional<std::string> FillPath(std::string_view text, std::string_view wildcard) {
    if (text.find('*') == text.npos) return std::string(text);
    if (wildcard.find_first_of("/\\") != wildcard.npos || std::ranges::any_of(wildcard, IsControl)) return std::nullopt;
    const std::string path = Replace(text, wildcard);
    // Part by part: dots that the stored path has itself are its own.
    const auto takePart = [](std::string_view& rest) {
        const std::string_view part = rest.substr(0, rest.find_first_of("/\\"));
        rest.remove_prefix(std::min(rest.size(), part.size() + 1));
        return part;
    };
    for (std::string_view stored = text, rest = path; !rest.empty();) {
        const std::string_view part = takePart(rest);
        if (part != takePart(stored) && (part == "." || part == "..")) return std::nullopt;
    }
    return path;
}

std::optional<std::string> FillCommand(std::string_view text, std::string_view wildcard, bool mayReachShell) {
    constexpr std::string_view kOfShells = "$`\\;&|<>*?[~#!", kBrackets = "()";
    size_t place = text.find('*');
    Statement statement = Statement::None;
    for (; place != text.npos; place = text.find('*', place + 1))
        if (statement = StatementAt(std::string(text), place); statement != Statement::Code) break;
    if (place == text.npos) return std::string(text);
    if (std::ranges::any_of(wildcard, IsControl)) return std::nullopt;
    if (statement == Statement::Text && wildcard.find('\\') != wildcard.npos) return std::nullopt;
    if (mayReachShell && (wildcard.find_first_of(kOfShells) != wildcard.npos || wildcard.find(" -") != wildcard.npos))
        return std::nullopt;
    char quote = 0;
    size_t wordStart = 0;
    for (size_t at = 0; at < place; ++at) {
        const char c = text[at];
        if (quote == 0 && kQuotes.find(c) != kQuotes.npos) {
            quote = c;
        } else if (c == quote) {
            quote = 0;
        } else if (quote == 0 && kBlanks.find(c) != kBlanks.npos) {
            wordStart = at + 1;
        }
    }
    // Other programs may want the names in their URLs as they are.
    const bool isInUrl = !mayReachShell && text.substr(wordStart, place - wordStart).find("://") != text.npos;
    const std::string name = isInUrl ? EscapedForUrl(wildcard) : std::string(wildcard);
    // Brackets end a shell's word, too. Copies of a file often have them: "orders (1).csv".
    const bool endsWords =
        name.find_first_of(kBlanks) != name.npos || (mayReachShell && name.find_first_of(kBrackets) != name.npos);
    const bool isUnsafe = name.find_first_of(kQuotes) != name.npos ||
                          (endsWords && (quote == 0 || (mayReachShell && !StaysOneWord(std::string(text), place)))) ||
                          (quote == 0 && wordStart == place && name.starts_with('-'));
    const auto with = [&](std::string_view filled) {
        return std::string(text.substr(0, place)).append(filled).append(text.substr(place + 1));
    };
    if (isUnsafe || !LeadingOut(with(Sealed(name))).empty()) return std::nullopt;
    return with(name);
}

}  // namespace weft::launcher
