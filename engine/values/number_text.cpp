/*
 * Reads decimals from text and writes them back, both under a NumberStyle decoded from a
 * presentation. Reading first compares the text with the style's whole-value texts, then scans
 * from left to right: pads, sign, integer digits with their groups, fraction, trailing sign. The
 * scanner feeds each digit to a collector, which holds the value without its point; the scale is
 * supplied at the end. Writing first settles rounding and the number of decimals on a copy, and
 * appends only after that, so a number that is too long leaves the output untouched.
 */
#include "engine/values/number_text.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "engine/values/packed_numbers.h"
#include "engine/values/plain_text.h"
#include "host/immortal.h"

namespace weft {
namespace {

constexpr int kGroup = 3;

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

/// Digits of a number as they are read. They become a machine word while they fit.
class DigitCollector {
  public:
    // Zeros before the first other digit are not counted, so "000123" uses three places. The same
    // holds behind the point: "0.05" leaves the word at 5, and the scale of 2 passed to Finish
    // puts the digit in its place.
    void Add(unsigned digit) {
        if (count_ == 0 && digit == 0) return;
        if (count_ < kWordDigits) {
            word_ = word_ * 10 + digit;
        } else if (count_ < Decimal::kMaxDigits) {
            // The 19th counted digit moves the word into the array, which holds nothing meaningful
            // before that.
            if (count_ == kWordDigits) Unfold();
            digits_[count_] = static_cast<uint8_t>(digit);
        } else {
            return void(overflow_ = true);
        }
        ++count_;
    }

    // The scale needs its own test: a long fraction of zeros adds no counted digits and so never
    // sets overflow_.
    Decimal Finish(int scale, bool negative) const {
        if (overflow_ || scale > Decimal::kMaxDigits) return Decimal::Overflow();
        Decimal value = count_ <= kWordDigits
                            ? Decimal::FromUnsigned(word_, scale, negative)
                            : Decimal::FromDigits({digits_, static_cast<size_t>(count_)}, scale, negative);
        value.Trim();
        return value;
    }

  private:
    static constexpr int kWordDigits = 18;

    void Unfold() {
        uint64_t rest = word_;
        // Fills from the last place to the first, so the highest digit ends up in front, where Add
        // continues behind it.
        for (int at = kWordDigits; at-- > 0; rest /= 10) digits_[at] = rest % 10;
    }

    uint64_t word_ = 0;
    int count_ = 0;
    bool overflow_ = false;
    uint8_t digits_[Decimal::kMaxDigits];
};

// Good for one Scan, since position, fault and digits are not reset. Style and options are held by
// reference and must outlive it.
class NumberScanner {
  public:
    NumberScanner(const NumberStyle& style, std::string_view text, const ScanOptions& options)
        : style_(style), text_(text), options_(options) {}

    // A fault does not stop the scan. It goes on to collect digits and counts, so that even an
    // invalid text reports a value and how far it was right.
    void Scan(NumberScan& scan) {
        SkipPads();
        const int leading = ReadSign(style_.leading);
        SkipPads();
        // Zeros used as pads are skipped only while another digit follows: "007" counts one
        // integer digit, and "000" keeps its last zero, without which it would fail for having no
        // digits.
        if (options_.pad == "0") {
            while (at_ + 1 < text_.size() && text_[at_] == '0' && IsDigit(text_[at_ + 1])) ++at_;
        }
        ReadWhole(scan);
        const bool hasPoint = style_.decimal.given && SkipSeparator(style_.decimal);
        scan.hasPoint = hasPoint;
        if (hasPoint) {
            scan.fractionDigits = ReadDigits();
        } else if (style_.decimal.required) {
            Fault();
        }
        const int digits = scan.integerDigits + scan.fractionDigits;
        if (digits == 0) Fault();
        // The digits were all counted as integers, so they are divided anew. With two implied
        // places "12345" has three integer digits and the value 123.45; "5" has none and is 0.05.
        if (style_.impliedPlaces != 0) {
            scan.fractionDigits = style_.impliedPlaces;
            scan.integerDigits = std::max(digits - scan.fractionDigits, 0);
        }
        SkipPads();
        const int trailing = ReadSign(style_.trailing);
        SkipPads();

        const bool negative = negativeDigit_ || ((leading | trailing) & Bit(kMinusSign));
        scan.value = digits_.Finish(scan.fractionDigits, negative);
        // Minus is tested before zero, so "-0" is checked against the rules for a minus sign.
        const SignKind kind = negative ? kMinusSign : scan.value.IsZero() ? kZeroSign : kPlusSign;
        // A negative zoned digit carries the sign itself, so the sign texts are not asked for.
        if (!negativeDigit_ &&
            !(SignFits(style_.leading, leading, kind) && SignFits(style_.trailing, trailing, kind))) {
            Fault();
        }
        // kNoFault is the largest size_t, so without a fault the minimum is the position reached.
        // "12abc" has no fault but is still invalid, because the scan stops at 2.
        scan.used = std::min(fault_, at_);
        scan.valid = fault_ == kNoFault && at_ == text_.size();
    }

