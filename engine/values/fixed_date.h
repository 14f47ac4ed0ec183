// The usual dates and times: "20240131", "31/01/2024", "2024-01-31T12:30:00". Every part has two digits, a year four,
// and all stand at fixed places, so nothing has to be tried. What is not like that is left to the full reader and
// writer, which give the same where both can go.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/values/date_time.h"

namespace weft {

struct DateFormat;

class FixedDate {
  public:
    FixedDate() = default;
    explicit FixedDate(const DateFormat& format);

    /// Null when the text is no valid date of this form.
    std::optional<DateTime> Read(std::string_view text) const;
    /// False, and nothing written, when the value lacks something.
    bool Append(const DateTime& value, std::string& out) const;
    /// A text of this form in another one that it Holds all parts of: the end of what was written, which may take kMost
    /// bytes. Null when the text is no valid date.
    char* Rewrite(std::string_view text, const FixedDate& to, char* out) const;
    bool Holds(const FixedDate& other) const { return (parts_.bits & other.parts_.bits) == other.parts_.bits; }

    bool IsUsable() const { return size_ != 0; }
    bool HasFullDate() const { return IsUsable() && (parts_.bits & DateTime::kDate) == DateTime::kDate; }
    /// Whether Read gives a date.
    bool Fits(std::string_view text) const;

  private:
    /// Two digits each; a year has two such parts.
    enum Part : uint8_t { kCentury, kYear, kMonth, kDay, kHour, kMinute, kSecond, kPartCount };

    static constexpr size_t kMost = 24;

    struct Digits {
        Part part;
        uint8_t at;
    };

    bool Add(Part part, DatePart given);
    bool AddText(std::string_view text);

    void WriteParts(const std::array<uint8_t, kPartCount>& values, char* out) const;
    bool ReadParts(std::string_view text, std::array<uint8_t, kPartCount>& values) const;

    uint8_t size_ = 0;      // 0: the format is not of this kind
    bool isDense_ = false;  // eight digits and nothing else
    uint8_t digitCount_ = 0, markCount_ = 0;
    Flags<DatePart> parts_;
    std::array<Digits, kPartCount> digits_{};
    std::array<uint8_t, kMost> marks_{};  // where the literal bytes are
    std::array<char, kMost> form_{};      // these bytes, each at its place
};

}  // namespace weft
