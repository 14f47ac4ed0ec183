/*
 * Takes the text that stood for the wildcards out of an arrived name and puts it into other paths
 * and commands. WildcardText gets it; FillPath and FillCommand insert it and return nothing when
 * it could change the meaning of what surrounds it. What counts as such depends on the place: a
 * part of a path, a quoted word, a literal in a statement or a URL.
 */
#include "launcher/wildcards.h"

#include <algorithm>
#include <cctype>

#include "formats/adapter_words.h"
#include "formats/sealed_paths.h"
#include "formats/sealed_values.h"
#include "host/paths.h"
#include "host/texts.h"

namespace weft::launcher {
namespace {

constexpr std::string_view kWildcards = "*?";

bool IsControl(char c) {
    constexpr char kDelete = 0x7F;
    // Compared as unsigned, since where char is signed the bytes of UTF-8 letters above 0x7F would
    // be negative and count as control characters.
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

/// Whether the place is in a statement for a database.
enum class Statement : uint8_t { None, Code, Text };
Statement StatementAt(std::string command, size_t at) {
    constexpr std::string_view kStatements[] = {"-query", "-trig"};
    constexpr char kMark = '\1';
    // The mark lets the place be found again after the split into words. An odd number of
    // apostrophes before it means a literal is open: in select * from t where n='*' the first star
    // is Code, the second Text.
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

/// As it stands within such quotes.
std::string WithDoubled(char quote, std::string_view text) {
    std::string doubled;
    for (const char c : text) doubled.append(c == quote ? 2 : 1, c);
    return doubled;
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
    // For A*.dat and A7.dat, first is 1 and behind is 4, which leaves "7". With several wildcards,
    // all from the first to the last is taken: A*_?.dat and A7_1.dat give "7_1". Shorter names are
    // refused before the subtraction could wrap.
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
    // The wildcard holds no separator, so both paths have equally many parts and can be walked in
    // step.
    for (std::string_view stored = text, rest = path; !rest.empty();) {
        const std::string_view part = takePart(rest);
        // takePart(stored) must stay in front, as it has to advance for each part. For in\* the
        // text ".." is refused, while ..\* keeps its own dots.
        if (part != takePart(stored) && (part == "." || part == "..")) return std::nullopt;
    }
    return path;
}

std::optional<std::string> FillCommand(std::string_view text, std::string_view wildcard, bool runsPrograms) {
    // Stars in the code of a statement, as in select *, are passed over; the first other one is
    // filled.
    size_t place = text.find('*');
    Statement statement = Statement::None;
    for (; place != text.npos; place = text.find('*', place + 1))
        if (statement = StatementAt(std::string(text), place); statement != Statement::Code) break;
    if (place == text.npos) return std::string(text);
    if (std::ranges::any_of(wildcard, IsControl)) return std::nullopt;
    // Some databases take a backslash as an escape, and one before the closing apostrophe would
    // keep the literal open.
    if (statement == Statement::Text && wildcard.find('\\') != wildcard.npos) return std::nullopt;

    std::optional<AdapterWord> word;
    do word = NextAdapterWord(text, word ? word->end : 0);
    while (word && word->end <= place);
    // Other programs may want the names in their URLs as they are.
    const bool isInUrl =
        word && !runsPrograms && text.substr(word->begin, place - word->begin).find("://") != text.npos;
    std::string value(wildcard);
    // The literal lies inside the word, so its apostrophes are doubled first and the word's quotes
    // after that: O'Neil becomes O''Neil, and in a word quoted with apostrophes O''''Neil.
    if (statement == Statement::Text) value = WithDoubled('\'', value);
    if (word && word->isQuoted) value = WithDoubled(text[word->begin], value);
    const auto with = [&](std::string_view filled) {
        std::string command;
        AddAsItStands(command, text.substr(0, place));
        command += filled;
        AddAsItStands(command, text.substr(place + 1));
        return command;
    };
    std::string sealed;
    AddSealed(sealed, value);
    const std::string command = with(sealed);
    if (!LeadingOut(command).empty()) return std::nullopt;
    // The URL form starts from the bare wildcard, as escaping turns quotes into %22 and %27 and
    // nothing needs doubling. It too is returned only if the sealed command passed LeadingOut.
    return isInUrl ? with(EscapedForUrl(wildcard)) : command;
}

}  // namespace weft::launcher
