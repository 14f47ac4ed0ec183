/*
 * Converts texts between UTF-8 and UTF-16, measures, cuts, copies and compares them, and fills
 * message templates. Conversion goes character by character: TakeCharacter strips one from the
 * front of a view, and Append writes it in the other encoding. Where both widths need the same
 * steps, a template holds them and the public overloads pick the unit type. Filler walks a message
 * template once and uses the conversions and CutText to put in values of either width. Only
 * constant tables outlive a call.
 */
#include "host/texts.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

namespace weft {
namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr char32_t kLastCharacter = 0x10FFFF;

constexpr bool IsHighSurrogate(char32_t unit) {
    return unit >= 0xD800 && unit <= 0xDBFF;
}
constexpr bool IsLowSurrogate(char32_t unit) {
    return unit >= 0xDC00 && unit <= 0xDFFF;
}
constexpr bool IsContinuation(char unit) {
    return (static_cast<uint8_t>(unit) & 0xC0) == 0x80;
}

/// Characters 0x80 to 0x9F of windows-1252; the rest are the same in Unicode.
constexpr char16_t kWindows1252[] = {0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                     0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D,   0x017D, 0x8F,
                                     0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                     0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};

/// Takes one character from the front; null when none begins there.
std::optional<char32_t> TakeCharacter(std::string_view& text) {
    struct Form {
        uint8_t mask, lead;
        char32_t least;
    };
    // The index of a form is the number of continuation bytes behind its lead. E2 82 AC matches
    // the third: 0xE2 without the mask leaves 2, then 2 << 6 | 0x02 = 0x82, and 0x82 << 6 | 0x2C =
    // 0x20AC. The text must not be empty, as its first byte is read unasked.
    constexpr Form kForms[] = {{0x80, 0x00, 0}, {0xE0, 0xC0, 0x80}, {0xF0, 0xE0, 0x800}, {0xF8, 0xF0, 0x10000}};
    auto lead = static_cast<uint8_t>(text[0]);
    for (size_t more = 0; more < std::size(kForms); ++more) {
        const Form& form = kForms[more];
        if ((lead & form.mask) != form.lead) continue;
        if (text.size() <= more) return std::nullopt;
        char32_t character = lead & static_cast<uint8_t>(~form.mask);
        for (size_t i = 1; i <= more; ++i) {
            if (!IsContinuation(text[i])) return std::nullopt;
            character = character << 6 | (static_cast<uint8_t>(text[i]) & 0x3F);
        }
        // Each character has one valid form, the shortest: C0 80 would give 0, which is below
        // 0x80, and is refused.
        if (character < form.least || character > kLastCharacter) return std::nullopt;
        // Surrogates are no characters in UTF-8, so ED A0 80 (U+D800) is refused as well.
        if (IsHighSurrogate(character) || IsLowSurrogate(character)) return std::nullopt;
        text.remove_prefix(more + 1);
        return character;
    }
    return std::nullopt;
}

/// Takes one character from the front; null for a lone surrogate, which is taken too.
std::optional<char32_t> TakeCharacter(std::u16string_view& text) {
    char32_t unit = text[0];
    // The unit goes before it is judged, so that a loop over the text moves on even at a lone
    // surrogate.
    text.remove_prefix(1);
    if (!IsHighSurrogate(unit) && !IsLowSurrogate(unit)) return unit;
    // A high surrogate without its partner is taken alone; the unit behind it stays and is read as
    // a character of its own.
    if (IsLowSurrogate(unit) || text.empty() || !IsLowSurrogate(text[0])) return std::nullopt;
    // D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
    char32_t character = 0x10000 + ((unit - 0xD800) << 10) + (text[0] - 0xDC00);
    text.remove_prefix(1);
    return character;
}

void Append(std::u16string& text, char32_t character) {
    if (character < 0x10000) {
        text += static_cast<char16_t>(character);
    } else {
        // The reverse of the step in TakeCharacter: 0x1F600 leaves 0xF600, whose upper bits give
        // 0xD800 + 0x3D and whose lower ten give 0xDC00 + 0x200.
        text += static_cast<char16_t>(0xD800 + ((character - 0x10000) >> 10));
        text += static_cast<char16_t>(0xDC00 + ((character - 0x10000) & 0x3FF));
    }
}

void Append(std::string& text, char32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    // The number of continuation bytes, which also picks the lead. U+20AC has 2: the lead is 0xE0
    // | 0x2 = E2, then come 82 and AC, six bits each from the top. The first entry of the leads is
    // never used, as ASCII has returned already.
    int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    constexpr uint8_t kLeads[] = {0, 0xC0, 0xE0, 0xF0};
    text += static_cast<char>(kLeads[more] | character >> (6 * more));
    while (more-- > 0) text += static_cast<char>(0x80 | ((character >> (6 * more)) & 0x3F));
}

std::u16string Windows1252ToUtf16(std::string_view text) {
    std::u16string result;
    result.reserve(text.size());
    for (char c : text) {
        auto byte = static_cast<uint8_t>(c);
        // Each byte gives one unit and none can fail, which makes this the last resort for any
        // bytes.
        result += byte >= 0x80 && byte < 0xA0 ? kWindows1252[byte - 0x80] : static_cast<char16_t>(byte);
    }
    return result;
}

template <class Char>
size_t LengthOf(const Char* text, size_t limit) {
    // The limit is tested before the unit is read, so a full buffer of `limit` units needs no
    // terminator.
    size_t length = 0;
    while (text && length < limit && text[length]) ++length;
    return length;
}

template <class Char>
size_t Copy(Char* target, size_t capacity, std::basic_string_view<Char> text) {
    // This must come first, as capacity - 1 would wrap around to the largest number.
    if (!capacity) return 0;
    // With capacity 4, "a€b" has 3 bytes of room, which would split the euro sign; only "a" and
    // the terminator are written, and 1 is returned.
    std::basic_string_view<Char> fitting = CutText(text, capacity - 1);
    fitting.copy(target, fitting.size());
    target[fitting.size()] = 0;
    return fitting.size();
}

template <class Char, class Change>
std::basic_string<Char> Changed(std::basic_string_view<Char> text, Change change) {
    std::basic_string<Char> result(text);
    std::transform(result.begin(), result.end(), result.begin(), change);
    return result;
}

template <class Char>
int Compare(std::basic_string_view<Char> a, std::basic_string_view<Char> b) {
    using Unit = std::make_unsigned_t<std::conditional_t<sizeof(Char) == 1, char, uint16_t>>;
    size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; ++i) {
        // Units are compared without a sign, so bytes from 0x80 up come after ASCII. Folding is to
        // upper case, which puts "_" (0x5F) behind all letters: "a_" comes after "ab".
        int difference = static_cast<int>(Unit(UpperAscii(a[i]))) - static_cast<int>(Unit(UpperAscii(b[i])));
        if (difference) return difference;
    }
    // When one text begins with the other, the shorter comes first: "ab" against "ABC" gives -1.
    return static_cast<int>(a.size() > b.size()) - static_cast<int>(a.size() < b.size());
}

