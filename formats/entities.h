// What "&" begins in the XML texts of maps: one of the five entities, or a character by its number, as programs write
// letters that ASCII lacks. Any other "&" is plain text.
#pragma once

#include <string>
#include <string_view>

namespace weft {

/// DecodeEntities("a &lt; &#xF6; && b") gives "a < ö && b".
std::string DecodeEntities(std::string_view text);

}  // namespace weft
