/*
 * Decides what may stand as a name and cleans text that is to become one. The checks map the text
 * to character classes, let ReadWord() cut words from these and ask FindKeyword() whether a word
 * is reserved. Component names also pass through a small state machine, which reads the bounds in
 * brackets. CleanName() works apart from the checks, unit by unit in the caller's buffer, so its
 * result may still be no name.
 */
#include "design/ruleparse/parser/names.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <utility>

#include "design/ruleparse/parser/characters.h"
#include "formats/opcodes.h"
#include "host/texts.h"

namespace weft::ruleparse {
namespace {

/// The parts of a component name, and what was read before the next one.
enum Part { kWord, kOpening, kColon, kClosing, kBlanks, kNumber, kPartKinds };
// The states number the rows of kNext. kWrong has no row, so a reader has to stop there before the
// next lookup.
enum State : uint8_t { kInName, kOpened, kAfterFirst, kAfterColon, kAfterLast, kClosed, kWrong };

// Row is the state, column the part. "Item (1:5)" has seven parts and passes kInName, kInName,
// kOpened, kAfterFirst, kAfterColon, kAfterLast and kClosed.
constexpr State kNext[][kPartKinds] = {
    {kInName, kOpened, kWrong, kWrong, kInName, kWrong},          // in the name
    {kWrong, kWrong, kWrong, kWrong, kOpened, kAfterFirst},       // after "("
    {kWrong, kWrong, kAfterColon, kClosed, kAfterFirst, kWrong},  // after the first number
    {kWrong, kWrong, kWrong, kWrong, kAfterColon, kAfterLast},    // after ":"
    {kWrong, kWrong, kWrong, kClosed, kAfterLast, kWrong},        // after the upper bound
    {kWrong, kWrong, kWrong, kWrong, kClosed, kWrong},            // after ")"
};

int32_t NumberOf(std::u16string_view digits) {
    int64_t number = 0;
    // Capping after each digit keeps the 64-bit product far from overflow: "99999999999" ends as
    // 2147483647.
    for (char16_t digit : digits) number = std::min<int64_t>(number * 10 + u_charDigitValue(digit), INT32_MAX);
    return static_cast<int32_t>(number);
}

bool IsComponentWord(std::u16string_view word) {
    const int keyword = FindKeyword(word);
    return !IsReservedToken(keyword) || keyword == static_cast<int>(Opcode::Any) ||
           keyword == static_cast<int>(Opcode::WhereTok);
}

template <class Char>
void Clean(Char* text, Char replacement) {
    constexpr size_t kMaxUnits = 256;
    // Text past the cut is lost, as the terminator is written at this length below.
    const size_t length = CutText(std::basic_string_view<Char>(text), kMaxUnits).size();
    for (size_t i = 0; i < length; ++i) {
        // Plain char may be signed; without the conversion a byte from 0x80 up would be negative
        // and pass the comparison below as a small value.
        const auto unit = std::make_unsigned_t<Char>(text[i]);
        if (unit < kOtherLetter && !IsNameCharacter(static_cast<char16_t>(unit)))
            text[i] = replacement ? replacement : Char('#');
    }
    text[length] = 0;
}

}  // namespace

bool IsName(std::u16string_view text) {
    // The one word has to cover the whole text, so two words with a blank between them are no name
    // here.
    const Word word = ReadWord(ClassesOf(text), 0);
    return word.kind == WordKind::Name && word.length == text.size() && !IsReservedToken(FindKeyword(text));
}

bool BeginsWithReservedWord(std::u16string_view text) {
    const Word word = ReadWord(ClassesOf(text), 0);
    return word.kind == WordKind::Name && IsReservedToken(FindKeyword(text.substr(0, word.length)));
}

// Without brackets the bounds stay 1 and 1. "(5)" gives 0 and 5, "(s)" gives 0 and 0, "(2:s)"
// gives 2 and 0.
std::optional<ComponentName> ReadComponentName(std::u16string_view text) {
    const std::u16string classes = ClassesOf(text);
    ComponentName result;
    State state = kInName;
    bool hasUpperBound = false;
    for (size_t at = 0, length = 1; at < text.size(); at += length) {
        const Word word = ReadWord(classes, at);
        // At least 1, so that the loop moves on where ReadWord() finds no word.
        length = std::max<size_t>(word.length, 1);
        const std::u16string_view part = text.substr(at, length);
        Part kind;
        if (word.kind == WordKind::Name && IsComponentWord(part)) {
            kind = kWord;
        } else if (word.kind == WordKind::Integer) {
            kind = kNumber;
        } else if (word.kind == WordKind::None && classes[at] == ' ') {
            kind = kBlanks;
        } else if (const size_t bracket = std::u16string_view(u"(:)").find(classes[at]); bracket != classes.npos) {
            // Relies on kOpening, kColon and kClosing standing in the enum in the order of the
            // searched string.
            kind = Part(kOpening + bracket);
        } else {
            return std::nullopt;
        }

        // An "s" in place of a number means no upper limit. It must be caught before the table,
        // which allows no word inside brackets.
        if (kind == kWord && EqualFolded(part, u"s") && (state == kOpened || state == kAfterColon)) {
            if (state == kOpened) result.min = 0;
            result.max = 0;
            hasUpperBound = true;
            state = kAfterLast;
        } else {
            state = kNext[state][kind];
            if (state == kWrong) return std::nullopt;
            if (kind == kNumber && state == kAfterFirst) result.min = NumberOf(part);
            if (kind == kNumber && state == kAfterLast) {
                result.max = NumberOf(part);
                hasUpperBound = true;
                // Only a written number is compared: "(3:2)" is refused, while "(3:s)" never comes
                // here although its max is 0.
                if (result.max < result.min) return std::nullopt;
            }
        }
        if (kind == kBlanks) continue;
        if (state != kInName) {
            result.range += part;
        } else {
            if (!result.name.empty()) result.name += u' ';
            result.name += part;
        }
    }
    if (state != kInName && state != kClosed) return std::nullopt;
    // A single number is the upper bound.
    if (state == kClosed && !hasUpperBound) result.max = std::exchange(result.min, 0);
    return result;
}

void CleanName(char16_t* text, char16_t replacement) {
    Clean(text, replacement);
}
void CleanName(char* text, char replacement) {
    Clean(text, replacement);
}

}  // namespace weft::ruleparse
