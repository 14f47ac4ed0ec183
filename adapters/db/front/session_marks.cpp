/*
 * Grades SQL text by what it may leave in its session, in one pass over the tokens. The mark
 * starts at None and only rises: changing words lift it to Work, calls of functions not listed as
 * harmless to Unknown. Whatever points to Settings returns at once, as no mark is higher. The
 * order of the enum's values matters, since std::max compares them.
 */
#include "adapters/db/front/session_marks.h"

#include <algorithm>
#include <string>

#include "adapters/db/framework/sql_tokens.h"
#include "host/texts.h"

namespace weft::db {
namespace {

/// Statements about rows begin with these; all others may set something.
constexpr std::string_view kBeginnings[] = {"SELECT", "WITH",  "VALUES", "TABLE",   "INSERT",
                                            "UPDATE", "MERGE", "DELETE", "REPLACE", "TRUNCATE"};
/// As in "for update", "into outfile", "lock in share mode", and in a WITH that deletes.
constexpr std::string_view kChanges[] = {"FOR", "INTO", "LOCK", "INSERT", "UPDATE", "DELETE", "MERGE", "TRUNCATE"};
/// Tables, and functions whose work outlasts the transaction.
constexpr std::string_view kLasting[] = {
    "TEMP",
    "TEMPORARY",
    "SET_CONFIG",
    "SETSEED",
    "GET_LOCK",
    "PG_ADVISORY_LOCK",
    "PG_ADVISORY_LOCK_SHARED",
    "PG_TRY_ADVISORY_LOCK",
    "PG_TRY_ADVISORY_LOCK_SHARED",
    "DBLINK_CONNECT",
};
/// What may stand in front of a parenthesis.
constexpr std::string_view kHarmless[] = {
    "SELECT",     "FROM",        "JOIN",       "USING",     "ON",       "WHERE",      "AND",          "OR",
    "NOT",        "IN",          "EXISTS",     "ANY",       "ALL",      "BY",         "AS",           "OVER",
    "VALUES",     "UNION",       "EXCEPT",     "INTERSECT", "THEN",     "ELSE",       "WHEN",         "LIKE",
    "BETWEEN",    "BIND",        "COUNT",      "SUM",       "MIN",      "MAX",        "AVG",          "ABS",
    "ROUND",      "MOD",         "CAST",       "CONVERT",   "COALESCE", "NULLIF",     "IFNULL",       "CONCAT",
    "UPPER",      "LOWER",       "TRIM",       "REPLACE",   "LTRIM",    "RTRIM",      "LENGTH",       "SUBSTR",
    "SUBSTRING",  "EXTRACT",     "NOW",        "CHAR",      "VARCHAR",  "DECIMAL",    "NUMERIC",      "TO_CHAR",
    "DATE_TRUNC", "DATE_FORMAT", "ROW_NUMBER", "RANK",      "GREATEST", "LEAST",      "FLOOR",        "CEIL",
    "CEILING",    "LEFT",        "RIGHT",      "POSITION",  "LPAD",     "RPAD",       "DATE",         "YEAR",
    "MONTH",      "DAY",         "TO_DATE",    "TO_NUMBER", "STRFTIME", "STRING_AGG", "GROUP_CONCAT", "ARRAY_AGG",
    "FILTER",     "INTERVAL",    "TIMESTAMP",  "INTEGER",
};

template <size_t kCount>
bool IsOneOf(const std::string_view (&words)[kCount], std::string_view word) {
    return std::ranges::find(words, word) != std::end(words);
}

}  // namespace

SessionMarks MarksOf(std::string_view sql) {
    constexpr std::string_view kOperators = "(),;=<>!+-*/%|&?:";
    SessionMarks marks = SessionMarks::None;
    bool isBeginning = true, isTable = false;
    std::string last;  // the word in front, with the point that it stands behind
    while (!sql.empty()) {
        const std::string_view token = sql.substr(0, TokenLength(sql));
        sql.remove_prefix(token.size());
        if (IsSqlSpace(token)) continue;
        const std::string word = UpperAscii(token);
        // The size check keeps a lone "@" or "#" from counting as a name.
        const bool isOfSession = word.size() > 1 && (word[0] == '@' || word[0] == '#');  // a variable, a table
        const bool isOperator = kOperators.find(token) != kOperators.npos;
        // Compares word and not last, so "pg_catalog.set_config" is found despite its schema. The
        // place does not matter either: a column named temp also gives Settings.
        if (isOfSession || IsOneOf(kLasting, word)) return SessionMarks::Settings;
        if (isBeginning && !isOperator && !IsOneOf(kBeginnings, word)) return SessionMarks::Settings;
        // Behind INTO a parenthesis lists columns and calls nothing, until a harmless word ends
        // that stretch. In "insert into t (a) values (f(1))" the one after T is passed over,
        // VALUES clears isTable, and the one after F is a call, so the result is Unknown; with a
        // plain 1 in place of f(1) it is Work.
        if (word == "INTO" || IsOneOf(kHarmless, word)) isTable = word == "INTO";
        const bool isCall = token == "(" && !last.empty() && !IsOneOf(kHarmless, last) && !isTable;
        if (IsOneOf(kChanges, word)) marks = std::max(marks, SessionMarks::Work);
        // Plain assignment cannot lower the mark, as Settings has already returned.
        if (isCall) marks = SessionMarks::Unknown;
        // Each semicolon starts a new statement, so "select 1; set x = 2" gives Settings at SET.
        // Operators keep the beginning open, so in "(select 1)" SELECT is still the word that is
        // checked.
        isBeginning = token == ";" || (isBeginning && isOperator);
        last = isOperator ? "" : (last == "." ? last : "") + word;
    }
    return marks;
}

}  // namespace weft::db