template <class Char>
size_t Find(std::basic_string_view<Char> text, std::basic_string_view<Char> part, size_t from) {
    // Also guards the iterator below, which must not start behind the end.
    if (from > text.size()) return text.npos;
    auto equal = [](Char a, Char b) { return UpperAscii(a) == UpperAscii(b); };
    auto found = std::search(text.begin() + from, text.end(), part.begin(), part.end(), equal);
    // An empty part is found at `from`, even at the very end, where the search returns the same
    // iterator as for a miss.
    return found == text.end() && !part.empty() ? text.npos : static_cast<size_t>(found - text.begin());
}

/// Fills one template from front to end.
template <class Char>
class Filler {
    using View = std::basic_string_view<Char>;
    using Text = std::basic_string<Char>;

  public:
    // Neither the template nor the values are copied, so both must live until Run has returned.
    Filler(View text, std::initializer_list<TemplateValue> values, bool insertsOnly)
        : rest_(text), values_(values), insertsOnly_(insertsOnly) {}

    Text Run() {
        while (!rest_.empty()) {
            size_t plain = std::min(rest_.find(Char('%')), rest_.size());
            result_ += rest_.substr(0, plain);
            rest_.remove_prefix(plain);
            if (!rest_.empty()) TakePlace();
        }
        // The result is moved out, so a Filler is good for one run.
        return std::move(result_);
    }

