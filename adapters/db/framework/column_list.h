// Columns as callers of the adapter libraries get them.

#pragma once

#include <span>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// `options`: DatabaseDescribeOption. Null when there are none.
DBCOLUMN* ListColumns(const Connection& connection, std::span<Column> columns, uint32_t options);

}  // namespace weft::db
