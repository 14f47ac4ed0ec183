#include "adapters/db/framework/sql_tokens.h"

#include <algorithm>
#include <cstdint>

#include "host/texts.h"

namespace weft::db {

size_t TokenLength(std::string_view sql) {
    const auto until = [&](std::string_view end, size_t from) {
        const size_t at = sql.find(end, from);
        return at == sql.npos ? sql.size() : at + end.size();
    };
    if (sql[0] == '\'' || sql[0] == '"') return until(sql.substr(0, 1), 1);
    if (sql[0] == '[') return until("]", 1);
    if (sql.starts_with("--")) return until("\n", 2);
    if (sql.starts_with("/*")) return until("*/", 2);
    const auto isWord = [](char c) {
        return (UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '#' ||
               c == '$' || c == '@' || static_cast<uint8_t>(c) >= 0x80;
    };
    const size_t length = static_cast<size_t>(std::ranges::find_if_not(sql, isWord) - sql.begin());
    return std::max<size_t>(length, 1);
}

bool IsSqlSpace(std::string_view token) {
    return token.find_first_not_of(" \t\r\n") == token.npos || token.starts_with("--") || token.starts_with("/*");
}

std::string FirstWord(std::string_view sql) {
    while (!sql.empty()) {
        const std::string_view token = sql.substr(0, TokenLength(sql));
        if (!IsSqlSpace(token) && token != "(") return UpperAscii(token);
        sql.remove_prefix(token.size());
    }
    return {};
}

bool HasWord(std::string_view sql, std::string_view word) {
    while (!sql.empty()) {
        const std::string_view token = sql.substr(0, TokenLength(sql));
        if (EqualFolded(token, word)) return true;
        sql.remove_prefix(token.size());
    }
    return false;
}

bool TakesRows(std::string_view sql) {
    return HasWord(sql, "RETURNING") ||
           (HasWord(sql, "OUTPUT") && (HasWord(sql, "DELETED") || HasWord(sql, "INSERTED")));
}

std::string WithoutLineComments(std::string_view sql) {
    std::string plain;
    while (!sql.empty()) {
        const std::string_view token = sql.substr(0, TokenLength(sql));
        plain += token.starts_with("--") ? "\n" : token;
        sql.remove_prefix(token.size());
    }
    return plain;
}

std::vector<std::string> NameParts(std::string_view name) {
    std::vector<std::string> parts(1);
    while (!name.empty()) {
        const size_t length = TokenLength(name);
        const std::string_view token = name.substr(0, length);
        if (token == ".") {
            parts.emplace_back();
        } else if (token[0] == '[' || token[0] == '"') {
            parts.back() += token.substr(1, token.size() - 2);
        } else {
            parts.back() += token;
        }
        name.remove_prefix(length);
    }
    return parts;
}

std::vector<std::string> TablesIn(std::string_view sql) {
    constexpr std::string_view kEnds[] = {"WHERE", "GROUP", "ORDER", "HAVING", "UNION", "SELECT", "SET", "ON", "FOR"};
    std::vector<std::string> names;
    bool isWanted = false, isInList = false;
    std::string name;
    const auto keep = [&] {
        if (!name.empty() && std::ranges::find(names, name) == names.end()) names.push_back(name);
        name.clear();
    };
    while (!sql.empty()) {
        const size_t length = TokenLength(sql);
        const std::string_view token = sql.substr(0, length);
        const std::string word = UpperAscii(token);
        sql.remove_prefix(length);
        if (IsSqlSpace(token)) {
            if (!name.empty()) isWanted = false;
            keep();
        } else if (word == "FROM" || word == "JOIN") {
            isWanted = isInList = true;
        } else if (token == ",") {
            keep();
            isWanted = isInList;
        } else if (std::ranges::find(kEnds, word) != std::end(kEnds) || token == "(" || token == ")") {
            keep();
            isWanted = isInList = false;
        } else if (isWanted) {
            name += token[0] == '[' || token[0] == '"' ? token.substr(1, token.size() - 2) : token;
        }
    }
    keep();
    return names;
}

}  // namespace weft::db