  private:
    struct Directive {
        bool left = false;
        bool zeros = false;
        size_t width = 0;
        std::optional<size_t> precision;
        Char conversion = 's';
    };

    void TakePlace() {
        rest_.remove_prefix(1);
        if (Skip('%')) {
            // Places in order count up next_, places by number leave it alone: in "%1, %s" both
            // take the first value. The directive is tried first, so "%1d" is the next value with
            // width 1, not insert 1.
            result_ += Char('%');
        } else if (std::optional<Directive> place = insertsOnly_ ? std::nullopt : ParseDirective()) {
            Put(*place, next_++);
        } else if (!rest_.empty() && rest_[0] >= '1' && rest_[0] <= '9') {
            Put(Directive{}, static_cast<size_t>(rest_[0] - '1'));
            rest_.remove_prefix(1);
        } else {
            // Neither kind of place: the percent sign stays, and Run copies what follows as plain
            // text, so "50% off" comes out unchanged.
            result_ += Char('%');
        }
    }

    /// Takes the place only when it is complete.
    std::optional<Directive> ParseDirective() {
        // Kept for going back: "%1." reads as a width and a precision but has no conversion, and
        // must still be found as insert 1.
        View start = rest_;
        Directive place;
        for (;;) {
            if (Skip('-')) {
                place.left = true;
            } else if (Skip('0')) {
                place.zeros = true;
            } else {
                break;
            }
        }
        place.width = TakeNumber();
        // A point without digits means precision 0, which leaves nothing of a text.
        if (Skip('.')) place.precision = TakeNumber();
        while (Skip('h') || Skip('l') || Skip('z')) {
        }
        constexpr std::string_view kConversions = "sSdiuxXcp";
        // A wide unit must be ASCII before it is narrowed; U+0173 would otherwise become 0x73 and
        // pass for "s".
        if (!rest_.empty() && rest_[0] < 0x80 && kConversions.find(static_cast<char>(rest_[0])) != kConversions.npos) {
            place.conversion = rest_[0];
            rest_.remove_prefix(1);
            return place;
        }
        rest_ = start;
        return std::nullopt;
    }

    bool Skip(char c) {
        if (rest_.empty() || rest_[0] != Char(c)) return false;
        rest_.remove_prefix(1);
        return true;
    }

    size_t TakeNumber() {
        // The number is capped after each digit, so it cannot overflow and a template cannot ask
        // for endless padding: "99999" goes 9, 99, 999, 4096, 4096. All its digits are still
        // consumed.
        constexpr size_t kWidest = 4096;
        size_t number = 0;
        for (; !rest_.empty() && rest_[0] >= '0' && rest_[0] <= '9'; rest_.remove_prefix(1))
            number = std::min(number * 10 + static_cast<size_t>(rest_[0] - '0'), kWidest);
        return number;
    }

    void Put(const Directive& place, size_t index) {
        // A missing value still fills its width: "%5s" without one gives five blanks.
        if (index >= values_.size()) return Pad(place, {}, {});
        const TemplateValue& value = values_.begin()[index];
        if (value.GetKind() == TemplateValue::Kind::Number) {
            PutNumber(place, value);
        } else {
            Text text = TextOf(value);
            // For a text, whatever the conversion letter, the precision is the most units it may
            // have, cut between characters. For a number it is the fewest digits.
            Pad(place, {}, place.precision ? CutText(View(text), *place.precision) : View(text));
        }
    }

    static Text TextOf(const TemplateValue& value) {
        bool narrow = value.GetKind() == TemplateValue::Kind::Narrow;
        if constexpr (sizeof(Char) == 1) {
            return narrow ? Text(value.Narrow()) : ToUtf8(value.Wide());
        } else {
            return narrow ? ToUtf16(value.Narrow()) : Text(value.Wide());
        }
    }

