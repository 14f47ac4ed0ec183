// What the results of database adapters mean, for people.

#pragma once

#include <string_view>

namespace weft::db {

/// Empty for results that have no text.
std::string_view StatusText(int status);

}  // namespace weft::db
