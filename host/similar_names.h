// What people may have meant when they wrote a name that there is not.
#pragma once

#include <cstddef>
#include <string_view>

namespace weft {

/// Letters to change, add or leave out, or pairs to be turned round, whatever the case of A to Z.
size_t LettersBetween(std::string_view a, std::string_view b);
/// At most a third of them.
bool IsLike(std::string_view a, std::string_view b);

}  // namespace weft
