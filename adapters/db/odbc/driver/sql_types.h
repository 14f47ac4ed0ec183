// What the types of ODBC mean here.

#pragma once

#include "adapters/db/framework/driver.h"

namespace weft::db {

void SetType(Column& column, int type, int precision, int scale);
/// `withLarge`: also those that one kind of database adds to ODBC's.
const char* TypeName(int type, bool withLarge = false);

bool IsInterval(int type);
/// "-1 2:3:4" of the client's record of an interval.
std::string IntervalText(const void* record);

}  // namespace weft::db
