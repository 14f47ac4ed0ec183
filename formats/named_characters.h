// Characters that people write by name in delimiters and patterns: <LF> and its like, and <<0A>> for a byte.

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace weft {

/// Takes such a name off the beginning of the text and tells what it stands for; null, and nothing taken, when there is
/// none. <NL> is the line end of the platform that the text is for.
std::optional<std::string> TakeNamedCharacter(std::string_view& text, std::string_view lineEnd);

}  // namespace weft
