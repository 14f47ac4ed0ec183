// What the results of database adapters mean, for people.

#pragma once

#include <string>
#include <string_view>

namespace weft::db {

/// Empty for results that have no text.
std::string_view StatusText(int status);

/// What it means, and what the database says of it.
inline std::string FailureText(int code, const std::string& fromDatabase) {
    std::string text(StatusText(code));
    if (!text.empty() && !fromDatabase.empty()) text += ": ";
    return text + fromDatabase;
}

}  // namespace weft::db
