// What a shell reads when a command starts one: "bash -e -c text".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace weft {

/// The word that such a command gives to the shell as its program; npos when there is none.
size_t FindShellText(const std::vector<std::string>& words);

/// The quote, or the bracket of a command within the text, that is open at the end of a shell's text; 0 for none.
char OpenQuote(std::string_view text);

}  // namespace weft