    void PutNumber(Directive place, const TemplateValue& value) {
        if (place.conversion == 'c') {
            Char character = Char(value.Unsigned());
            return Pad(place, {}, View(&character, 1));
        }
        constexpr size_t kAddressDigits = 16;
        if (place.conversion == 'p') place.precision = kAddressDigits;
        bool hex = place.conversion == 'x' || place.conversion == 'X' || place.conversion == 'p';
        // The letter decides about the sign, and only "s" asks the value's type. A 32-bit -1 is
        // "-1" with %d and %s, 4294967295 with %u and ffffffff with %x.
        bool hasSign = !hex && place.conversion != 'u' && (place.conversion != 's' || value.IsSigned());
        bool negative = hasSign && value.Signed() < 0;
        uint64_t rest = hasSign ? static_cast<uint64_t>(value.Signed()) : value.Unsigned();
        // Negating without a sign also works for the lowest 64-bit number, whose positive
        // counterpart has no signed form.
        if (negative) rest = 0 - rest;

        const char* digitNames = place.conversion == 'x' ? "0123456789abcdef" : "0123456789ABCDEF";
        uint64_t base = hex ? 16 : 10;
        Text digits;
        // Digits are collected from the last to the first, so zeros appended below end up in
        // front. A zero yields no digit here and gets its "0" from the least length of 1.
        for (; rest; rest /= base) digits += Char(digitNames[rest % base]);
        digits.resize(std::max(digits.size(), place.precision.value_or(1)), Char('0'));
        size_t length = digits.size() + negative;
        // A left-aligned place or one with a precision ignores the zero flag. For %05d and -42 the
        // digits "24" grow to 4, as the minus takes one of the 5, and give "-0042".
        if (place.zeros && !place.left && !place.precision && length < place.width)
            digits.resize(place.width - negative, Char('0'));
        std::reverse(digits.begin(), digits.end());
        constexpr Char kMinus[] = {'-'};
        Pad(place, View(kMinus, negative), digits);
    }

    void Pad(const Directive& place, View sign, View text) {
        size_t length = sign.size() + text.size();
        // The width counts units, not characters, and never shortens a longer text.
        size_t blanks = place.width > length ? place.width - length : 0;
        if (!place.left) result_.append(blanks, Char(' '));
        result_ += sign;
        result_ += text;
        if (place.left) result_.append(blanks, Char(' '));
    }

    View rest_;
    std::initializer_list<TemplateValue> values_;
    bool insertsOnly_;
    size_t next_ = 0;
    Text result_;
};

/// ASCII characters at the beginning; not always all of them.
size_t CountPlain(std::string_view text) {
    uint64_t word = 0;
    // Near the end of the text, where a whole word would read too far, this is one byte at a time:
    // 1 for ASCII, 0 otherwise. The text must not be empty.
    if (text.size() < sizeof word) return static_cast<uint8_t>(text[0]) < 0x80;
    std::memcpy(&word, text.data(), sizeof word);
    // The lowest set bit marks the first byte from 0x80 up, as the first byte is the lowest on a
    // little-endian machine. If that is the fourth byte, bit 31 gives 31 / 8 = 3; without any, 64
    // / 8 = 8.
    return static_cast<size_t>(std::countr_zero(word & 0x8080808080808080)) / 8;
}

}  // namespace

bool IsUtf8(std::string_view text) {
    while (!text.empty()) {
        if (const size_t plain = CountPlain(text)) {
            text.remove_prefix(plain);
            continue;
        }
        // A shortcut for characters of two bytes: leads C2 to DF with one continuation can be
        // neither overlong nor surrogates. What fails here goes to TakeCharacter, which has the
        // final say.
        const bool hasTwoBytes = (static_cast<uint8_t>(text[0]) & 0xE0) == 0xC0 && static_cast<uint8_t>(text[0]) > 0xC1;
        if (hasTwoBytes && text.size() > 1 && IsContinuation(text[1]))
            text.remove_prefix(2);
        else if (!TakeCharacter(text))
            return false;
    }
    return true;
}

std::optional<std::u16string> Utf8ToUtf16(std::string_view text) {
    std::u16string result;
    // Enough for any text, as no character has more UTF-16 units than UTF-8 bytes.
    result.reserve(text.size());
    while (!text.empty()) {
        std::optional<char32_t> character = TakeCharacter(text);
        if (!character) return std::nullopt;
        Append(result, *character);
    }
    return result;
}

