/*
 * Recognizes numbers, names and keywords in rule text that may contain full-width characters.
 * ClassesOf first replaces each UTF-16 unit by a simpler one that stands for its kind, and
 * ReadWord then measures a word in that copy. Both have the same length, so a position or length
 * found in the classes also holds in the text. The classes lose the value of digits outside the
 * basic range, so PlainNumber has to be given the original text.
 */
#include "design/ruleparse/parser/characters.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <vector>

#include "formats/opcodes.h"
#include "host/texts.h"

namespace weft::ruleparse {
namespace {

constexpr char16_t kFullWidthFirst = 0xFF01, kFullWidthLast = 0xFF5E, kWideBlank = 0x3000;

// Full-width signs become their ASCII twins: 0xFF0B gives 0xFF0B - 0xFF01 + 0x21 = 0x2B, a plus.
// Full-width letters do not, and count as other letters. Digits are tested first, so a full-width
// 7 becomes '1', which here means any digit.
char16_t ClassOf(char16_t unit) {
    if (unit <= kOtherLetter) return unit;
    if (u_isdigit(unit)) return '1';
    if (unit == kWideBlank) return ' ';
    if (unit < kFullWidthFirst || unit > kFullWidthLast) return kOtherLetter;
    const auto narrow = static_cast<char16_t>(unit - kFullWidthFirst + '!');
    return IsLetter(narrow) ? kOtherLetter : narrow;
}

template <class Predicate>
size_t RunLength(std::u16string_view text, size_t at, Predicate isPart) {
    const size_t start = at;
    while (at < text.size() && isPart(text[at])) ++at;
    return at - start;
}

Word ReadNumber(std::u16string_view classes, size_t start) {
    size_t at = start;
    const size_t whole = RunLength(classes, at, IsDigit);
    at += whole;
    const bool hasPoint = at < classes.size() && classes[at] == '.';
    const size_t fraction = hasPoint ? RunLength(classes, at + 1, IsDigit) : 0;
    // A point alone is no number, but "1." and ".5" are.
    if (whole + fraction == 0) return {};
    if (hasPoint) at += 1 + fraction;

    bool hasExponent = false;
    if (at < classes.size() && UpperAscii(classes[at]) == 'E') {
        size_t digits = at + 1;
        if (digits < classes.size() && (classes[digits] == '+' || classes[digits] == '-')) ++digits;
        const size_t exponent = RunLength(classes, digits, IsDigit);
        hasExponent = exponent > 0;
        // An E without digits behind it is left unread, so "1E+" yields the integer "1".
        if (hasExponent) at = digits + exponent;
    }
    return {hasPoint || hasExponent ? WordKind::Float : WordKind::Integer, at - start};
}

bool IsHexadecimal(std::u16string_view word) {
    return word.size() > 2 && word[0] == '0' && UpperAscii(word[1]) == 'X' &&
           std::all_of(word.begin() + 2, word.end(),
                       [](char16_t c) { return IsDigit(c) || (UpperAscii(c) >= 'A' && UpperAscii(c) <= 'F'); });
}

struct Keyword {
    std::u16string word;
    uint16_t token;
};

const std::vector<Keyword>& Keywords() {
    static const std::vector<Keyword> keywords = [] {
        std::vector<Keyword> all;
        for (const OpcodeInfo& info : kOpcodes) {
            const std::string_view word = info.Keyword();
            if (!word.empty())
                all.push_back({std::u16string(word.begin(), word.end()), static_cast<uint16_t>(info.code)});
        }
        // FindKeyword searches by halves, so this must use the same comparison as it does.
        std::sort(all.begin(), all.end(),
                  [](const Keyword& a, const Keyword& b) { return CompareFolded(a.word, b.word) < 0; });
        return all;
    }();
    return keywords;
}

}  // namespace

std::u16string ClassesOf(std::u16string_view text) {
    std::u16string classes(text);
    for (char16_t& unit : classes) unit = ClassOf(unit);
    return classes;
}

std::u16string PlainNumber(std::u16string_view number) {
    std::u16string plain(number);
    for (char16_t& unit : plain) {
        if (u_isdigit(unit)) {
            unit = static_cast<char16_t>('0' + u_charDigitValue(unit));
        } else if (unit >= kFullWidthFirst) {
            // Meant for the full-width point and signs that ReadNumber accepts; other high
            // characters would give nonsense.
            unit = static_cast<char16_t>(unit - kFullWidthFirst + '!');
        }
    }
    return plain;
}

Word ReadWord(std::u16string_view classes, size_t at) {
    const std::u16string_view run = classes.substr(at, RunLength(classes, at, IsNameCharacter));
    const Word number = ReadNumber(classes, at);
    // The longer reading wins. In a run "12AB" the number covers only two characters, so the whole
    // is a name; a run "1.2.3" has no letter, so just "1.2" is taken.
    if (number.length >= run.size()) return number;
    if (IsHexadecimal(run)) return {WordKind::Hexadecimal, run.size()};
    const bool isName = std::any_of(run.begin(), run.end(), [](char16_t c) { return !IsDigit(c) && c != '.'; });
    return isName ? Word{WordKind::Name, run.size()} : number;
}

uint16_t FindKeyword(std::u16string_view word) {
    const std::vector<Keyword>& keywords = Keywords();
    const auto found =
        std::lower_bound(keywords.begin(), keywords.end(), word,
                         [](const Keyword& k, std::u16string_view text) { return CompareFolded(k.word, text) < 0; });
    // The search returns the first keyword not less than the word, which may be a different one. 0
    // means no keyword.
    return found != keywords.end() && EqualFolded(found->word, word) ? found->token : 0;
}

bool IsReservedToken(int token) {
    using enum Opcode;
    constexpr Opcode kReserved[] = {Any, None, WhereTok, TrueTok, FalseTok, InOp, ComponentOp};
    return std::ranges::find(kReserved, Opcode(token)) != std::end(kReserved);
}

}  // namespace weft::ruleparse
