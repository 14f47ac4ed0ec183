// Names and texts from outside on their way into SQL.

#pragma once

#include <string>
#include <string_view>

namespace weft::db {

/// A name, part by part: letters, digits and "_", "$", "#" stay as they are, unless they make a word of SQL. Any other
/// part stands between `surround` (of a query file: "[", "(" and "{" have their closing partners) or, without one, the
/// database's own `quote`. So does a part that comes in double quotes or in those of the database.
std::string SqlName(std::string_view name, std::string_view surround, std::string_view quote);

/// One part, whatever it holds.
std::string SqlNamePart(std::string_view part, std::string_view surround, std::string_view quote);

/// A text as SQL has it: 'it''s'.
std::string QuotedText(std::string_view text);

/// Lets a session of an SQL Server or a Sybase give values to the counter of one table, and to no other one.
inline std::string SwitchIdentities(const std::string& quotedTable, bool areGiven) {
    return "SET IDENTITY_INSERT " + quotedTable + (areGiven ? " ON" : " OFF");
}

/// Whether a statement names a table, as a whole name outside of texts.
bool NamesTable(std::string_view sql, std::string_view table);

/// The name of a column in a result. One that no rule could use becomes "Expr1000", as type trees made of such a query
/// have it; `expressions` counts them from 1000.
std::string ResultName(std::string_view name, int& expressions);

}  // namespace weft::db