  private:
    static constexpr size_t kNoFault = std::string_view::npos;
    static constexpr int Bit(SignKind kind) { return 1 << kind; }

    std::string_view Rest() const { return text_.substr(at_); }
    void Fault() { fault_ = std::min(fault_, at_); }

    void SkipPads() {
        // Zero pads are left to Scan: skipping them here would also swallow a lone zero that is
        // the value.
        if (options_.pad.empty() || options_.pad == "0") return;
        while (Rest().starts_with(options_.pad)) at_ += options_.pad.size();
    }

    int ReadDigits() {
        const size_t start = at_;
        for (; at_ < text_.size() && IsDigit(text_[at_]); ++at_) digits_.Add(text_[at_] - '0');
        return static_cast<int>(at_ - start);
    }

    void ReadWhole(NumberScan& scan) {
        scan.integerDigits = ReadDigits();
        // ReadDigits has stopped at the first character that is no plain digit, and just that one
        // may be a zoned digit. It counts as an integer digit like the others.
        if (options_.zoned && at_ < text_.size()) {
            if (const std::optional<ZonedDigit> last = ReadZonedDigit(text_[at_], false)) {
                digits_.Add(last->digit);
                negativeDigit_ = last->negative;
                ++scan.integerDigits;
                ++at_;
            }
        }
        if (!style_.thousands.given) return;
        int group = scan.integerDigits;
        // The first group may be short, each later one must be full. "1,234" passes; "12,34" fails
        // on its last group. Without any separator "1234" passes unless separators are required.
        // Implied places lengthen the last group: with two of them "1,23456" is right and means
        // 1234.56.
        for (bool isFirst = true, hasNext = true; hasNext; isFirst = false) {
            const size_t end = at_;
            hasNext = group > 0 && at_ < text_.size() && SkipSeparator(style_.thousands);
            const int full = kGroup + (hasNext ? 0 : style_.impliedPlaces);  // which stand behind the last group
            const bool isRight = isFirst ? group <= full || !(hasNext || style_.thousands.required) : group == full;
            if (!isRight) fault_ = std::min(fault_, end);
            if (!hasNext) break;
            group = ReadDigits();
            scan.integerDigits += group;
        }
    }

    bool SkipSeparator(const NumberStyle::Separator& separator) {
        std::string_view text = separator.text;
        if (separator.type != kNoType && options_.items) {
            // An item at the cursor decides by what it accepts here, and the fixed text is tried
            // when it accepts nothing. Any other item replaces the fixed text by its last value,
            // if it has one.
            if (separator.atCursor) {
                const size_t length = options_.items->Accept(separator.type, Rest());
                at_ += std::min(length, Rest().size());
                if (length != 0) return true;
            } else if (const std::string_view value = options_.items->Value(separator.type); !value.empty()) {
                text = value;
            }
        }
        // Every string starts with the empty text, so without the first test a separator with no
        // text would count as found.
        if (text.empty() || !Rest().starts_with(text)) return false;
        at_ += text.size();
        return true;
    }

    /// The kinds of sign whose text stands here, as bits: plus and zero often share one.
    int ReadSign(const NumberStyle::Signs& signs) {
        if (at_ == text_.size() || IsDigit(text_[at_])) return 0;
        int found = 0;
        size_t longest = 0;
        for (const SignKind kind : {kMinusSign, kPlusSign, kZeroSign}) {
            const std::string& sign = signs[kind].text;
            // The longest matching text wins, and texts of equal length share the result. With "+"
            // for both plus and zero, two bits are set.
            if (sign.empty() || sign.size() < longest || !Rest().starts_with(sign)) continue;
            if (sign.size() > longest) found = 0;
            longest = sign.size();
            found |= Bit(kind);
        }
        at_ += longest;
        return found;
    }

