// In what the three adapters differ that this driver makes. All of them speak ODBC.

#pragma once

#include <cstdint>

namespace weft::db {

enum class GlobalTransactions : uint8_t {
    None,
    Enlisted,     ///< the session joins the map's one after it is open
    Coordinated,  ///< it is opened as a part of one
    Own,          ///< the library itself coordinates sessions that are opened as any other
};

struct OdbcBuild {
    GlobalTransactions global = GlobalTransactions::Enlisted;
    /// Run once in every session; null: nothing.
    const char* afterConnect = nullptr;
    /// What a driver calls itself whose data sources have an adapter of their own; null: none.
    const char* othersDriver = nullptr;
    bool resultsAreRows = false;     ///< functions answer with a row, not through "?="
    bool explainsTables = false;     ///< the tables of a statement come from its plan
    bool bindsBehindUnbound = true;  ///< columns behind one that is read by pieces
    bool namesLargeTypes = false;    ///< types such as BLOB and GRAPHIC, which ODBC does not have
};

}  // namespace weft::db
