/*
 * Reads syntax texts in which symbols such as "<CR>" and codes such as "<<0D>>" stand for
 * characters. TakeCode removes one unit from the front of a text, and the length, the test for one
 * character and the reading of white space are loops or tests around it. CanBeMistaken builds on
 * the white space found to compare a delimiter with a terminator. The exported functions give the
 * length to callers outside C++.
 */
#include "design/treestore/analysis/syntax_text.h"

#include <optional>
#include <string>

#include "design/treestore/tree/new_texts.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

/// Symbols that are no single character have no code.
enum : char16_t { kNoCode = 0xFFFF, kWhiteSpace = 0xFFFE, kOptionalWhiteSpace = 0xFFFD };

struct Name {
    std::u16string_view text;
    char16_t code;
};
// The order of the entries does not matter: TakeCode compares a whole name and wants ">" right
// behind it, so "DIGIT" cannot match the beginning of "<DIGIT/>".
constexpr Name kNames[] = {
    {u"KSP", kNoCode},
    {u"NL", kNoCode},
    {u"WSP", kWhiteSpace},
    {u"IGNORE", kNoCode},
    {u"QUOTE", kNoCode},
    {u"ANYQUOTE", kNoCode},
    {u"SP", 32},
    {u"DIGIT", kNoCode},
    {u"DIGIT/", kNoCode},
    {u"LETTERLOWER", kNoCode},
    {u"LETTERLOWER/", kNoCode},
    {u"LETTERUPPER", kNoCode},
    {u"LETTERUPPER/", kNoCode},
    {u"LETTER", kNoCode},
    {u"LETTER/", kNoCode},
    {u"OWSP", kOptionalWhiteSpace},
    {u"US", 31},
    {u"RS", 30},
    {u"GS", 29},
    {u"FS", 28},
    {u"ESC", 27},
    {u"SUB", 26},
    {u"EM", 25},
    {u"CAN", 24},
    {u"ETB", 23},
    {u"SYNI", 22},
    {u"NAK", 21},
    {u"DC1", 17},
    {u"DC2", 18},
    {u"DC3", 19},
    {u"DC4", 20},
    {u"DLE", 16},
    {u"SI", 15},
    {u"SO", 14},
    {u"CR", 13},
    {u"FF", 12},
    {u"VT", 11},
    {u"LF", 10},
    {u"HT", 9},
    {u"BS", 8},
    {u"BELL", 7},
    {u"ACK", 6},
    {u"ENQ", 5},
    {u"EOT", 4},
    {u"ETX", 3},
    {u"STX", 2},
    {u"SOH", 1},
    {u"NULL", 0},
};

// Gives 0 to 15 for a hexadecimal digit in either case, and -1 for other characters.
int HexDigit(char16_t digit) {
    const char16_t upper = UpperAscii(digit);
    return digit >= u'0' && digit <= u'9' ? digit - u'0' : upper >= u'A' && upper <= u'F' ? upper - u'A' + 10 : -1;
}

/// Takes one character or symbol and answers its code. Null for a damaged character code.
std::optional<char16_t> TakeCode(std::u16string_view& text) {
    // The text must not be empty. An unknown name in angle brackets is no error: "<FOO>" yields
    // "<" alone, and the rest is read character by character.
    const char16_t first = text.front();
    if (first == u'<' && text.substr(1).starts_with(u'<')) {
        constexpr size_t kCodeLength = 6;  // <<0D>>
        // For "<<0D>>" the digits are at 2 and 3 and the closing signs at 4 and 5, which gives 0 *
        // 16 + 13 = 13. When the code is damaged, the text stays as it was.
        if (text.size() < kCodeLength || text.substr(4, 2) != u">>") return std::nullopt;
        const int high = HexDigit(text[2]), low = HexDigit(text[3]);
        if (high < 0 || low < 0) return std::nullopt;
        text.remove_prefix(kCodeLength);
        return static_cast<char16_t>(high * 16 + low);
    }
    for (const Name& name : kNames) {
        if (first != u'<') break;
        // This is the place of the closing ">". For "CR" it is 3, and 4 characters are removed on
        // a match.
        const size_t end = name.text.size() + 1;
        if (text.size() <= end || text[end] != u'>' || !EqualFolded(text.substr(1, name.text.size()), name.text))
            continue;
        text.remove_prefix(end + 1);
        return name.code;
    }
    text.remove_prefix(1);
    return first;
}

