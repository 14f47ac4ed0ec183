#include "engine/values/fixed_date.h"

#include <algorithm>

#include "engine/values/date_text.h"

namespace weft {
namespace {

constexpr int kYearsOfCentury = 100;

constexpr unsigned DigitAt(std::string_view text, size_t at) {
    return static_cast<uint8_t>(text[at]) - unsigned{'0'};
}

}  // namespace

FixedDate::FixedDate(const DateFormat& format) {
    const auto add = [&](const DateFormat::Element& element) {
        if (element.optional || element.beforeOptional) return false;
        switch (element.code) {
            case DateCode::Year4:
                return Add(kCentury, DatePart::Century) && Add(kYear, DatePart::Year);
            case DateCode::Month2:
                return Add(kMonth, DatePart::Month);
            case DateCode::Day2:
                return Add(kDay, DatePart::Day);
            case DateCode::Hour24Of2:
                return Add(kHour, DatePart::Hour);
            case DateCode::Minute2:
                return Add(kMinute, DatePart::Minute);
            case DateCode::Second2:
                return Add(kSecond, DatePart::Second);
            case DateCode::Literal:
                return AddText(format.Text(element));
            default:
                return element.code == DateCode::Separator;
        }
    };
    const bool isFixed = format.ok && std::ranges::all_of(format.elements, add);
    // Texts that stand for no value or for zero may look like dates.
    const bool isFull = (parts_.bits & DateTime::kDate) == DateTime::kDate;
    if (!isFixed || !isFull || Read(format.noneText) || Read(format.zeroText)) size_ = 0;
}

bool FixedDate::Add(Part part, DatePart given) {
    if (parts_.Has(given) || size_ + 2u > kMost) return false;
    parts_.Set(given);
    digits_[digitCount_++] = {part, size_};
    size_ += 2;
    return true;
}

bool FixedDate::AddText(std::string_view text) {
    if (size_ + text.size() > kMost) return false;
    for (const char byte : text) {
        form_[size_] = byte;
        marks_[markCount_++] = size_++;
    }
    return true;
}

std::optional<DateTime> FixedDate::Read(std::string_view text) const {
    if (size_ == 0 || text.size() != size_) return std::nullopt;
    constexpr unsigned kLastDigit = 9, kLastHour = 23, kLastMinute = 59;
    std::array<uint8_t, kPartCount> values{};
    bool isRight = true;
    for (size_t i = 0; i < markCount_; ++i) isRight &= text[marks_[i]] == form_[marks_[i]];
    for (size_t i = 0; i < digitCount_; ++i) {
        const unsigned tens = DigitAt(text, digits_[i].at), ones = DigitAt(text, digits_[i].at + 1u);
        isRight &= tens <= kLastDigit && ones <= kLastDigit;
        values[digits_[i].part] = static_cast<uint8_t>(tens * 10 + ones);
    }
    const int year = values[kCentury] * kYearsOfCentury + values[kYear];
    isRight &=
        year != 0 && values[kHour] <= kLastHour && values[kMinute] <= kLastMinute && values[kSecond] <= kLastMinute;
    if (!isRight || values[kDay] == 0 || values[kDay] > DaysInMonth(year, values[kMonth])) return std::nullopt;

    DateTime value;
    value.parts = parts_;
    value.year = static_cast<int16_t>(year);
    value.month = values[kMonth];
    value.day = values[kDay];
    value.hour = values[kHour];
    value.minute = values[kMinute];
    value.second = values[kSecond];
    return value;
}

bool FixedDate::Append(const DateTime& value, std::string& out) const {
    const bool hasAll = (value.parts.bits & parts_.bits) == parts_.bits;
    if (size_ == 0 || !hasAll || value.year == 0 || value.IsZero()) return false;
    const std::array<uint8_t, kPartCount> values = {static_cast<uint8_t>(value.year / kYearsOfCentury),
                                                    static_cast<uint8_t>(value.year % kYearsOfCentury),
                                                    value.month,
                                                    value.day,
                                                    value.hour,
                                                    value.minute,
                                                    value.second};
    std::array<char, kMost> text = form_;
    for (size_t i = 0; i < digitCount_; ++i) {
        const uint8_t number = values[digits_[i].part];
        text[digits_[i].at] = static_cast<char>('0' + number / 10);
        text[digits_[i].at + 1u] = static_cast<char>('0' + number % 10);
    }
    out.append(text.data(), size_);
    return true;
}

}  // namespace weft
