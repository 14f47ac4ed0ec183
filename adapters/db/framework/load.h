// An output card goes into a table, or row by row into a procedure.

#pragma once

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// Reads the adapter's input stream. Leaves the transaction open, but for what the settings say.
int LoadTable(QPIOBJ* adapter, Connection& connection);
int LoadProcedure(QPIOBJ* adapter, Connection& connection);

}  // namespace weft::db