std::u16string ToUtf16(std::string_view text) {
    std::optional<std::u16string> result = Utf8ToUtf16(text);
    // One bad byte changes the reading of the whole text: C3 A9 alone is U+00E9, but C3 A9 FF
    // becomes U+00C3, U+00A9, U+00FF.
    return result ? std::move(*result) : Windows1252ToUtf16(text);
}

std::string ToUtf8(std::u16string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) Append(result, TakeCharacter(text).value_or(kReplacement));
    return result;
}

size_t TextLength(const char16_t* text, size_t limit) {
    return LengthOf(text, limit);
}
std::u16string_view TextView(const char16_t* text, size_t limit) {
    return {text, LengthOf(text, limit)};
}
std::string_view TextView(const char* text, size_t limit) {
    return {text, LengthOf(text, limit)};
}

size_t CopyText(char16_t* target, size_t capacity, std::u16string_view text) {
    return Copy(target, capacity, text);
}
size_t CopyText(char* target, size_t capacity, std::string_view text) {
    return Copy(target, capacity, text);
}

std::u16string_view CutText(std::u16string_view text, size_t limit) {
    if (text.size() <= limit) return text;
    // A pair across the limit is left out whole, so the result may be one unit shorter than
    // allowed.
    if (limit && IsHighSurrogate(text[limit - 1]) && IsLowSurrogate(text[limit])) --limit;
    return text.substr(0, limit);
}

std::string_view CutText(std::string_view text, size_t limit) {
    if (text.size() <= limit) return text;
    constexpr size_t kMostContinuations = 3;
    // Steps back from the limit to the start of the character that lies across it. If there are
    // still continuation bytes after three steps or at the beginning, the text is not UTF-8 and is
    // cut right at the limit.
    size_t end = limit;
    while (end && limit - end < kMostContinuations && IsContinuation(text[end])) --end;
    return text.substr(0, IsContinuation(text[end]) ? limit : end);
}

// Bytes from 0x80 up stay as they are, so UTF-8 remains valid and the length is the same.
std::string UpperAscii(std::string_view text) {
    return Changed(text, UpperAscii<char>);
}
std::string LowerAscii(std::string_view text) {
    return Changed(text, LowerAscii<char>);
}
std::u16string UpperAscii(std::u16string_view text) {
    return Changed(text, UpperAscii<char16_t>);
}
std::u16string LowerAscii(std::u16string_view text) {
    return Changed(text, LowerAscii<char16_t>);
}

int CompareFolded(std::u16string_view a, std::u16string_view b) {
    return Compare(a, b);
}
int CompareFolded(std::string_view a, std::string_view b) {
    return Compare(a, b);
}
bool EqualFolded(std::u16string_view a, std::u16string_view b) {
    // Folding never changes the length, so texts of different sizes are told apart without looking
    // at their units.
    return a.size() == b.size() && !Compare(a, b);
}
bool EqualFolded(std::string_view a, std::string_view b) {
    return a.size() == b.size() && !Compare(a, b);
}

size_t FindFolded(std::u16string_view text, std::u16string_view part, size_t from) {
    return Find(text, part, from);
}
size_t FindFolded(std::string_view text, std::string_view part, size_t from) {
    return Find(text, part, from);
}

// "%1s" is a place in order with width 1 here; FillInserts puts the first value there and keeps
// the "s".
std::string FillTemplate(std::string_view text, std::initializer_list<TemplateValue> values) {
    return Filler<char>(text, values, false).Run();
}
std::u16string FillTemplate(std::u16string_view text, std::initializer_list<TemplateValue> values) {
    return Filler<char16_t>(text, values, false).Run();
}
// Places in order are not known here: "%s" stays in the text as it is.
std::string FillInserts(std::string_view text, std::initializer_list<TemplateValue> values) {
    return Filler<char>(text, values, true).Run();
}
std::u16string FillInserts(std::u16string_view text, std::initializer_list<TemplateValue> values) {
    return Filler<char16_t>(text, values, true).Run();
}

}  // namespace weft
