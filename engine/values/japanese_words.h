// The Japanese words of dates and times.

#pragma once

#include <array>
#include <string_view>

namespace weft {

struct JapaneseWords {
    std::array<std::u16string_view, 4> eras;      // Meiji, Taisho, Showa, Heisei
    std::array<std::u16string_view, 7> weekdays;  // one character each, Sunday first
    std::u16string_view weekday, year, month, day, hour, minute, second;
    std::u16string_view morning, afternoon;
    std::u16string_view open, close;  // full-width parentheses
};

extern const JapaneseWords kJapaneseWords;

}  // namespace weft
