// What a card or rule asks of a database: from its query file, as the compiled map carries it, and from its options.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "adapters/db/database_adapter.h"
#include "adapters/db/front/audit_file.h"
#include "formats/database_types.h"
#include "formats/resource_names.h"

namespace weft::db {

struct CardSettings {
    std::string type;  ///< keyword of a DatabaseType
    std::string source, server, database, user, password;
    std::string statement;  ///< of a query; for an output card it is the table or procedure
    std::string table, procedure;
    std::string badDataFile, traceFile;
    std::string trigger;  ///< which changes start the map: triggers/trigger_text.h
    int rowsAtOnce = 0, commitAfter = 0;
    int loginTime = 30, queryTime = 0;  ///< seconds, as DB_LOGIN_TIME
    uint32_t flags = 0;                 ///< DatabaseFlag
    uint32_t traceMode = 0;             ///< as in DBSETTINGS
    bool appendsTrace = false;
    bool isGlobal = false;  ///< -GTX
    std::optional<AuditOptions> audit;
    /// The word that is no option, or lacks its value; empty when all was understood.
    std::string wrongWord;
};

/// `data`: a QueryBlock or the texts of kDatabaseBlockMark, with what lies behind; or options; may be empty.
/// `names`: of resources that may stand in the data; may be null. They are resolved in `options` already.
CardSettings ReadSettings(std::string_view data, std::string_view options, bool isTarget, const ResourceNames* names);

/// The library for a type, and its number; null for a type that has none.
struct DatabaseLibrary {
    std::string_view prefix;  ///< of the type's keyword
    int number;
    const char* name;
};
const DatabaseLibrary* LibraryFor(std::string_view type);

}  // namespace weft::db
