/*
 * Implements decimal arithmetic on a coefficient, a scale that counts the digits behind the point,
 * and marks for sign and overflow. Coefficients of up to 18 digits sit in one machine word, longer
 * ones in a separately allocated digit array. Operations try a fast path in Wide first and fall
 * back to digit-by-digit work in Decimal::Work. Results are built by FromWide or FromDigits, which
 * choose the storage form, and arithmetic results then lose their trailing fraction zeros in Trim.
 * Overflow is not thrown but carried in the value as a mark, so callers have to look for it.
 */
#include "engine/values/decimal.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "engine/values/float_digits.h"
#include "engine/values/word_digits.h"

namespace weft {
namespace {

// The limit of the short form. Two such coefficients multiply to less than 10^36, which is what
// lets the fast paths work in Wide without checks.
constexpr int kWordDigits = 18;
// A quotient is computed to at least this many places before trailing zeros are trimmed.
constexpr int kDivisionPlaces = 10;
/// Scales up to this one leave room for every sum of short coefficients.
constexpr int kSafeScale = 200;
// Covers 10^0 to 10^38, the powers of ten that fit in 128 bits.
constexpr int kWidePowers = 39;

constexpr auto kPowers = [] {
    std::array<Wide, kWidePowers> powers{};
    Wide power = 1;
    for (Wide& slot : powers) {
        slot = power;
        power *= 10;
    }
    return powers;
}();

int CountDigits(Wide value) {
    if (value <= UINT64_MAX) return value == 0 ? 0 : weft::CountDigits(static_cast<uint64_t>(value));
    // The index of the first larger power equals the digit count: for 2 * 10^19 that is 10^20, so
    // 20 digits. The search may start at 10^18 because smaller values were handled above.
    return static_cast<int>(std::upper_bound(kPowers.begin() + kWordDigits, kPowers.end(), value) - kPowers.begin());
}

}  // namespace

/// Digits of a coefficient while it is worked on: values 0 to 9, the highest first.
struct Decimal::Work {
    // Operands are extended with zeros before they are added or divided, so the buffer must hold
    // far more than one full coefficient.
    static constexpr int kRoom = 3 * kMaxDigits + 8;
    int count = 0;
    uint8_t digits[kRoom];

    Work() = default;
    // Zero becomes an empty sequence with count 0, not a single digit 0.
    explicit Work(const Decimal& value) {
        if (value.digits_) {
            count = value.digits_->count;
            std::memcpy(digits, value.digits_->digits.data(), count);
            return;
        }
        uint64_t rest = value.coefficient_;
        count = rest == 0 ? 0 : CountDigits(rest);
        for (int at = count; at-- > 0; rest /= 10) digits[at] = rest % 10;
    }

    // Multiplies by a power of ten. The caller must keep count within kRoom, as nothing is checked
    // here.
    void AppendZeros(int zeros) {
        std::memset(digits + count, 0, zeros);
        count += zeros;
    }
    /// Zeros in front until there are `wanted` digits.
    void WidenTo(int wanted) {
        if (count >= wanted) return;
        std::memmove(digits + wanted - count, digits, count);
        std::memset(digits, 0, wanted - count);
        count = wanted;
    }
    // Leading zeros are allowed, since FromDigits strips them; a coefficient that is still too
    // long comes back as overflow.
    Decimal Finish(int scale, bool negative) const {
        Decimal result = FromDigits({digits, static_cast<size_t>(count)}, scale, negative);
        result.Trim();
        return result;
    }

