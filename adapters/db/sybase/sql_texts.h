// Values and names inside SQL texts for a Sybase server.

#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// A value as a statement that names it in place; `isPattern`: behind LIKE, which texts and images need.
int LiteralOf(const Column& column, const Value& value, bool isPattern, std::string& literal);

/// "2004-02-29 13:05:00.5" as the server takes it for both of its types of dates.
std::string ServerDate(std::string_view text);

/// A statement of the table loads ("@p0", "@p1" ...) with its values in place.
int FillStatement(std::string_view sql, std::span<const Column* const> columns, std::span<const Value* const> values,
                  std::string& text);

/// A query with its values in place of each "?" outside of quotes. "[N] 12.5" is a number.
std::string FillQuery(std::string_view sql, std::span<const std::string> binds);

}  // namespace weft::db
