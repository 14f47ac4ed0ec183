// The only file that includes the headers of ODBC. All calls are those of version 2.

#pragma once

#include <sql.h>
#include <sqlext.h>

namespace weft::db {

/// Whether the session of a connection is gone, although nobody closed it.
inline constexpr SQLINTEGER kConnectionIsDead = 1209;
/// Makes a session part of a global transaction.
inline constexpr SQLINTEGER kEnlist = 1207;
/// These two: of a session that is part of one from its beginning.
inline constexpr SQLINTEGER kConnectionType = 1255, kSyncPoint = 1256;

inline bool Succeeded(SQLRETURN code) {
    return code == SQL_SUCCESS || code == SQL_SUCCESS_WITH_INFO;
}

/// Texts of calls that do not write to them.
inline SQLCHAR* Text(const std::string& text) {
    return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str()));
}

}  // namespace weft::db
