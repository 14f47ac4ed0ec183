// URLs as people and logs may see them; GetAdptMaskedCmd of adapters.h does the same for whole commands.
#pragma once

#include <string>
#include <string_view>

namespace weft {

/// With "***" in place of the password, also when there is no "//", and of what MaskUrlParameters finds.
std::string GetMaskedUrl(std::string_view url);

/// With "***" in place of tokens and keys behind the "?", also within a line that holds more than the URL.
std::string MaskUrlParameters(std::string url);

}  // namespace weft
