// What the types of ODBC mean here.

#pragma once

#include "adapters/db/framework/driver.h"

namespace weft::db {

void SetType(Column& column, int type, int precision, int scale);
const char* TypeName(int type);

}  // namespace weft::db
