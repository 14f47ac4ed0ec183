/*
 * Converts number patterns between three forms: the written text, the NumberPattern and the coded
 * elements of a presentation. NumberParser reads the text once from left to right, and
 * NumberPatternText writes what it can read again. The text and the presentation take their signs
 * from kSigns, so both list them in the same order.
 */
#include <array>
#include <utility>

#include "formats/pattern_scanner.h"
#include "formats/patterns.h"
#include "formats/presentations.h"

namespace weft {
namespace {

// Serves one text, since its state is not reset. "{L-#','###'.'2##4}" sets a required leading
// minus, then the separators "," and ".", and 2 to 4 decimal places.
class NumberParser {
  public:
    explicit NumberParser(std::string_view text) : in_(text) {}

    std::optional<NumberPattern> Parse() {
        while (!in_.AtEnd()) {
            if (!ParseNext()) return std::nullopt;
        }
        // Braces may be left out, but an open brace or bracket at the end is an error.
        if (inBraces_ || depth_ != 0) return std::nullopt;
        return pattern_;
    }

  private:
    enum class SignPlace : uint8_t { None, Leading, Trailing };

    // Counts are kept in uint8_t.
    static constexpr unsigned kMostDigits = 255;

    bool ParseNext() {
        // Digits that reach this point stand outside the part that ParseDigits reads, as the 3 in
        // "3####".
        if (IsDigit(in_.Peek())) return TakeCount(pattern_.minIntDigits);
        switch (UpperAscii(in_.TakeChar())) {
            case '{':
                // The old value tells whether a brace was open already; a second one fails.
                return !std::exchange(inBraces_, true);
            case '}':
                // A closing brace needs the digits before it and an open brace.
                return hasDigits_ && std::exchange(inBraces_, false);
            case '[':
                return ++depth_, true;
            case ']':
                return depth_-- > 0;
            case 'L':
                // Holds for the signs that follow, until the other letter comes.
                return place_ = SignPlace::Leading, true;
            case 'T':
                return place_ = SignPlace::Trailing, true;
            case '+':
                return ParseSign(pattern_.plus, "+");
            case '-':
                return ParseSign(pattern_.minus, "-");
            case 'Z':
                // Zero has no usual character, so its text must be there; TakeQuoted alone would
                // accept its absence.
                return in_.Peek() == '\'' && ParseSign(pattern_.zero, {});
            case '#':
                return hasDigits_ = ParseDigits();
            default:
                return false;
        }
    }

    /// 0 when there are no digits; false when the number is too large.
    bool TakeCount(uint8_t& count) {
        if (!IsDigit(in_.Peek())) return true;
        const auto number = in_.TakeNumber(kMostDigits);
        count = number.value_or(0);
        return number.has_value();
    }

    /// True also when there is no text in apostrophes.
    bool TakeQuoted(std::string& text) {
        // The text keeps what the caller put in, such as the usual "-".
        if (!in_.Take("'")) return true;
        text.clear();
        while (!in_.AtEnd()) {
            if (in_.Take("'")) return true;
            // "/" protects an apostrophe or another "/": 'a/'b' gives a'b. Before other characters
            // it is plain text.
            if (in_.Take("/'")) {
                text += '\'';
            } else if (in_.Take("//")) {
                text += '/';
            } else {
                text += in_.TakeChar();
            }
        }
        return false;
    }

    // Brackets make a sign optional. Without L or T, plus and minus are accepted only in brackets,
    // and the text counts as leading.
    bool ParseSign(NumberSign& sign, std::string_view usual) {
        std::string text(usual);
        if (!TakeQuoted(text)) return false;
        const bool isZero = &sign == &pattern_.zero;
        if (place_ == SignPlace::None && depth_ == 0 && !isZero) return false;
        // Leading and trailing text share this flag, so one place without brackets makes the sign
        // required for both.
        if (place_ != SignPlace::None && depth_ == 0) sign.required = true;
        (place_ == SignPlace::Trailing ? sign.trailing : sign.leading) = std::move(text);
        return true;
    }

    /// Behind the first "#".
    bool ParseDigits() {
        // A second "#" fails.
        if (hasDigits_) return false;
        const bool groupsMayLack = in_.Take("[");
        if (!TakeQuoted(pattern_.thousands.text)) return false;
        // Brackets here must hold a separator and close again before "###".
        if (groupsMayLack && (pattern_.thousands.text.empty() || !in_.Take("]"))) return false;
        pattern_.thousands.required = !groupsMayLack;
        if (!in_.Take("###") || !TakeCount(pattern_.maxIntDigits)) return false;
        // Without a fraction, the decimal separator stays as it was.
        if (in_.AtEnd() || in_.Sees("T") || in_.Sees("}")) return true;
        // V excludes a written separator and needs a number behind it.
        if (in_.Take("V")) return IsDigit(in_.Peek()) && TakeCount(pattern_.impliedPlaces);

        const bool fractionMayLack = in_.Take("[");
        if (!TakeQuoted(pattern_.decimal.text) || !TakeCount(pattern_.minFracDigits)) return false;
        pattern_.decimal.required = !fractionMayLack;
        // In "['.'2##4]" the bracket opened before the separator closes only behind the last
        // count.
        return in_.Take("##") && TakeCount(pattern_.maxFracDigits) && (!fractionMayLack || in_.Take("]"));
    }