    bool SignFits(const NumberStyle::Signs& signs, int found, SignKind kind) const {
        const std::string& sign = signs[kind].text;
        // A minus sign must stand on each side where the style has one: with "(" leading and ")"
        // trailing, "(5" does not fit.
        if (kind == kMinusSign) return sign.empty() ? found == 0 : (found & Bit(kind)) != 0;
        // Zero may also carry the plus sign, so "+0" is accepted where only plus has a text.
        if (found != 0) return (found & (Bit(kind) | Bit(kPlusSign))) != 0;
        return !signs[kind].required || sign.empty() || sign == options_.pad;  // a blank sign is taken for a pad
    }

    const NumberStyle& style_;
    std::string_view text_;
    const ScanOptions& options_;
    size_t at_ = 0;
    size_t fault_ = kNoFault;
    bool negativeDigit_ = false;
    DigitCollector digits_;
};

struct SignElement {
    NumberCode code;
    // Pointer to member that selects the leading or trailing signs of whichever style is being
    // decoded.
    NumberStyle::Signs NumberStyle::*side;
    SignKind kind;
};
constexpr std::array<SignElement, 8> kSigns = {{
    {NumberCode::LeadingMinus, &NumberStyle::leading, kMinusSign},
    {NumberCode::LeadingPlus, &NumberStyle::leading, kPlusSign},
    {NumberCode::LeadingZero, &NumberStyle::leading, kZeroSign},
    {NumberCode::TrailingMinus, &NumberStyle::trailing, kMinusSign},
    {NumberCode::TrailingMinusToo, &NumberStyle::trailing, kMinusSign},
    {NumberCode::TrailingPlus, &NumberStyle::trailing, kPlusSign},
    {NumberCode::TrailingPlusToo, &NumberStyle::trailing, kPlusSign},
    {NumberCode::TrailingZero, &NumberStyle::trailing, kZeroSign},
}};

std::string_view SeparatorText(const NumberStyle::Separator& separator, SeparatorItems* items) {
    if (separator.type != kNoType && items) {
        if (const std::string_view value = items->Value(separator.type); !value.empty()) return value;
    }
    return separator.text;
}

/// Fraction digits that the number keeps, or -1 when it has too many integer digits.
int FitFraction(const NumberStyle& style, const DigitLimits& limits, Decimal& value, NumberFit& fit) {
    // Decimals that the style can show. Implied places come first; without a point there are none,
    // and without a limit the decimal's own maximum applies.
    const int places = style.impliedPlaces != 0  ? style.impliedPlaces
                       : !style.decimal.given    ? 0
                       : limits.maxFraction != 0 ? limits.maxFraction
                                                 : Decimal::kMaxDigits;
    const auto integers = [&] { return value.IsZero() ? 0 : value.IntegerDigits(); };
    // Zeros at the end of a fraction that fits are kept: ROUND puts them there.
    if (value.Scale() > places) value.Round(places);
    // Implied places take up room even when they are zeros: 123 with two of them is written 12300
    // and does not fit in four digits.
    if (limits.maxAll != 0 && integers() + style.impliedPlaces > limits.maxAll) return -1;
    if (limits.maxAll != 0 && integers() + value.Scale() > limits.maxAll) {
        const Decimal whole = value;
        value.Round(std::max(limits.maxAll - integers(), 0));
        // Rounding can carry into a new integer digit, as 99.96 does at one decimal, so the sum is
        // tested again.
        if (integers() + value.Scale() > limits.maxAll) return -1;
        // Only a changed value is reported as rounded; dropping zeros at the end is not.
        if (Compare(value, whole) != 0) fit = NumberFit::Rounded;
    }
    if (limits.maxInteger != 0 && integers() > limits.maxInteger) return -1;
    if (style.impliedPlaces != 0) return style.impliedPlaces;
    if (value.Scale() == 0 && !style.decimal.required) return 0;
    const int room = limits.maxAll != 0 ? limits.maxAll - integers() : Decimal::kMaxDigits;
    if (room < limits.minFraction) fit = NumberFit::TooFewDecimals;
    // Short fractions are filled up with zeros as far as there is room: 2.5 with at least two
    // decimals gets two and is written 2.50.
    return std::max<int>(value.Scale(), std::min<int>(limits.minFraction, room));
}

}  // namespace

const NumberStyle& DefaultNumberStyle() {
    static Immortal<NumberStyle> style{[] {
        NumberStyle made = WholeNumberStyle();
        // Not marked as required, so a plus is accepted in reading but not written.
        made.leading[kPlusSign].text = "+";
        made.decimal = {.text = ".", .given = true};
        return made;
    }()};
    return *style;
}

const NumberStyle& WholeNumberStyle() {
    static Immortal<NumberStyle> style{[] {
        NumberStyle made;
        made.leading[kMinusSign].text = "-";
        return made;
    }()};
    return *style;
}

NumberStyle DecodeNumberStyle(const TextState& state, const Charset& set, ByteView presentation) {
    NumberPresentationReader reader(presentation);
    std::optional<NumberElement> element = reader.Next();
    // Only an empty presentation that is undamaged gives whole numbers. One damaged at its first
    // element goes on and returns an empty style with ok false.
    if (!element && reader.Ok()) return WholeNumberStyle();

    NumberStyle style;
    const auto separator = [](const NumberElement& from, std::string text) {
        return NumberStyle::Separator{std::move(text), true, from.required, from.atCursor, TypeId{from.type}};
    };
    bool required = false;  // a marker stands before the sign
    for (; element; element = reader.Next()) {
        std::string text(PlainText(state, set, AsText(element->text)).View());
        const auto sign =
            std::find_if(kSigns.begin(), kSigns.end(), [&](auto& row) { return row.code == element->code; });
        // Copies the text, because the switch below may move it away.
        if (sign != kSigns.end()) (style.*sign->side)[sign->kind] = {text, required};
        switch (element->code) {
            case NumberCode::None:
                style.noneText = std::move(text);
                break;
            case NumberCode::Zero:
                style.zeroText = std::move(text);
                break;
            case NumberCode::Thousands:
            case NumberCode::ItemThousands:
                style.thousands = separator(*element, std::move(text));
                break;
            case NumberCode::Decimal:
            case NumberCode::ItemDecimal:
                style.decimal = separator(*element, std::move(text));
                break;
            case NumberCode::ImpliedPlaces:
                style.impliedPlaces = element->places;
                break;
            default:
                break;
        }
        // A marker holds for the next element only; whatever follows it clears the flag again.
        required = element->code == NumberCode::LeadingSign || element->code == NumberCode::TrailingSign;
    }
    style.ok = reader.Ok();
    return style;
}

NumberScan ScanNumber(const NumberStyle& style, std::string_view text, const ScanOptions& options) {
    NumberScan scan;
    // Compared with the entire text, pads included. Where both texts are equal, the one for no
    // value wins.
    if (!style.noneText.empty() && text == style.noneText) {
        scan.valid = scan.isNone = true;
        scan.used = text.size();
    } else if (!style.zeroText.empty() && text == style.zeroText) {
        scan.valid = true;
        scan.used = text.size();
    } else {
        NumberScanner(style, text, options).Scan(scan);
    }
    return scan;
}

NumberScan ScanPlainNumber(std::string_view text) {
    constexpr char kBlank = ' ';
    NumberScan scan = ScanNumber(DefaultNumberStyle(), text, {.pad = {&kBlank, 1}});
    // The digit test must come before the index: with at least one digit read, used is above 0. A
    // blank in front of the fault means that no exponent can follow, as in "12 E3".
    if (scan.valid || scan.integerDigits + scan.fractionDigits == 0 || text[scan.used - 1] == kBlank) return scan;
    std::string_view rest = text.substr(scan.used);
    if (!rest.starts_with('E') && !rest.starts_with('e')) return scan;
    rest.remove_prefix(1);
    const bool isNegative = rest.starts_with('-');
    if (isNegative || rest.starts_with('+')) rest.remove_prefix(1);
    constexpr unsigned kMost = Decimal::kMaxDigits;  // also for what is out of all bounds
    unsigned exponent = kMost;
    // When the exponent is out of range, from_chars leaves the variable alone, so it stays at
    // kMost. With no digits, as in "1E", it reports invalid_argument and the scan remains invalid.
    const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), exponent);
    rest.remove_prefix(static_cast<size_t>(end - rest.data()));
    if (error == std::errc::invalid_argument || rest.find_first_not_of(kBlank) != rest.npos) return scan;
    exponent = std::min(exponent, kMost);
    if (isNegative) {
        scan.value = scan.value.ShiftPoint(static_cast<int>(exponent));
    } else {
        // For "1.5E3" the power is "1000" and the product 1500. An exponent of kMost makes one
        // digit more than the collector takes, so the power itself scans as an overflow.
        const std::string power = "1" + std::string(exponent, '0');
        scan.value = Multiply(scan.value, ScanNumber(WholeNumberStyle(), power).value);
    }
    scan.fractionDigits = 0;
    scan.used = text.size();
    scan.valid = true;
    return scan;
}

