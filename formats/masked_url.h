// URLs as people and logs may see them; GetAdptMaskedCmd of adapters.h does the same for whole commands.
#pragma once

#include <string>
#include <string_view>

namespace weft {

/// With "***" in place of the password, also when there is no "//".
std::string GetMaskedUrl(std::string_view url);

}  // namespace weft
