// Numbers as hosts write them: two digits a byte, or the sign in the last character. Neither holds its point.

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace weft::db {

/// "-12.50" of bytes or characters whose last `places` digits are decimals. Null: they are no number.
std::optional<std::string> PackedToDigits(std::string_view bytes, int places);
std::optional<std::string> ZonedToDigits(std::string_view text, int places);

/// The other way; `size` bytes or characters, 0: as many as it takes. Null when the number does not fit.
std::optional<std::string> DigitsToPacked(std::string_view digits, int places, size_t size);
std::optional<std::string> DigitsToZoned(std::string_view digits, int places, size_t size);

}  // namespace weft::db