bool HasRightDigits(const NumberStyle& style, DigitLimits limits, const NumberScan& scan, std::string_view pad) {
    // Zeros that fill up a field are digits, but nobody counted them.
    if (pad == "0") limits.minAll = limits.minInteger = 0;
    // With a minimum of two decimals "12" passes here, while "12.5" fails.
    if (!scan.hasPoint && !style.decimal.required && style.impliedPlaces == 0) limits.minFraction = 0;
    return limits.Allow(scan.integerDigits, scan.fractionDigits);
}

NumberFit AppendNumber(const NumberStyle& style, const DigitLimits& limits, const Decimal& value, std::string& out,
                       const FieldPadding* padding, SeparatorItems* items) {
    if (value.IsOverflow()) return NumberFit::TooLong;
    const size_t start = out.size();
    if (value.IsZero() && !style.zeroText.empty()) {
        out += style.zeroText;
        if (padding) PadField(*padding, start, out);
        return NumberFit::Fits;
    }
    Decimal number = value;
    NumberFit fit = NumberFit::Fits;
    const int places = FitFraction(style, limits, number, fit);
    if (places < 0) return NumberFit::TooLong;

    char digits[Decimal::kMaxDigits];
    const int digitCount = number.WriteDigits(digits);
    // WriteDigits gives the digits without a point: 12.5 is "125" with scale 1, which leaves two
    // integers. The fraction is later copied from this offset.
    const int integers = number.IsZero() ? 0 : digitCount - number.Scale();
    const int zeroBeforePoint = limits.maxAll == 0 || places < limits.maxAll;  // where there is room for it
    // At least five digits with two decimals shown leave three for the integers, so 12.5 becomes
    // 012.50. A value below one gets its zero unless the decimals fill the whole limit, as in ".5"
    // with one digit allowed.
    const int shownIntegers =
        std::max({integers, int{limits.minInteger}, int{limits.minAll} - places, zeroBeforePoint});

    // Taken after rounding, so a small negative number that rounds to zero gets the sign of zero.
    const SignKind kind = number.IsZero() ? kZeroSign : number.IsNegative() ? kMinusSign : kPlusSign;
    const auto addSign = [&](const NumberStyle::Sign& sign) {
        if (kind == kMinusSign || sign.required) out += sign.text;
    };
    addSign(style.leading[kind]);
    const size_t signLength = out.size() - start;

    if (style.thousands.given && shownIntegers > kGroup) {
        const std::string_view separator = SeparatorText(style.thousands, items);
        for (int left = shownIntegers; left > 0; --left) {
            // A separator precedes each digit that has a multiple of three left, except the first:
            // 1234567 becomes 1,234,567. Filling zeros are grouped too.
            if (left != shownIntegers && left % kGroup == 0) out += separator;
            out += left > integers ? '0' : digits[integers - left];
        }
    } else {
        out.append(shownIntegers - integers, '0');
        out.append(digits, integers);
    }
    if (style.impliedPlaces == 0 && (places != 0 || style.decimal.required)) out += SeparatorText(style.decimal, items);
    if (number.Scale() != 0) out.append(digits + integers, number.Scale());
    // Never a negative count, since FitFraction returns no fewer places than the scale it leaves.
    out.append(places - number.Scale(), '0');
    addSign(style.trailing[kind]);
    if (padding) PadField(*padding, start, out, signLength);
    const bool signShown = !style.leading[kMinusSign].text.empty() || !style.trailing[kMinusSign].text.empty();
    // A lost sign outranks a rounding in the result, though the digits have been written either
    // way.
    return kind == kMinusSign && !signShown ? NumberFit::SignLost : fit;
}

}  // namespace weft
