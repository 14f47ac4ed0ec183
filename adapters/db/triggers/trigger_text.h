// What a map waits for, as its query file or the option -TRIG says it:
//
//     IR SCOTT.EMP                      a row came into EMP
//     UT EMP + DT DEPT, IR "My.Table"   EMP was updated and something went from DEPT; or a row came into "My.Table"
//     IR EMP WHEN new.SAL > 1000        only rows that hold a condition, which the trigger in the database looks at
//     IR EMP IF SELECT 1 FROM EMP ...   only when this query finds a row; until then the changes wait
//
// I, U and D are inserts, updates and deletes; R counts rows, T statements, however many rows they change.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace weft::db {

struct WatchedTable {
    char event = 'I';  ///< I, U or D
    bool isRowBased = false;
    std::string schema, table;  ///< without quotes; the schema may be empty
};

struct TriggerText {
    /// All members of a group must have changed.
    std::vector<std::vector<WatchedTable>> groups;
    std::string rowCondition, query;
};

/// Null when it is none.
std::optional<TriggerText> ReadTriggerText(std::string_view text);

}  // namespace weft::db
