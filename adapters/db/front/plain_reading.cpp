/*
 * Judges a query by its tokens alone, without parsing it. The first word must be a known
 * beginning; after that, a changing word at any depth or a parenthesis behind a word not known as
 * harmless makes the answer false. Harmless queries can be refused too: "select substring(a from 1
 * for 2)" fails on FOR.
 */
#include "adapters/db/front/plain_reading.h"

#include <algorithm>
#include <string>

#include "adapters/db/framework/sql_tokens.h"
#include "host/texts.h"

namespace weft::db {
namespace {

constexpr std::string_view kBeginnings[] = {"SELECT", "WITH", "VALUES", "TABLE"};
/// As in "for update", "into outfile", "lock in share mode", and in a WITH that deletes.
constexpr std::string_view kChanges[] = {"FOR", "INTO", "LOCK", "INSERT", "UPDATE", "DELETE", "MERGE"};
/// What may stand in front of a parenthesis.
constexpr std::string_view kHarmless[] = {
    "SELECT",   "FROM",      "JOIN",       "USING",       "ON",         "WHERE", "AND",     "OR",      "NOT",
    "IN",       "EXISTS",    "ANY",        "ALL",         "BY",         "AS",    "OVER",    "VALUES",  "UNION",
    "EXCEPT",   "INTERSECT", "THEN",       "ELSE",        "WHEN",       "LIKE",  "BETWEEN", "BIND",    "COUNT",
    "SUM",      "MIN",       "MAX",        "AVG",         "ABS",        "ROUND", "MOD",     "CAST",    "CONVERT",
    "COALESCE", "NULLIF",    "IFNULL",     "CONCAT",      "UPPER",      "LOWER", "TRIM",    "REPLACE", "LTRIM",
    "RTRIM",    "LENGTH",    "SUBSTR",     "SUBSTRING",   "EXTRACT",    "NOW",   "CHAR",    "VARCHAR", "DECIMAL",
    "NUMERIC",  "TO_CHAR",   "DATE_TRUNC", "DATE_FORMAT", "ROW_NUMBER",
};

template <size_t kCount>
bool IsOneOf(const std::string_view (&words)[kCount], std::string_view word) {
    return std::ranges::find(words, word) != std::end(words);
}

}  // namespace

bool OnlyReads(std::string_view sql) {
    constexpr std::string_view kOperators = "(),;=<>!+-*/%|&?:";
    if (!IsOneOf(kBeginnings, FirstWord(sql))) return false;
    std::string last;  // the word in front, with the point that it stands behind
    // Ends only if TokenLength gives at least 1 for text that is not empty.
    while (!sql.empty()) {
        const std::string_view token = sql.substr(0, TokenLength(sql));
        sql.remove_prefix(token.size());
        // Leaves last untouched, so "f (1)" counts as a call just as "f(1)" does.
        if (IsSqlSpace(token)) continue;
        const std::string word = UpperAscii(token);
        if (IsOneOf(kChanges, word) || (token == "(" && !last.empty() && !IsOneOf(kHarmless, last))) return false;
        const bool isOperator = kOperators.find(token) != kOperators.npos;
        // An operator empties last, so the inner parenthesis of "max((a))" passes. Behind a point
        // the word keeps it: "s.count(" gives ".COUNT", which is not in kHarmless, so a schema's
        // own function is not taken for the built-in one.
        last = isOperator ? "" : (last == "." ? last : "") + word;
    }
    return true;
}

}  // namespace weft::db
