// The types of OLE DB.

#pragma once

#include <string>
#include <string_view>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// What traces call the type of a column, whose ODBC type is set: "int [DBTYPE_I4]" of an SQL Server, else "DBTYPE_I4".
std::string ProviderTypeName(const Column& column, bool isSqlServer);
/// As OLE DB tells them to designers: numbers with room for a sign, floats in bytes, texts of Unicode in bytes.
void MakeWidthsOfProvider(Column& column);
/// UTF-16 for texts of Unicode, when the options or a variable KYX_HANDLE_NVARCHAR_AS_... ask for it; else 0.
int CharsetOfProvider(const Column& column, uint32_t options);
bool IsIdentifier(const Column& column);
bool IsTruth(const Column& column);

/// A GUID is 16 bytes in cards, its first three groups with the lowest byte first, and a text in databases.
std::string IdentifierText(std::string_view bytes);
std::string IdentifierBytes(std::string_view text);

}  // namespace weft::db
