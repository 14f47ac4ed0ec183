#include "adapters/db/framework/sql_names.h"

#include <algorithm>

#include "host/texts.h"

namespace weft::db {
namespace {

bool IsPlain(std::string_view part) {
    const auto isLetter = [](char c) { return UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z'; };
    if (part.empty() || !(isLetter(part[0]) || part[0] == '_')) return false;
    return std::ranges::all_of(part,
                               [&](char c) { return isLetter(c) || (c >= '0' && c <= '9') || c == '_' || c == '$'; });
}

/// Words that databases take for their own, so that a column of this name needs quotes.
bool IsReserved(std::string_view part) {
    static constexpr std::string_view kWords[] = {
        "ALL",          "ALTER",   "AND",          "ANY",          "AS",
        "ASC",          "BETWEEN", "BY",           "CASE",         "CAST",
        "CHECK",        "COLLATE", "COLUMN",       "CONSTRAINT",   "CREATE",
        "CROSS",        "CURRENT", "CURRENT_DATE", "CURRENT_TIME", "CURRENT_TIMESTAMP",
        "CURRENT_USER", "DEFAULT", "DELETE",       "DESC",         "DISTINCT",
        "DROP",         "ELSE",    "END",          "EXCEPT",       "EXISTS",
        "FALSE",        "FETCH",   "FOR",          "FOREIGN",      "FROM",
        "FULL",         "GRANT",   "GROUP",        "HAVING",       "IN",
        "INDEX",        "INNER",   "INSERT",       "INTERSECT",    "INTO",
        "IS",           "JOIN",    "LEFT",         "LIKE",         "LIMIT",
        "NATURAL",      "NOT",     "NULL",         "OFFSET",       "ON",
        "OR",           "ORDER",   "OUTER",        "PRIMARY",      "REFERENCES",
        "RIGHT",        "SELECT",  "SET",          "SOME",         "TABLE",
        "THEN",         "TO",      "TRANSACTION",  "TRIGGER",      "TRUE",
        "UNION",        "UNIQUE",  "UPDATE",       "USER",         "USING",
        "VALUES",       "VIEW",    "WHEN",         "WHERE",        "WITH"};
    return std::ranges::binary_search(kWords, UpperAscii(part));
}

std::string_view Closing(std::string_view opening) {
    if (opening == "[") return "]";
    if (opening == "(") return ")";
    if (opening == "{") return "}";
    return opening;
}

}  // namespace

std::string SqlNamePart(std::string_view part, std::string_view surround, std::string_view quote) {
    if (surround.empty() && IsPlain(part) && !IsReserved(part)) return std::string(part);
    const std::string_view opening = surround.empty() ? (quote.empty() || quote == " " ? "\"" : quote) : surround;
    const std::string_view closing = Closing(opening);
    std::string out(opening);
    for (size_t at = 0; at < part.size();) {
        const bool ends = part.substr(at).starts_with(closing);
        const size_t size = ends ? closing.size() : 1;
        for (int times = ends ? 2 : 1; times > 0; --times) out += part.substr(at, size);  // doubled inside
        at += size;
    }
    return out.append(closing);
}

std::string SqlName(std::string_view name, std::string_view surround, std::string_view quote) {
    const std::string_view own = quote.empty() || quote == " " ? "\"" : quote;
    std::string out;
    while (true) {
        // A part that came in quotes may hold a dot.
        const std::string_view opening = name.starts_with(own) ? own : "\"", closing = Closing(opening);
        size_t end = name.starts_with(opening) ? name.find(closing, opening.size()) : name.npos;
        const bool isQuoted = end != name.npos;
        if (!isQuoted) end = std::min(name.find('.'), name.size());
        const size_t begin = isQuoted ? opening.size() : 0;
        out += SqlNamePart(name.substr(begin, end - begin), isQuoted ? own : surround, quote);
        name.remove_prefix(end + (isQuoted ? closing.size() : 0));
        if (!name.starts_with('.')) return out;
        name.remove_prefix(1);
        out += '.';
    }
}

std::string QuotedText(std::string_view text) {
    std::string out = "'";
    for (const char c : text) out.append(c == '\'' ? 2 : 1, c);
    return out + "'";
}

bool NamesTable(std::string_view sql, std::string_view table) {
    const auto isPart = [](char c) {
        return (UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '$' ||
               c == '#';
    };
    bool isQuoted = false;
    for (size_t at = 0; at < sql.size(); ++at) {
        if (sql[at] == '\'') isQuoted = !isQuoted;
        if (isQuoted || !EqualFolded(sql.substr(at, table.size()), table)) continue;
        const size_t end = at + table.size();
        if ((at == 0 || !isPart(sql[at - 1])) && (end >= sql.size() || !isPart(sql[end]))) return true;
    }
    return false;
}

std::string ResultName(std::string_view name, int& expressions) {
    const auto isPart = [](char c) {
        return (UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '$' ||
               c == '#' || static_cast<uint8_t>(c) >= 0x80;
    };
    const bool isName = !name.empty() && !(name[0] >= '0' && name[0] <= '9') && std::ranges::all_of(name, isPart);
    return isName ? std::string(name) : "Expr" + std::to_string(expressions++);
}

}  // namespace weft::db