    PatternScanner in_;
    NumberPattern pattern_;
    SignPlace place_ = SignPlace::None;
    // Open brackets around signs; those around separators are matched within ParseDigits.
    int depth_ = 0;
    bool inBraces_ = false;
    bool hasDigits_ = false;
};

// The reverse of TakeQuoted.
std::string QuotedNumberText(std::string_view text) {
    std::string result = "'";
    for (char c : text) {
        if (c == '\'' || c == '/') result += '/';
        result += c;
    }
    return result + "'";
}

// Zero is left out, because TakeCount takes missing digits for 0.
std::string CountText(uint8_t count) {
    return count == 0 ? std::string() : std::to_string(count);
}

/// The signs in the order in which presentations have them.
struct SignKind {
    NumberSign NumberPattern::*sign;
    char letter;
    // trailingToo is for a sign that also has a leading text; zero has one code for both cases.
    NumberCode leading, trailing, trailingToo;
};
constexpr std::array<SignKind, 3> kSigns = {{
    {&NumberPattern::minus, '-', NumberCode::LeadingMinus, NumberCode::TrailingMinus, NumberCode::TrailingMinusToo},
    {&NumberPattern::plus, '+', NumberCode::LeadingPlus, NumberCode::TrailingPlus, NumberCode::TrailingPlusToo},
    {&NumberPattern::zero, 'Z', NumberCode::LeadingZero, NumberCode::TrailingZero, NumberCode::TrailingZero},
}};

std::string SignsText(const NumberPattern& pattern, std::string NumberSign::*place, char mode) {
    std::string text;
    for (const SignKind& kind : kSigns) {
        const NumberSign& sign = pattern.*kind.sign;
        const std::string& written = sign.*place;
        if (written.empty()) continue;
        std::string one(1, kind.letter);
        // The usual character needs no quotes: a minus written "-" gives -, one written "(" gives
        // -'('. Z must have them, or the parser refuses it.
        if (written != one || kind.letter == 'Z') one += QuotedNumberText(written);
        text += sign.required ? one : "[" + one + "]";
    }
    // The letter stands once before the signs, and not at all when none has a text.
    return text.empty() ? text : mode + text;
}

}  // namespace

std::optional<NumberPattern> ParseNumberPattern(std::string_view text) {
    return NumberParser(text).Parse();
}

std::string NumberPatternText(const NumberPattern& pattern) {
    std::string text = "{" + SignsText(pattern, &NumberSign::leading, 'L') + CountText(pattern.minIntDigits) + "#";
    if (!pattern.thousands.text.empty()) {
        const std::string separator = QuotedNumberText(pattern.thousands.text);
        text += pattern.thousands.required ? separator : "[" + separator + "]";
    }
    text += "###" + CountText(pattern.maxIntDigits);
    // The syntax has room for implied places or a fraction, not both; implied places win.
    if (pattern.impliedPlaces != 0) {
        text += "V" + CountText(pattern.impliedPlaces);
    } else if (!pattern.decimal.text.empty()) {
        const std::string fraction = QuotedNumberText(pattern.decimal.text) + CountText(pattern.minFracDigits) + "##" +
                                     CountText(pattern.maxFracDigits);
        text += pattern.decimal.required ? fraction : "[" + fraction + "]";
    }
    return text + SignsText(pattern, &NumberSign::trailing, 'T') + "}";
}

// Leading signs come first, then separators and implied places, then trailing signs. The smallest
// and largest digit counts do not enter the elements.
std::vector<uint8_t> NumberPresentation(const NumberPattern& pattern) {
    std::vector<uint8_t> out;
    const auto add = [&out](NumberCode code, const std::string& text, bool required) {
        // The element only views the text, so it is appended before the text can go away.
        NumberElement element{code, AsBytes(text)};
        element.required = required;
        AppendNumberElement(out, element);
    };
    const auto addSign = [&](NumberCode mark, NumberCode code, const std::string& text, bool required) {
        if (text.empty()) return;
        // A required sign is announced by a mark element before it; its own flag stays false.
        if (required) add(mark, {}, false);
        add(code, text, false);
    };
    for (const SignKind& kind : kSigns) {
        const NumberSign& sign = pattern.*kind.sign;
        addSign(NumberCode::LeadingSign, kind.leading, sign.leading, sign.required);
    }
    if (!pattern.thousands.text.empty()) add(NumberCode::Thousands, pattern.thousands.text, pattern.thousands.required);
    if (!pattern.decimal.text.empty()) add(NumberCode::Decimal, pattern.decimal.text, pattern.decimal.required);
    if (pattern.impliedPlaces != 0) {
        NumberElement element{NumberCode::ImpliedPlaces};
        element.places = pattern.impliedPlaces;
        AppendNumberElement(out, element);
    }
    for (const SignKind& kind : kSigns) {
        const NumberSign& sign = pattern.*kind.sign;
        // A minus with "(" and ")" gives LeadingMinus and TrailingMinusToo; with ")" alone it
        // gives TrailingMinus.
        addSign(NumberCode::TrailingSign, sign.leading.empty() ? kind.trailing : kind.trailingToo, sign.trailing,
                sign.required);
    }
    return out;
}

}  // namespace weft
