// Statements as this adapter writes and traces them, on their way to ODBC.

#pragma once

#include <string>
#include <string_view>

namespace weft::db {

/// The marker of the value at a place, from 0: ":a00", ":a01" ... ":b00".
std::string MarkerText(size_t place);
/// The marker of what a function returns.
inline constexpr std::string_view kReturnMarker = ":z99";

/// "begin P(:a00,:a01); end;" becomes "{call P(?,?)}". Texts in quotes and comments stay as they are.
/// `isPostgres`: also what only Oracle writes that way, as SYSDATE.
std::string ToOdbc(std::string_view text, bool isPostgres);

/// Whether nothing stands behind a ";".
bool IsOneStatement(std::string_view text);

}  // namespace weft::db
