// Numbers on their way to a client that would change them: FreeTDS makes 12.5 a 12 for a whole column, and a blank a 0;
// MariaDB's makes a 0 of "true".

#pragma once

#include <string>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// Brings a text into the form that its column keeps: without blanks around it, and rounded to the column's decimals.
/// False when it is no such number; columns of other kinds take anything.
bool FitNumber(const Column& column, std::string& text);

}  // namespace weft::db
