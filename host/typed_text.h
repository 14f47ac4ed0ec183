// Texts that people write by hand. Some editors begin them with a mark that says that they are UTF-8, and is no part of
// them.
#pragma once

#include <optional>
#include <string>
#include <system_error>

#include "host/paths.h"

namespace weft {

/// As ReadTextFile, without the mark.
std::optional<std::string> ReadTypedText(const PathArg& path, std::error_code* error = nullptr);

}  // namespace weft
