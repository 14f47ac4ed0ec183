// Presentations: how a number or a date is spelled. Rows of elements, closed by a zero byte, as type trees, compiled
// maps and the patterns of rule functions have them. Texts are in the item's character set.

#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "formats/record_fields.h"
#include "host/bytes.h"

namespace weft {

// -------------------------------------------------------------------------------------------------------- numbers

enum class NumberCode : uint8_t {
    End = 0,
    None = 1,         ///< text of an absent value
    Zero = 2,         ///< text of a zero value
    LeadingSign = 3,  ///< a leading sign follows; every value has one
    LeadingZero = 4,  ///< text before a zero value; so the others
    LeadingMinus = 5,
    LeadingPlus = 6,
    Thousands = 7,      ///< text between groups of three digits
    ItemThousands = 9,  ///< ... that an item gives
    Decimal = 14,
    ItemDecimal = 16,
    ImpliedPlaces = 20,  ///< so many fraction digits, without a separator
    TrailingSign = 22,
    TrailingZero = 23,
    TrailingMinus = 24,
    TrailingPlus = 25,
    TrailingMinusToo = 26,  ///< a leading minus was given as well
    TrailingPlusToo = 27,
};

/// Elements that say nothing to a reader: it never shows them.
inline constexpr uint8_t kBeforeDecimal = 13;
inline constexpr uint8_t kAfterDecimal = 21;

struct NumberElement {
    NumberCode code = NumberCode::End;
    ByteView text;          ///< of a separator that an item gives: the one used while it has no value
    bool required = false;  ///< of separators
    bool atCursor = false;  ///< of separators from an item: what the item accepts there, not its last value
    uint16_t type = 0;      ///< of separators from an item: its type
    uint8_t places = 0;     ///< of ImpliedPlaces
};

/// for (NumberPresentationReader reader(entry); auto element = reader.Next();) ...
class NumberPresentationReader {
  public:
    explicit NumberPresentationReader(ByteView presentation) : in_(presentation) {}

    /// Null at the end, and at an element that is unknown or longer than the presentation.
    std::optional<NumberElement> Next();

    /// False after an element that was unknown or cut off.
    bool Ok() const { return ok_ && in_.Ok(); }

  private:
    ByteReader in_;
    bool ok_ = true;
};

/// Texts are cut at what their length can tell: 65535 bytes of the none value, 255 of all others; callers cut between
/// characters before.
void AppendNumberElement(std::vector<uint8_t>& presentation, const NumberElement& element,
                         ByteOrder order = ByteOrder::Little);

// ---------------------------------------------------------------------------------------------------------- dates

enum class DateCode : uint8_t {
    End = 0,
    None = 1,  ///< text of an absent value
    Year4 = 2,
    Year2 = 3,
    MonthName = 4,
    MonthShortName = 5,
    Month2 = 6,
    Month = 7,  ///< one or two digits, as the other fields whose name has no number
    DayOfYear3 = 8,
    Day2 = 9,
    Day = 10,
    Hour12Of2 = 11,
    Hour12 = 12,
    Hour24Of2 = 13,
    Hour24 = 14,
    Minute2 = 15,
    Minute = 16,
    Second2 = 17,
    Second = 18,
    Fraction = 19,
    AmPm = 20,
    ZoneOffset = 21,  ///< +hhmm
    ZoneName = 22,
    DayName = 23,
    DayShortName = 24,
    Quarter = 25,
    Week = 26,
    EraNameYear = 27,
    EraInitialYear = 28,
    Separator = 29,  ///< between the date and the time; its text is the next literal
    Zero = 30,       ///< text of a zero value
    Week2 = 31,
    ZoneOffsetColon = 32,  ///< +hh:mm
    ZoneShortColon = 33,   ///< +h:mm
    ZoneShort = 34,        ///< +hmm
    Literal = 0x80,
};

inline constexpr uint8_t kDateOptional = 0x40;  ///< added to the code of an optional element
inline constexpr size_t kDateLiteralSize = 63;  ///< the most bytes of one literal

struct DateElement {
    DateCode code = DateCode::End;
    bool optional = false;  ///< of a literal: it belongs to the optional field behind it
    ByteView text;          ///< of None, Zero and Literal
    uint8_t minDigits = 0;  ///< these two: of Fraction
    uint8_t maxDigits = 0;
};

/// for (DatePresentationReader reader(entry); auto element = reader.Next();) ...
class DatePresentationReader {
  public:
    explicit DatePresentationReader(ByteView presentation) : in_(presentation) {}

    /// Null at the end, and at an element that is unknown or longer than the presentation.
    std::optional<DateElement> Next();
    bool Ok() const { return ok_ && in_.Ok(); }

  private:
    ByteReader in_;
    bool ok_ = true;
};

/// A literal above 63 bytes takes several elements; the caller cuts between characters before. Other texts have at most
/// 255 bytes.
void AppendDateElement(std::vector<uint8_t>& presentation, const DateElement& element);

// ---------------------------------------------------------------------------------------------------------- texts

/// The text that a text item writes for an absent value, from its entry in Pool::Presentations. Empty when damaged.
ByteView ReadNoneText(ByteView entry);
std::vector<uint8_t> WriteNoneText(ByteView text);

}  // namespace weft
