// Exact decimal numbers: what the rule language computes with.
//
// A decimal is a sign, a whole number (the coefficient) and a scale, the number of its digits that lie behind the
// point. It has room for 255 digits. Coefficients below 10^18 live in one machine word and are computed there; larger
// ones keep their digits in a block of their own. Both forms give the same results, so no caller can tell them apart.
//
//     Decimal price = Decimal::FromInteger(1225, 2);     // 12.25
//     Decimal total = Multiply(price, Decimal::FromInteger(3));
//     total.ToText();                                     // "36.75"
//
// Nothing here fails: a result that does not fit is marked (IsOverflow) and travels on as a value, and whoever prints
// it shows "#". Rounding is always half away from zero.

#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace weft {

using Wide = unsigned __int128;

class Decimal {
  public:
    static constexpr int kMaxDigits = 255;
    static constexpr uint64_t kWordLimit = 1'000'000'000'000'000'000;  ///< coefficients below it need no block

    Decimal() = default;
    Decimal(const Decimal& other) : coefficient_(other.coefficient_), scale_(other.scale_), marks_(other.marks_) {
        if (other.digits_) digits_ = std::make_unique<LongDigits>(*other.digits_);
    }
    Decimal(Decimal&&) = default;
    Decimal& operator=(const Decimal& other) { return *this = Decimal(other); }
    Decimal& operator=(Decimal&&) = default;

    /// magnitude x 10^-scale. Zero is unsigned and keeps its scale; Trim drops it.
    static Decimal FromUnsigned(uint64_t magnitude, int scale = 0, bool negative = false) {
        return FromWide(magnitude, scale, negative);
    }
    static Decimal FromInteger(int64_t value, int scale = 0) {
        return FromWide(value < 0 ? -static_cast<uint64_t>(value) : static_cast<uint64_t>(value), scale, value < 0);
    }
    static Decimal FromWide(Wide magnitude, int scale, bool negative);
    /// Digit values 0 to 9, the first one highest; the last `scale` of them are the fraction.
    static Decimal FromDigits(std::span<const uint8_t> digits, int scale, bool negative);
    /// At most 17 significant digits; beyond 255 places it is an overflow.
    static Decimal FromDouble(double value);
    static Decimal Overflow();
    /// A value divided by NONE: an overflow that counts as zero when it is computed with.
    static Decimal NoQuotient();

    bool IsZero() const { return marks_ & kZero; }
    bool IsNegative() const { return marks_ & kNegative; }
    /// Not a number: too many digits, or a division by zero.
    bool IsOverflow() const { return marks_ & kOverflow; }

    int Scale() const { return scale_; }
    /// All digits, the zeros between the point and the first fraction digit included; 1 for zero.
    int DigitCount() const;
    /// Digits before the point: none for values below 1.
    int IntegerDigits() const { return DigitCount() - scale_; }

    void Negate() {
        if (!IsZero()) marks_ ^= kNegative;
    }
    void ClearSign() { marks_ &= ~kNegative; }
    void SetNegative(bool negative) {
        ClearSign();
        if (negative) Negate();
    }

    /// At most `places` fraction digits, rounded, without zeros at the end.
    void Round(int places);
    /// At most `places` fraction digits, the others cut off.
    void Truncate(int places);
    /// At least `places` fraction digits, as far as there is room.
    void PadFraction(int places);
    void Trim();
    /// The same digits with the point `places` further left.
    Decimal ShiftPoint(int places) const;

    /// All DigitCount() digits as characters, without sign or point; returns how many.
    int WriteDigits(char* out) const;
    /// "-12.5", "0.05", "0"; ten "#" for an overflow.
    std::string ToText() const;
    void AppendText(std::string& out) const;

    /// All digits as one number, without the point. Null when there is a sign, or 64 bits cannot hold them.
    std::optional<uint64_t> PlainDigits() const {
        const bool isPlain = IsShort() && !IsNegative() && !IsOverflow();
        return isPlain ? std::optional(coefficient_) : std::nullopt;
    }
    double ToDouble() const;
    /// Null for fractions and for what 64 bits cannot hold.
    std::optional<int64_t> ToInteger() const;
    /// The magnitude rounded to a whole number. When 64 bits cannot hold it, the low ones and `exact` false.
    struct Whole {
        uint64_t magnitude = 0;
        bool exact = true;
    };
    Whole RoundedMagnitude() const;

    friend Decimal Add(const Decimal& a, const Decimal& b);
    friend Decimal Subtract(const Decimal& a, const Decimal& b);
    friend Decimal Multiply(const Decimal& a, const Decimal& b);
    friend Decimal Divide(const Decimal& a, const Decimal& b);
    friend Decimal Remainder(const Decimal& a, const Decimal& b);
    friend int Compare(const Decimal& a, const Decimal& b);

  private:
    enum Mark : uint8_t { kNegative = 1, kZero = 2, kOverflow = 4 };

    /// Without leading zeros; in use when the coefficient is kWordLimit or more.
    struct LongDigits {
        uint8_t count = 0;
        std::array<uint8_t, kMaxDigits> digits;
    };
    struct Work;

    bool IsShort() const { return !digits_; }
    Decimal WithMarks(int marks) const {
        Decimal marked = *this;
        marked.marks_ |= marks;
        return marked;
    }
    static Decimal AddSigned(const Decimal& a, const Decimal& b, bool negativeB);
    static int CompareMagnitudes(const Decimal& a, const Decimal& b);

    uint64_t coefficient_ = 0;
    std::unique_ptr<LongDigits> digits_;
    uint8_t scale_ = 0;
    uint8_t marks_ = kZero;
};

Decimal Add(const Decimal& a, const Decimal& b);
Decimal Subtract(const Decimal& a, const Decimal& b);
Decimal Multiply(const Decimal& a, const Decimal& b);
/// At least ten fraction digits when the quotient has no end. Dividing by zero gives a marked overflow.
Decimal Divide(const Decimal& a, const Decimal& b);
/// What the truncated quotient leaves over, with the sign of `a`; `b` is not zero.
Decimal Remainder(const Decimal& a, const Decimal& b);
/// -1, 0 or 1.
int Compare(const Decimal& a, const Decimal& b);

enum class Arithmetic : uint8_t { Negate, Absolute, Add, Subtract, Multiply, Divide };

/// The operators of the rule language, where a null operand is NONE and no result is NONE.
std::optional<Decimal> Calculate(Arithmetic operation, const Decimal* left, const Decimal* right = nullptr);

}  // namespace weft
