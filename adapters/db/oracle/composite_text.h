// Objects and lists as the database writes them: ("Main St",Paris) and {a,NULL,"b c"}.

#pragma once

#include <string>
#include <string_view>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// The value of a Group or List as one text.
std::string CompositeText(const Column& column, const Value& value);

/// Its parts again; parts that are missing are NULL.
std::vector<Value> CompositeParts(const Column& column, std::string_view text);

/// Bytes as the database writes them: "\\x00ff".
std::string BinaryText(std::string_view bytes);

}  // namespace weft::db
