// The types of a Sybase server's columns, which its catalog numbers.

#pragma once

#include <string>
#include <string_view>

#include "adapters/db/sybase/sybase_client.h"

namespace weft::db {

/// `length` is in bytes; `serverName` names types that are not known here. The column's typeName becomes what a
/// declaration says, as "VARCHAR(30)".
void SetSybaseType(Column& column, int userType, int length, int precision, int scale, std::string_view serverName);

/// A type of somebody's own is what it was made of.
int UserTypeOfBase(int baseType, int length);
int UserTypeOfWire(WireType type, int length);

/// As designers know the type from the server's own client: numbers that cards hold as bytes have their size.
void MakeWidthsOfClient(Column& column);

/// How values for such a column are sent.
WireType WireTypeOf(const Column& column);

/// What traces say of it: "VARCHAR(30)", "TINYINT [Strg1,Rng(0to255)]".
std::string TypeDescription(const Column& column);

}  // namespace weft::db
