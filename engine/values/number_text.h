// Numbers as text: read and written as an item's presentation or a rule's pattern says.
//
// A presentation is decoded once into a NumberStyle. One scanner reads text for validation and for values, so the two
// never disagree. Texts here are plain (plain_text.h), those inside a NumberStyle too.
//
//   NumberScan scan = ScanNumber(style, "1,234.50");    // scan.value is 1234.5, scan.fractionDigits 2
//   AppendNumber(style, limits, scan.value, out);

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/values/charset.h"
#include "engine/values/decimal.h"
#include "engine/values/field_padding.h"
#include "formats/presentations.h"

namespace weft {

struct NumberStyle {
    struct Sign {
        std::string text;       ///< empty: values of this kind have no sign
        bool required = false;  ///< else read when it is there; only a minus is written all the same
    };
    /// Indexed by SignKind.
    using Signs = std::array<Sign, 3>;
    struct Separator {
        std::string text;
        bool given = false;
        bool required = false;
        bool atCursor = false;  ///< what the item `type` accepts at this place, not its last value
        TypeId type{};          ///< the item that gives the separator; `text` serves while it has no value
    };

    std::string noneText, zeroText;  ///< whole values that stand for no value and for zero; empty when there is none
    Signs leading, trailing;
    Separator thousands, decimal;
    uint8_t impliedPlaces = 0;
    bool ok = true;  ///< false when the presentation was damaged; it then ends where the damage is
};

enum SignKind : uint8_t { kMinusSign, kPlusSign, kZeroSign };

/// Signs and "." where no presentation says otherwise, as for numbers that rules make.
const NumberStyle& DefaultNumberStyle();
/// The same without a fraction: items that have no presentation hold whole numbers.
const NumberStyle& WholeNumberStyle();

/// `presentation` may lack its end byte. An empty one gives the WholeNumberStyle.
NumberStyle DecodeNumberStyle(const TextState& state, const Charset& set, ByteView presentation);

/// Separators that items of the data give. The run answers.
class SeparatorItems {
  public:
    /// The item's last value as plain text; empty when there is none.
    virtual std::string_view Value(TypeId type) = 0;
    /// How many bytes of `text` the item accepts at its beginning; 0 for none.
    virtual size_t Accept(TypeId type, std::string_view text) = 0;

  protected:
    ~SeparatorItems() = default;
};

struct NumberScan {
    Decimal value;  ///< of an invalid text: what was read before the fault
    bool valid = false;
    bool isNone = false;    ///< the text stands for no value
    int integerDigits = 0;  ///< as written, leading zeros included
    int fractionDigits = 0;
    bool hasPoint = false;
    size_t used = 0;  ///< up to the first byte that is wrong, or all
};

struct ScanOptions {
    std::string_view pad;  ///< stepped over before and behind the digits
    bool zoned = false;    ///< the last digit carries the sign: "{", "A" to "I", "}", "J" to "R"
    SeparatorItems* items = nullptr;
};

NumberScan ScanNumber(const NumberStyle& style, std::string_view text, const ScanOptions& options = {});

/// A number as people and programs write it where no presentation says how: "-12.50", "+7", "1.5E-3", with blanks
/// around it. What stands behind the number makes the scan invalid and its value that of the digits in front.
NumberScan ScanPlainNumber(std::string_view text);

/// Counts of digits; 0 is no limit.
struct DigitLimits {
    uint8_t minAll = 0, maxAll = 0;
    uint8_t minInteger = 0, maxInteger = 0;
    uint8_t minFraction = 0, maxFraction = 0;

    bool Allow(int integers, int fractions) const {
        const int all = integers + fractions;
        return all >= minAll && integers >= minInteger && fractions >= minFraction && (maxAll == 0 || all <= maxAll) &&
               (maxInteger == 0 || integers <= maxInteger) && (maxFraction == 0 || fractions <= maxFraction);
    }
};

/// Whether a text that was read has as many digits as it must. An optional fraction may be missing, however many digits
/// one that is there needs. `pad` is that of the scan.
bool HasRightDigits(const NumberStyle& style, DigitLimits limits, const NumberScan& scan, std::string_view pad = {});

enum class NumberFit : uint8_t {
    Fits,
    Rounded,         ///< right, but without decimals that may be there: its digits have no room for them
    TooFewDecimals,  ///< the same with decimals that must be there
    SignLost,        ///< the style has no minus sign: a negative number was written without one
    TooLong,         ///< nothing was written
};

constexpr bool IsRight(NumberFit fit) {
    return fit == NumberFit::Fits || fit == NumberFit::Rounded;
}

/// Rounds to what style and limits allow.
NumberFit AppendNumber(const NumberStyle& style, const DigitLimits& limits, const Decimal& value, std::string& out,
                       const FieldPadding* padding = nullptr, SeparatorItems* items = nullptr);

}  // namespace weft
