/*
 * Changes case, filters and tests characters by class, and measures blanks at either end of a
 * text. ChangeCase tries byte tables first and takes the way through UTF-16 and ICU only when
 * those do not apply. On that way it checks whether the changed letters exist in the target set,
 * and keeps the original letter where they do not. The class and blank functions walk whole
 * characters with CharacterReader, and the space counts are in bytes.
 */
#include "engine/values/text_case.h"

#include <unicode/uchar.h>
#include <unicode/ustring.h>
#include <unicode/utf16.h>

#include <algorithm>

#include "engine/values/charset_reader.h"
#include "engine/values/collation.h"
#include "engine/values/lost_characters.h"
#include "engine/values/text_convert.h"

namespace weft {
namespace {

/// Changes the letters from `first` on. Without branches, so that whole blocks change at once.
void ChangeAscii(std::string_view text, char first, char* out) {
    constexpr uint8_t kLetters = 26, kOtherCase = 0x20;
    for (size_t i = 0; i < text.size(); ++i) {
        // The cast wraps characters below `first` to large values, so one comparison tests both
        // ends: '1' minus 'a' is 208, which is not below 26.
        const auto place = static_cast<uint8_t>(text[i] - first);
        out[i] = static_cast<char>(text[i] ^ (place < kLetters ? kOtherCase : 0));
    }
}

/// Case by the set's own classes.
void ChangeBytes(const Charset& set, std::string_view text, CaseChange change, char* out) {
    bool capital = true;
    for (const char c : text) {
        const auto byte = static_cast<uint8_t>(c);
        const bool upper = change == CaseChange::Upper || (change == CaseChange::Proper && capital);
        *out++ = static_cast<char>(upper ? set.raised[byte] : set.folded[byte]);
        // Only a letter ends the wait for a capital, and only the set's own space starts it again.
        // What is no letter leaves the flag alone, so "o'neil" becomes "O'neil".
        if (set.classes[byte] & kLetter) capital = false;
        if (byte == set.space) capital = true;
    }
}

void MakeProper(std::u16string& text) {
    bool capital = true;
    // Each unit maps to one unit, so the length stays the same; ChangeWhatFits compares old and
    // new text by index and depends on it. Surrogates are not alphabetic and pass through.
    for (char16_t& unit : text) {
        if (u_isUWhiteSpace(unit)) capital = true;
        if (!u_isalpha(unit)) continue;
        unit = static_cast<char16_t>(capital ? u_toupper(unit) : u_tolower(unit));
        capital = false;
    }
}

void ChangeUnits(std::u16string& text, CaseChange change, int locale) {
    const auto map = change == CaseChange::Upper ? u_strToUpper : u_strToLower;
    // Some letters grow. Sixteen "ß" get room for 20 units but need 32 as "SS"; ICU reports that
    // length along with the overflow, and the second round has the exact size. `text` is replaced
    // only after success, so other errors leave it as it was.
    std::u16string out(text.size() + text.size() / 8 + 2, u'\0');
    for (;;) {
        UErrorCode error = U_ZERO_ERROR;
        const int32_t length = map(out.data(), static_cast<int32_t>(out.size()), text.data(),
                                   static_cast<int32_t>(text.size()), LocaleName(locale), &error);
        const bool fits = error != U_BUFFER_OVERFLOW_ERROR;
        if (fits && U_FAILURE(error)) return;
        out.resize(static_cast<size_t>(length));
        if (fits) break;
    }
    text = std::move(out);
}

void ChangeLetters(std::u16string& text, CaseChange change, int locale) {
    if (change == CaseChange::Proper)
        MakeProper(text);
    else
        ChangeUnits(text, change, locale);
}

bool Holds(const TextState& state, const Charset& set, std::u16string_view text) {
    // UTF-8 and sets with units of more than one byte count as holding everything. Others are
    // tested by a trial encoding whose bytes are thrown away.
    if (set.form == CharForm::Utf8 || set.unit > 1) return true;
    return !TellLosses([&] {
                std::string bytes;
                EncodeText(state, set, text, bytes);
                return bytes;
            }).isLossy;
}

/// `text` with the changed letters that the set has.
std::u16string ChangeWhatFits(const TextState& state, const Charset& set, std::u16string_view text, CaseChange change,
                              int locale) {
    std::u16string whole;
    if (change == CaseChange::Proper) {  // letter by letter
        whole = text;
        MakeProper(whole);
        for (size_t i = 0; i < whole.size(); ++i)
            if (whole[i] != text[i] && !Holds(state, set, {&whole[i], 1})) whole[i] = text[i];
        return whole;
    }
    // Stretches that fit are changed as a whole, not letter by letter, because case can depend on
    // neighbours, as with the Greek final sigma. In a set without "Ÿ", "aÿb" becomes "AÿB": "a" is
    // flushed when ÿ fails, ÿ is copied, and "b" follows at the end.
    size_t begin = 0;  // of what nothing was found in that stays
    const auto changeUpTo = [&](size_t end) {
        std::u16string part(text.substr(begin, end - begin));
        ChangeUnits(part, change, locale);
        whole += part;
    };
    for (size_t at = 0, next = 0; at < text.size(); at = next) {
        // Steps over a surrogate pair as one letter.
        U16_FWD_1(text, next, text.size());
        const std::u16string_view letter = text.substr(at, next - at);
        std::u16string changed(letter);
        ChangeUnits(changed, change, locale);
        if (changed == letter || Holds(state, set, changed)) continue;
        changeUpTo(at);
        whole += letter;
        begin = next;
    }
    changeUpTo(text.size());
    return whole;
}

/// Marks above and below a letter stay with it.
bool IsMark(char32_t code) {
    return u_getCombiningClass(static_cast<UChar32>(code)) != 0;
}

}  // namespace

// False means that nothing was written to `out` and the caller must take the longer way. Otherwise
// exactly text.size() bytes are written, so `out` needs that much room.
bool ChangeCase(const Charset& set, std::string_view text, CaseChange change, char* out) {
    if (set.plainAscii && change != CaseChange::Proper && IsAscii(text)) {
        ChangeAscii(text, change == CaseChange::Upper ? 'a' : 'A', out);
        return true;
    }
    if (set.builtIn && set.form == CharForm::Byte && &SetOfLetters(set, text) == &set) {
        ChangeBytes(set, text, change, out);
    } else if (set.plainAscii && IsAscii(text)) {
        ChangeBytes(GetCharset(kCharsetAscii), text, change, out);
    } else {
        return false;
    }
    return true;
}

std::string ChangeCase(const TextState& state, const Charset& set, std::string_view text, CaseChange change, int locale,
                       const Charset* home) {
    std::string changed(text);
    if (ChangeCase(set, text, change, changed.data())) return changed;
    const Charset& letters = SetOfLetters(set, text);
    std::u16string units;
    std::string out;
    if (!DecodeText(state, letters, text, units)) return std::string(text);
    std::u16string other = units;
    ChangeLetters(other, change, locale);
    // `home` is a narrower demand on the letters: they must exist there too, though the result is
    // still encoded in `letters`. It counts only while the text's letters belong to `set` itself.
    const Charset& held = home && &letters == &set ? *home : letters;
    // The whole text is tested first, and the costly search for single letters runs only after a
    // loss. It starts from `units`, since `other` is already changed.
    if (!Holds(state, held, other)) other = ChangeWhatFits(state, held, units, change, locale);
    return EncodeText(state, letters, other, out) ? out : std::string(text);
}

std::string KeepCharacters(const TextState& state, const Charset& own, std::string_view text, uint8_t classes) {
    const Charset& set = SetOfLetters(own, text);
    // Such sets are filtered as UTF-16 and converted back. `units` and `out` are used again for
    // each step, so this relies on the conversions replacing their contents, and the recursion on
    // UTF-16 not needing this itself.
    if (NeedsTextBefore(set)) {
        std::u16string units;
        std::string out;
        if (!DecodeText(state, set, text, units)) return std::string(text);
        const Charset& wide = GetCharset(kConverterUtf16Le);
        EncodeText(state, wide, units, out);
        out = KeepCharacters(state, wide, out, classes);
        DecodeText(state, wide, out, units);
        EncodeText(state, set, units, out);
        return out;
    }
    std::string kept;
    bool last = false;
    for (CharacterReader reader(set, text); !reader.AtEnd();) {
        reader.Next();
        const bool mark = !reader.IsOneByte() && IsMark(reader.CodePoint());
        // A mark shares the fate of the character before it, so an accent goes when its letter
        // goes. A mark at the very start is dropped.
        last = mark ? last : (reader.Classes() & classes) != 0;
        if (last) kept += reader.Bytes();
    }
    return kept;
}

bool AllCharacters(const Charset& own, std::string_view text, CharClass wanted) {
    const Charset& set = SetOfLetters(own, text);
    // Becomes true only after a first character has passed, so empty text answers false.
    bool all = false;
    for (CharacterReader reader(set, text); !reader.AtEnd(); all = true) {
        reader.Next();
        const uint8_t classes = reader.Classes();
        // Built-in sets have lower case tested as a letter without the upper flag, the others by a
        // flag of their own.
        const bool lower = set.builtIn ? (classes & kLetter) && !(classes & kUpper) : (classes & kLower) != 0;
        if (wanted == kLower ? !lower : !(classes & wanted)) return false;
    }
    return all;
}

namespace {

/// In the engine's own sets only the space is trimmed, elsewhere every kind of blank.
bool IsBlank(const Charset& set, const CharacterReader& reader) {
    if (set.builtIn) return reader.CodePoint() == U' ';
    return u_isspace(static_cast<UChar32>(reader.CodePoint()));
}

}  // namespace

size_t LeadingSpaces(const Charset& set, std::string_view text) {
    size_t blanks = 0;
    // The count moves on in the loop header, which the break skips, so it stays at the end of the
    // last blank. Text of blanks only gives its full length.
    for (CharacterReader reader(set, text); !reader.AtEnd(); blanks = reader.Position()) {
        reader.Next();
        if (!IsBlank(set, reader)) break;
    }
    return blanks;
}

size_t TrailingSpaces(const Charset& set, std::string_view text) {
    // Two-byte sets are left out, because a byte equal to the space may be half of another
    // character.
    if (set.builtIn && set.width != 2) {
        const size_t last = text.find_last_not_of(static_cast<char>(set.space));
        return text.size() - (last == text.npos ? 0 : last + 1);
    }
    size_t end = text.size();
    if (set.form == CharForm::Byte || set.form == CharForm::Utf8) {
        // One-byte characters from the end; only a longer one makes a look from the beginning necessary.
        while (end > 0 && set.unicode[static_cast<uint8_t>(text[end - 1])] != Charset::kNoCharacter) {
            if (!u_isspace(set.unicode[static_cast<uint8_t>(text[end - 1])])) return text.size() - end;
            --end;
        }
        // In a byte set, a byte without a character counts as no blank and ends the search. In
        // UTF-8 it may belong to a longer blank, so the text is read again from the start, where
        // character borders are certain.
        if (set.form == CharForm::Byte || end == 0) return text.size() - end;
    }
    size_t used = 0;
    for (CharacterReader reader(set, text); !reader.AtEnd();) {
        reader.Next();
        if (!IsBlank(set, reader)) used = reader.Position();
    }
    return text.size() - used;
}

}  // namespace weft