    /// Long division of whole numbers; `this` becomes the quotient, the return value is the remainder.
    Work DivideBy(const Work& divisor) {
        Work rest;
        const int n = divisor.count;
        for (int at = 0; at < count; ++at) {
            // The rest is kept free of leading zeros, so a longer rest is surely larger and memcmp
            // decides between equal lengths.
            if (rest.count != 0 || digits[at] != 0) rest.digits[rest.count++] = digits[at];
            int quotient = 0;
            while (rest.count > n || (rest.count == n && std::memcmp(rest.digits, divisor.digits, n) >= 0)) {
                int borrow = 0;
                for (int low = 1; low <= rest.count; ++low) {
                    // Subtracts from the lowest digit up; beyond the divisor's length only the
                    // borrow is taken off.
                    int digit = rest.digits[rest.count - low] - borrow - (low <= n ? divisor.digits[n - low] : 0);
                    borrow = digit < 0;
                    rest.digits[rest.count - low] = digit + 10 * borrow;
                }
                // The subtraction can leave zeros in front, as in 12 - 5 = 07, which would spoil
                // the length comparison above.
                const int zeros =
                    std::find_if(rest.digits, rest.digits + rest.count, [](int d) { return d != 0; }) - rest.digits;
                rest.count -= zeros;
                std::memmove(rest.digits, rest.digits + zeros, rest.count);
                ++quotient;
            }
            digits[at] = quotient;
        }
        return rest;
    }
};

Decimal Decimal::Overflow() {
    Decimal result;
    result.marks_ = kOverflow;
    return result;
}

Decimal Decimal::NoQuotient() {
    return Decimal().WithMarks(kOverflow);
}

Decimal Decimal::FromWide(Wide magnitude, int scale, bool negative) {
    Decimal result;
    result.scale_ = scale;
    // Zero keeps the scale but never a sign, so there is no negative zero from here.
    if (magnitude == 0) return result;
    result.marks_ = negative ? kNegative : 0;
    if (magnitude < kWordLimit) {
        result.coefficient_ = static_cast<uint64_t>(magnitude);
        return result;
    }
    result.digits_ = std::make_unique<LongDigits>();
    result.digits_->count = CountDigits(magnitude);
    int at = result.digits_->count;
    // Peels off 18 digits at a time from the low end. With 20 digits the first word fills
    // positions 2 to 19 and the second positions 0 and 1; `stop` keeps the last word from running
    // past the front.
    for (; at > 0; magnitude /= kWordLimit) {
        auto word = static_cast<uint64_t>(magnitude % kWordLimit);
        for (int stop = std::max(at - kWordDigits, 0); at > stop; word /= 10) result.digits_->digits[--at] = word % 10;
    }
    return result;
}

Decimal Decimal::FromDigits(std::span<const uint8_t> digits, int scale, bool negative) {
    while (!digits.empty() && digits.front() == 0) digits = digits.subspan(1);
    // Anything that fits the short form is stored that way, even if it came from a long value, so
    // the digit array is used just for more than 18 significant digits.
    if (digits.size() <= kWordDigits) {
        uint64_t value = 0;
        for (uint8_t digit : digits) value = value * 10 + digit;
        return FromWide(value, scale, negative);
    }
    if (digits.size() > kMaxDigits || scale > kMaxDigits) return Overflow();
    Decimal result;
    result.scale_ = scale;
    result.marks_ = negative ? kNegative : 0;
    result.digits_ = std::make_unique<LongDigits>();
    result.digits_->count = digits.size();
    std::copy(digits.begin(), digits.end(), result.digits_->digits.begin());
    return result;
}

Decimal Decimal::FromDouble(double value) {
    if (value == 0) return {};
    if (!std::isfinite(value)) return Overflow();
    // `point` is the number of digits before the decimal point: 12.5 has digits 125, count 3 and
    // point 2. It is zero or negative for values below one, such as -1 for 0.05.
    auto [significant, count, point] = DigitsOf(value);
    if (point > kMaxDigits || point < -kMaxDigits) return Overflow();
    if (point <= 0) {
        // A very small value loses its lowest digits until the scale fits. These are cut, not
        // rounded.
        for (; count - point > kMaxDigits; --count) significant /= 10;
        Decimal result = FromWide(significant, count - point, value < 0);
        result.Trim();
        return result;
    }
    if (std::max(count, point) + point > kMaxDigits) return Overflow();
    if (count >= point) return FromWide(significant, count - point, value < 0);
    // The digits end before the point, so zeros fill the gap: 3e20 has one digit and point 21, and
    // gets 20 zeros.
    Work work(FromWide(significant, 0, false));
    work.AppendZeros(point - count);
    return FromDigits({work.digits, static_cast<size_t>(work.count)}, 0, value < 0);
}

int Decimal::DigitCount() const {
    const int digits = digits_ ? digits_->count : coefficient_ == 0 ? 1 : CountDigits(coefficient_);
    // Zeros between the point and the first digit count too: 0.05 has coefficient 5 and scale 2,
    // which makes two digits.
    return std::max<int>(digits, scale_);
}

void Decimal::Trim() {
    if (IsOverflow()) return;
    if (digits_) {
        // Only zeros behind the point may go. In a whole number they carry value, so a scale of 0
        // ends the work.
        if (digits_->digits[digits_->count - 1] != 0 || scale_ == 0) return;
        int count = digits_->count;
        for (; scale_ > 0 && digits_->digits[count - 1] == 0; --count) --scale_;
        *this = FromDigits({digits_->digits.data(), static_cast<size_t>(count)}, scale_, IsNegative());
        return;
    }
    if (coefficient_ == 0) {
        *this = Decimal();
        return;
    }
    // Takes eight zeros per division while it can, then single ones, to save divisions on long
    // runs.
    while (scale_ >= 8 && coefficient_ % 100'000'000 == 0) {
        coefficient_ /= 100'000'000;
        scale_ -= 8;
    }
    while (scale_ > 0 && coefficient_ % 10 == 0) {
        coefficient_ /= 10;
        --scale_;
    }
}

// Changes just the scale, so a positive `places` divides by that power of ten: 125 shifted by 2 is
// 1.25. The digit count is checked first, and a result too long for kMaxDigits is marked as
// overflow.
Decimal Decimal::ShiftPoint(int places) const {
    if (places == 0 || IsZero()) return *this;
    if (std::max(DigitCount(), scale_ + places) > kMaxDigits) return WithMarks(kOverflow);
    Decimal result = *this;
    result.scale_ += places;
    result.Trim();
    return result;
}

// Rounds halves away from zero, since it works on the magnitude and keeps the sign. Trailing zeros
// are trimmed even when nothing was cut.
void Decimal::Round(int places) {
    if (IsOverflow()) return;
    if (places < scale_) {
        const int dropped = scale_ - places;
        if (digits_) {
            Work work(*this);
            const int kept = work.count - dropped;
            // Must be read before WidenTo moves the digits. A negative `kept` means that the first
            // dropped place is a zero in front of the coefficient, so nothing is rounded up.
            const bool up = kept >= 0 && work.digits[kept] >= 5;
            work.count = std::max(kept, 0);
            // The extra zero in front stops the carry loop and takes the carry: 99 becomes 099 and
            // then 100.
            work.WidenTo(work.count + 1);
            int at = work.count - 1;
            if (up) {
                for (; work.digits[at] == 9; --at) work.digits[at] = 0;
                ++work.digits[at];
            }
            *this = FromDigits({work.digits, static_cast<size_t>(work.count)}, places, IsNegative());
        } else {
            // Adds half of the last kept place and divides: 2.345 to two places is (2345 + 5) / 10
            // = 235. With more than 18 digits dropped, a short coefficient is below half a unit
            // and gives 0.
            coefficient_ =
                dropped > kWordDigits ? 0 : (coefficient_ + 5 * kWordPowers[dropped - 1]) / kWordPowers[dropped];
            scale_ = places;
        }
    }
    Trim();
}

// Cuts toward zero. Unlike Round it does not trim, so 1.205 cut to two places keeps its scale of 2
// and reads 1.20.
void Decimal::Truncate(int places) {
    if (IsOverflow() || places >= scale_) return;
    const int dropped = scale_ - places;
    if (digits_) {
        const int kept = std::max(digits_->count - dropped, 0);
        *this = FromDigits({digits_->digits.data(), static_cast<size_t>(kept)}, places, IsNegative());
    } else {
        *this = FromWide(dropped > kWordDigits ? 0 : coefficient_ / kWordPowers[dropped], places, IsNegative());
    }
    if (IsZero()) scale_ = 0;
}

void Decimal::PadFraction(int places) {
    if (IsOverflow() || places <= scale_) return;
    const int integerDigits = IsZero() ? 0 : IntegerDigits();
    // Integer digits take precedence: the fraction gets no more places than kMaxDigits leaves
    // beside them.
    places = std::min(places, kMaxDigits - integerDigits);
    const int added = places - scale_;
    if (added <= 0) return;
    if (IsZero()) {
        scale_ = places;
        return;
    }
    // A coefficient below 10^18 times at most 10^18 fits in Wide. 1.5 padded to three places
    // becomes 1500 with scale 3.
    if (IsShort() && added <= kWordDigits) {
        *this = FromWide(coefficient_ * kPowers[added], places, IsNegative());
        return;
    }
    Work work(*this);
    work.AppendZeros(added);
    *this = FromDigits({work.digits, static_cast<size_t>(work.count)}, places, IsNegative());
}

// Writes neither sign nor point, and no terminator. `out` needs room for DigitCount() characters;
// zeros in front fill up to the scale, so 0.05 gives "05".
int Decimal::WriteDigits(char* out) const {
    const int total = DigitCount();
    if (digits_) {
        const int zeros = total - digits_->count;
        std::memset(out, '0', zeros);
        for (int at = 0; at < digits_->count; ++at) out[zeros + at] = static_cast<char>('0' + digits_->digits[at]);
        return total;
    }
    uint64_t rest = coefficient_;
    for (int at = total; at-- > 0; rest /= 10) out[at] = static_cast<char>('0' + rest % 10);
    return total;
}

void Decimal::AppendText(std::string& out) const {
    if (IsOverflow()) {
        out.append(10, '#');
        return;
    }
    char digits[kMaxDigits];
    const int count = WriteDigits(digits);
    if (IsNegative()) out += '-';
    // When the fraction takes up the whole digit string, the zero before the point has to be
    // added: "05" with scale 2 becomes 0.05.
    if (count == scale_) out += '0';
    out.append(digits, count - scale_);
    if (scale_ == 0) return;
    out += '.';
    out.append(digits + count - scale_, scale_);
}

std::string Decimal::ToText() const {
    std::string text;
    AppendText(text);
    return text;
}

double Decimal::ToDouble() const {
    constexpr uint64_t kExactIntegers = uint64_t{1} << 53;
    constexpr int kExactPower = 18;  // 10^18 is exact in a double, so one division rounds once
    double value = 0;
    // Integers below 2^53 convert exactly, so the division is the single rounding step. Larger
    // ones go through the text, which from_chars rounds to the nearest double.
    if (IsShort() && coefficient_ < kExactIntegers && scale_ <= kExactPower) {
        value = static_cast<double>(coefficient_) / static_cast<double>(kWordPowers[scale_]);
        return IsNegative() ? -value : value;
    }
    Decimal number = *this;
    // AppendText would write number signs for a value marked as overflow, and those cannot be
    // parsed.
    number.marks_ &= ~kOverflow;
    const std::string text = number.ToText();
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

// Gives a result for whole numbers only: 5.00 yields 5, 5.5 yields nothing. The range is
// symmetric, as the magnitude is checked against INT64_MAX for both signs.
std::optional<int64_t> Decimal::ToInteger() const {
    Decimal whole = *this;
    whole.Trim();
    const auto [magnitude, exact] = whole.RoundedMagnitude();
    if (IsOverflow() || whole.scale_ != 0 || !exact || magnitude > INT64_MAX) return std::nullopt;
    return IsNegative() ? -static_cast<int64_t>(magnitude) : static_cast<int64_t>(magnitude);
}

Decimal::Whole Decimal::RoundedMagnitude() const {
    if (IsShort() && scale_ == 0) return {coefficient_, true};
    Decimal rounded = *this;
    rounded.Round(0);
    if (rounded.IsShort()) return {rounded.coefficient_, true};
    Wide value = 0;
    bool exact = true;
    for (int at = 0; at < rounded.digits_->count; ++at) {
        value = value * 10 + rounded.digits_->digits[at];
        // `exact` stays false once the value has passed 64 bits, while the mask carries on with
        // the low 64 bits. Before the mask the value is below 2^64, so the next multiplication by
        // 10 fits in Wide.
        exact = exact && value <= UINT64_MAX;
        value &= UINT64_MAX;
    }
    return {static_cast<uint64_t>(value), exact};
}

int Decimal::CompareMagnitudes(const Decimal& a, const Decimal& b) {
    if (a.IsShort() && b.IsShort()) {
        if (a.scale_ == b.scale_) return (a.coefficient_ > b.coefficient_) - (a.coefficient_ < b.coefficient_);
        const int shift = a.scale_ - b.scale_;
        if (shift <= kWordDigits && shift >= -kWordDigits) {
            // Brings both to the larger scale: for 1.5 and 1.25 the shift is -1, so 15 becomes 150
            // and is compared with 125.
            const Wide left = a.coefficient_ * kPowers[std::max(-shift, 0)];
            const Wide right = b.coefficient_ * kPowers[std::max(shift, 0)];
            return (left > right) - (left < right);
        }
    }
    const int integersA = a.IntegerDigits(), integersB = b.IntegerDigits();
    if (integersA != integersB) return integersA > integersB ? 1 : -1;
    char left[kMaxDigits], right[kMaxDigits];
    const int countA = a.WriteDigits(left), countB = b.WriteDigits(right);
    // With equal numbers of integer digits the points line up, so the strings compare place by
    // place. If the common part is equal, the longer one is larger only if a digit other than zero
    // follows.
    if (const int order = std::memcmp(left, right, std::min(countA, countB))) return order > 0 ? 1 : -1;
    const auto isNotZero = [](char digit) { return digit != '0'; };
    if (countA > countB) return std::any_of(left + countB, left + countA, isNotZero);
    return -static_cast<int>(std::any_of(right + countA, right + countB, isNotZero));
}

int Compare(const Decimal& a, const Decimal& b) {
    // Zeros are settled before the signs, so the sign of a zero has no influence on the order.
    if (a.IsZero()) return b.IsZero() ? 0 : b.IsNegative() ? 1 : -1;
    if (b.IsZero()) return a.IsNegative() ? -1 : 1;
    if (a.IsNegative() != b.IsNegative()) return a.IsNegative() ? -1 : 1;
    const int order = Decimal::CompareMagnitudes(a, b);
    return a.IsNegative() ? -order : order;
}

/// a + b, where b counts with the given sign in place of its own.
Decimal Decimal::AddSigned(const Decimal& a, const Decimal& b, bool negativeB) {
    const bool negativeA = a.IsNegative();
    const int scale = std::max(a.scale_, b.scale_);
    const int shiftA = scale - a.scale_, shiftB = scale - b.scale_;
    if (((a.marks_ | b.marks_) & kOverflow) == 0 && a.IsShort() && b.IsShort() && scale <= kSafeScale &&
        shiftA <= kWordDigits && shiftB <= kWordDigits) {
        const Wide left = shiftA == 0 ? a.coefficient_ : a.coefficient_ * kPowers[shiftA];
        const Wide right = shiftB == 0 ? b.coefficient_ : b.coefficient_ * kPowers[shiftB];
        // The smaller magnitude is taken from the larger, which keeps the unsigned difference from
        // wrapping. 5 - 7 gives 2 with the sign passed for b, hence -2.
        Decimal result = negativeA == negativeB ? FromWide(left + right, scale, negativeA)
                         : left >= right        ? FromWide(left - right, scale, negativeA)
                                                : FromWide(right - left, scale, negativeB);
        result.Trim();
        return result;
    }

    const bool sum = negativeA == negativeB;
    const int integers = std::max(a.IntegerDigits(), b.IntegerDigits());
    // `sum` counts as one place for a possible carry. The check comes before the calculation, so
    // it also refuses sums in which no carry would occur.
    if (integers + scale + sum > kMaxDigits || ((a.marks_ | b.marks_) & kOverflow)) return a.WithMarks(kOverflow);
    Work left(a), right(b);
    left.AppendZeros(shiftA);
    right.AppendZeros(shiftB);
    // One column more than the longer operand leaves room for the last carry.
    const int count = std::max(left.count, right.count) + 1;
    left.WidenTo(count);
    right.WidenTo(count);
    if (sum) {
        int carry = 0;
        for (int at = count; at-- > 0;) {
            const int digit = left.digits[at] + right.digits[at] + carry;
            carry = digit >= 10;
            left.digits[at] = digit - 10 * carry;
        }
        return left.Finish(scale, negativeA);
    }
    const int order = std::memcmp(left.digits, right.digits, count);
    // The larger number must be on top so that no borrow is left at the front; `order` remembers
    // the swap for the sign.
    if (order < 0) std::swap(left, right);
    int borrow = 0;
    for (int at = count; at-- > 0;) {
        const int digit = left.digits[at] - right.digits[at] - borrow;
        borrow = digit < 0;
        left.digits[at] = digit + 10 * borrow;
    }
    return left.Finish(scale, order < 0 ? negativeB : negativeA);
}

Decimal Add(const Decimal& a, const Decimal& b) {
    if (b.IsZero()) return a;
    if (a.IsZero()) return b;
    return Decimal::AddSigned(a, b, b.IsNegative());
}

Decimal Subtract(const Decimal& a, const Decimal& b) {
    if (b.IsZero()) return a;
    if (a.IsZero()) {
        Decimal result = b;
        result.Negate();
        return result;
    }
    // Passing the opposite of b's sign turns the subtraction into an addition without copying b.
    return Decimal::AddSigned(a, b, !b.IsNegative());
}

Decimal Multiply(const Decimal& a, const Decimal& b) {
    if (a.IsZero() || b.IsZero()) return {};
    const bool negative = a.IsNegative() != b.IsNegative();
    // The length of the product is bounded before any work, which also keeps the index into `sums`
    // below kMaxDigits.
    if (a.DigitCount() + b.DigitCount() > Decimal::kMaxDigits || a.IsOverflow() || b.IsOverflow()) {
        return a.WithMarks(Decimal::kOverflow);
    }
    const int scale = a.scale_ + b.scale_;
    if (a.IsShort() && b.IsShort()) {
        Decimal result = Decimal::FromWide(Wide{a.coefficient_} * b.coefficient_, scale, negative);
        result.Trim();
        return result;
    }
    const Decimal::Work left(a), right(b);
    uint32_t sums[Decimal::kMaxDigits] = {};
    for (int i = 0; i < left.count; ++i) {
        // Column sums are collected first and carries resolved afterwards. 12 * 34 gives columns
        // 0, 3, 10, 8, which the loop below turns into 0408.
        for (int j = 0; j < right.count; ++j) sums[i + j + 1] += left.digits[i] * right.digits[j];
    }
    Decimal::Work product;
    product.count = left.count + right.count;
    uint32_t carry = 0;
    for (int at = product.count; at-- > 0;) {
        carry += sums[at];
        product.digits[at] = carry % 10;
        carry /= 10;
    }
    return product.Finish(scale, negative);
}

Decimal Divide(const Decimal& a, const Decimal& b) {
    // Tested before a zero dividend, so 0 / 0 is overflow as well. The result keeps the marks of a
    // but has no digits.
    if (b.IsZero()) {
        Decimal result;
        result.marks_ = a.marks_ | Decimal::kOverflow;
        return result;
    }
    if (a.IsZero()) return {};
    // The quotient is cut behind `places` digits, and the last of them rounds the others.
    const int places = std::max(kDivisionPlaces + 1, a.scale_ + b.IntegerDigits());
    // Extending the dividend by `shift` zeros makes the integer quotient carry exactly `places`
    // decimals. It cannot be negative, because `places` is at least a's scale.
    const int shift = places + b.scale_ - a.scale_;
    if (a.DigitCount() + shift > Decimal::kMaxDigits || a.IsOverflow() || b.IsOverflow()) {
        return a.WithMarks(Decimal::kOverflow);
    }
    const bool negative = a.IsNegative() != b.IsNegative();
    if (a.IsShort() && b.IsShort() && shift < kWidePowers - kWordDigits) {
        const Wide dividend = a.coefficient_ * kPowers[shift];
        const Wide quotient =
            dividend <= UINT64_MAX ? static_cast<uint64_t>(dividend) / b.coefficient_ : dividend / b.coefficient_;
        // For 2 / 3, `places` is 11 and the quotient 66666666666; adding 5 and dividing by 10
        // gives 6666666667, thus 0.6666666667.
        Decimal result = Decimal::FromWide((quotient + 5) / 10, places - 1, negative);
        result.Trim();
        return result;
    }
    Decimal::Work dividend(a);
    dividend.AppendZeros(shift);
    // The quotient replaces the dividend; the remainder is not needed, as the extra digit decides
    // the rounding.
    dividend.DivideBy(Decimal::Work(b));
    Decimal result = Decimal::FromDigits({dividend.digits, static_cast<size_t>(dividend.count)}, places, negative);
    result.Round(places - 1);
    return result;
}

// The result takes the sign of a, as with whole numbers in C++: -7 and 3 give -1.
Decimal Remainder(const Decimal& a, const Decimal& b) {
    if (a.IsOverflow() || b.IsOverflow() || b.IsZero()) return a.WithMarks(Decimal::kOverflow);
    if (a.IsZero()) return {};
    const int scale = std::max(a.scale_, b.scale_);
    const int shiftA = scale - a.scale_, shiftB = scale - b.scale_;
    if (a.IsShort() && b.IsShort() && shiftA <= kWordDigits && shiftB <= kWordDigits) {
        // At a common scale the remainder of the coefficients is the answer: 5.5 and 2 become 55 %
        // 20 = 15, which is 1.5.
        const Wide rest = (a.coefficient_ * kPowers[shiftA]) % (b.coefficient_ * kPowers[shiftB]);
        Decimal result = Decimal::FromWide(rest, scale, a.IsNegative());
        result.Trim();
        return result;
    }
    Decimal::Work dividend(a), divisor(b);
    dividend.AppendZeros(shiftA);
    divisor.AppendZeros(shiftB);
    return dividend.DivideBy(divisor).Finish(scale, a.IsNegative());
}

// Null stands for a missing operand, and so does an empty result. Negate and Absolute look at the
// left side only.
std::optional<Decimal> Calculate(Arithmetic operation, const Decimal* left, const Decimal* right) {
    if (operation == Arithmetic::Negate || operation == Arithmetic::Absolute) {
        if (!left) return std::nullopt;
        Decimal result = *left;
        operation == Arithmetic::Negate ? result.Negate() : result.ClearSign();
        return result;
    }
    if (!left && !right) return std::nullopt;
    switch (operation) {
        case Arithmetic::Add:
        case Arithmetic::Subtract:
            if (!right) return *left;
            // A missing left side counts as zero from here on, but with a zero on the right the
            // result stays missing instead of turning into 0.
            if (!left && right->IsZero()) return std::nullopt;
            return operation == Arithmetic::Add ? Add(left ? *left : Decimal(), *right)
                                                : Subtract(left ? *left : Decimal(), *right);
        case Arithmetic::Multiply:
            // One missing factor makes the product zero.
            return left && right ? Multiply(*left, *right) : Decimal();
        default:
            // Operations not named above are divisions. A missing dividend gives zero, a missing
            // divisor the overflow mark.
            if (!left) return Decimal();
            return right ? Divide(*left, *right) : Decimal::NoQuotient();
    }
}

}  // namespace weft
