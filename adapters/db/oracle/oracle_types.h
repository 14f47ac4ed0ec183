// What the types of Oracle mean here.

#pragma once

#include <string_view>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// Refines a column, whose precision and scale are set, by the name that its type was declared with. False when no
/// such type is known: it may be one that users made.
bool SetDeclaredType(Column& column, std::string_view declared);

/// As designers know the type from Oracle's own client.
void MakeWidthsOfClient(Column& column);

/// The type of ODBC by which a parameter is passed whose type has that name.
int OdbcTypeOf(std::string_view declared);

/// "NUMBER(10,2)": for traces and signatures.
std::string TypeText(std::string_view declared, int precision, int scale);

/// A DATE has a time but no parts of seconds, and is no TIMESTAMP.
inline bool IsOracleDate(const Column& column) {
    return column.typeName == "DATE";
}

}  // namespace weft::db
