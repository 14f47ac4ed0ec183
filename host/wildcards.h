// Names with wildcards: "*" stands for any characters, also none, "?" for one character.
//
//     MatchWildcards("order*.dat", "Order-17.DAT")    gives "-17"
//     MatchWildcards("order*.dat", "order17.txt")     gives null
#pragma once

#include <optional>
#include <string_view>

namespace weft {

bool HasWildcards(std::string_view pattern);

/// What the wildcards took: the part of the name from the first one to the last one, with what stands between them;
/// empty for a pattern without any. Null when the name does not fit the pattern, also in another spelling.
std::optional<std::string_view> MatchWildcards(std::string_view pattern, std::string_view name);

/// Whether some name fits both patterns.
bool DoPatternsMeet(std::string_view first, std::string_view second);

}  // namespace weft
