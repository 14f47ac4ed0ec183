// Dates and times as text: read and written as an item's presentation or a rule's pattern says.
//
// A presentation is decoded once into a DateFormat, which a map keeps for each of its types:
//
//   DateFormat format = DecodeDateFormat(state, set, language, entry);
//   DateReading reading = ReadDate(format, rules, PlainText(state, set, data).View());
//   if (reading.Complete(data.size())) AppendDate(otherFormat, reading.value, out);
//
// Texts here are plain (plain_text.h), those inside a DateFormat too.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/values/charset.h"
#include "engine/values/date_time.h"
#include "engine/values/fixed_date.h"
#include "formats/presentations.h"

namespace weft {

struct DateNames;

/// What a run knows beyond the text.
struct DateRules {
    int currentYear = 2000;
    /// Two-digit years below `pivot` belong to the century after `baseCentury`; without it, to the clock's century.
    bool slidingCentury = false;
    uint8_t baseCentury = 19;
    uint8_t pivot = 50;
    bool refuseYearZero = false;  ///< a year 0000 is no date, and is written as a missing one
};

struct DateFormat {
    struct Element {
        DateCode code = DateCode::End;
        bool optional = false;
        bool beforeOptional = false;  ///< a literal that goes with the optional field behind it
        uint8_t minDigits = 0;        ///< of fractions
        uint8_t maxDigits = 0;
        uint8_t textSize = 0;  ///< of literals: their part of `texts`
        uint32_t textAt = 0;
    };

    std::vector<Element> elements;
    std::string texts;
    std::string noneText, zeroText;  ///< whole values that stand for no value and for zero; empty when there is none
    const DateNames* names = nullptr;
    FixedDate fixed;  ///< the straight way, where there is one
    bool hasDate = false;
    bool hasTime = false;
    DateParts Parts() const { return PartsOf(hasDate, hasTime); }

    bool ok = true;  ///< false when the presentation was damaged; it then ends where the damage is

    std::string_view Text(const Element& element) const {
        return std::string_view(texts).substr(element.textAt, element.textSize);
    }
};

/// `language` is the item's: 0 western, 1 Japanese, then those of collation.h. `presentation` may lack its end byte.
DateFormat DecodeDateFormat(const TextState& state, const Charset& set, uint8_t language, ByteView presentation);

struct DateReading {
    enum class Kind : uint8_t { Invalid, None, Value };

    Kind kind = Kind::Invalid;
    size_t used = 0;  ///< of an invalid text: where it went wrong, as far as the reader came
    DateTime value;

    /// The whole text was a value, or stood for none.
    bool Complete(size_t size) const { return kind != Kind::Invalid && used == size; }
};

/// Reads a date at the text's beginning.
DateReading ReadDate(const DateFormat& format, const DateRules& rules, std::string_view text);

/// What the format asks for and the value lacks is filled with "#" and makes the result false. A null value gives the
/// format's text for it.
bool AppendDate(const DateFormat& format, const DateRules& rules, const DateTime* value, std::string& out);

}  // namespace weft