struct WhiteSpace {
    bool isPure = true;  ///< there is nothing else in the text
    bool isMixed = false;
    std::u16string codes;

    // Needs at least one code, as front is read. That holds for a result that is pure.
    bool IsAnyKind() const {
        return !isMixed && (codes.front() == kWhiteSpace || codes.front() == kOptionalWhiteSpace);
    }
};

WhiteSpace ReadWhiteSpace(const Tree& tree, uint16_t id) {
    WhiteSpace found;
    const std::u16string text = ToUtf16(LocalText::Read(tree.Text(Pool::Syntax, id)).text);
    for (std::u16string_view rest = text; !rest.empty() && found.isPure;) {
        // A damaged code becomes kNoCode, which is not white space and so ends the loop. This
        // matters because TakeCode removes nothing in that case, and the loop would otherwise not
        // come to an end.
        const char16_t code = TakeCode(rest).value_or(kNoCode);
        found.isPure = (code >= 8 && code <= 13) || code == u' ' || code == kWhiteSpace || code == kOptionalWhiteSpace;
        // Comparing with the first code is enough: as soon as one differs from it, the text is
        // mixed.
        found.isMixed |= !found.codes.empty() && found.codes.front() != code;
        found.codes += code;
    }
    // An empty text is not white space, so users of a pure result can read its first code.
    found.isPure &= !found.codes.empty();
    return found;
}

}  // namespace

size_t SyntaxLength(std::u16string_view text) {
    size_t length = 0;
    for (std::u16string_view rest = text; !rest.empty();) {
        // "<NULL>" adds nothing to the length: "A<CR><NULL>" counts as 2.
        length += rest.starts_with(u"<NULL>") ? 0 : 1;
        if (!TakeCode(rest)) return text.size();
    }
    return length;
}

bool IsOneCharacter(std::u16string_view text) {
    if (text.size() <= 1) return true;
    const std::optional<char16_t> code = TakeCode(text);
    // The symbol must use up the text and have the code of a real character. "<CR>" passes, while
    // "<DIGIT>" and "<WSP>" fail, as their codes lie at or above kOptionalWhiteSpace.
    return text.empty() && code && *code < kOptionalWhiteSpace;
}

bool CanBeMistaken(const Tree& tree, const SyntaxObject& delimiter, const SyntaxObject& terminator) {
    if (delimiter.value == 0 || terminator.value == 0) return false;
    if (delimiter.flags.IsVariable() || terminator.flags.IsVariable()) {
        // What a variable will hold is not known here, so only a reference to the same type on
        // both sides counts.
        return delimiter.flags.IsType() && terminator.RefersTo(delimiter.value);
    }
    if (delimiter.value == terminator.value) return true;
    const WhiteSpace a = ReadWhiteSpace(tree, delimiter.value), b = ReadWhiteSpace(tree, terminator.value);
    if (!a.isPure || !b.isPure) return false;
    // The symbols for any white space fit whatever white space the other side has.
    if (a.IsAnyKind() || b.IsAnyKind()) return true;
    if (a.isMixed != b.isMixed || (!a.isMixed && a.codes.front() != b.codes.front())) return false;
    // Here both are mixed, or both repeat the same character. Different lengths can be mistaken,
    // such as one space against two, while texts of equal length must be the same: tab and space
    // against space and tab are told apart.
    return a.codes.size() != b.codes.size() || a.codes == b.codes;
}

}  // namespace weft::treestore

using namespace weft;

extern "C" {

uint16_t GetSyntaxLengthEx(char16_t* text, uint16_t count) {
    return static_cast<uint16_t>(treestore::SyntaxLength(TextView(text, count)));
}

uint16_t GetSyntaxLength(const char* text, uint16_t) {
    return static_cast<uint16_t>(treestore::SyntaxLength(ToUtf16(TextView(text))));
}

}  // extern "C"
