// Passwords in query files and compiled maps do not stand there for everyone to read over a shoulder. That hides them
// and protects nothing: whoever has the file has the password. Credentials in the data source are better.

#pragma once

#include <string>
#include <string_view>

namespace weft {

/// A text of the same length, of the same kind of characters. Unscramble gives the text back.
std::string ScramblePassword(std::string_view text);
std::string UnscramblePassword(std::string_view text);

}  // namespace weft
