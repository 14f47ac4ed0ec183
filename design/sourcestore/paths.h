// Paths as map sources hold them.

#pragma once

#include <string>
#include <string_view>

namespace weft::sourcestore {

/// The path with values in place of the names between "%"; without a table of names, the path as it is.
std::string ExpandAliases(std::string_view path);

/// The path of a file that is named relative to a map source.
std::string FullPath(std::string_view sourcePath, std::string_view filePath);

}  // namespace weft::sourcestore
