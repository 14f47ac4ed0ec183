// A path as command lines of maps and of the type-tree maker take it, whatever letters it has.
#pragma once

#include <string>

namespace weft {

inline std::string QuotedPath(std::string path) {
    for (size_t at = 0; (at = path.find('\'', at)) != path.npos; at += 2) path.insert(at, 1, '\'');
    return "'" + path + "'";
}

}  // namespace weft
