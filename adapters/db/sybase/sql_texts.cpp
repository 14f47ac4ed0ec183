#include "adapters/db/sybase/sql_texts.h"

#include <algorithm>
#include <charconv>

#include "adapters/db/framework/sql_names.h"
#include "adapters/db/sybase/sybase_types.h"
#include "host/texts.h"

namespace weft::db {
namespace {

/// The length of what stands at the beginning: a text in quotes, a name in brackets, a comment, a word or one
/// character.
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
               c == '$' || c == '@' || uint8_t(c) >= 0x80;
    };
    const size_t length = size_t(std::ranges::find_if_not(sql, isWord) - sql.begin());
    return std::max<size_t>(length, 1);
}

bool IsNumber(std::string_view text) {
    double number = 0;
    if (text.starts_with('-')) text.remove_prefix(1);
    const bool beginsWithDigit = !text.empty() && text[0] >= '0' && text[0] <= '9';
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return beginsWithDigit && error == std::errc() && end == text.data() + text.size();
}

std::string Hexadecimal(std::string_view bytes) {
    constexpr std::string_view kDigits = "0123456789abcdef";
    std::string out = "0x";
    for (const char c : bytes) out.append({kDigits[uint8_t(c) >> 4], kDigits[uint8_t(c) & 0xF]});
    return out;
}

/// What a pattern takes as itself.
std::string Pattern(std::string_view text) {
    std::string out;
    for (const char c : text) {
        const bool isSpecial = c == '%' || c == '_' || c == '[';
        out += isSpecial ? std::string{'[', c, ']'} : std::string{c};
    }
    return out;
}

std::string BindText(std::string_view value) {
    constexpr std::pair<std::string_view, bool> kMarks[] = {
        {"N", true}, {"NUM", true}, {"NUMBER", true}, {"T", false}, {"TEXT", false}, {"D", false}, {"DATE", false}};
    constexpr std::string_view kEnd = "] ";  // without the blank it is a text
    const size_t end = value.find(kEnd);
    if (value.starts_with('[') && end != value.npos) {
        const std::string mark = UpperAscii(value.substr(1, end - 1));
        const auto known = std::ranges::find(kMarks, mark, &std::pair<std::string_view, bool>::first);
        if (known != std::end(kMarks)) {
            value.remove_prefix(end + kEnd.size());
            if (known->second && IsNumber(value)) return std::string(value);
        }
    }
    return QuotedText(value);
}

}  // namespace

std::string ServerDate(std::string_view text) {
    constexpr size_t kSecondDash = 7, kFirstDash = 4, kPlaces = 3;
    std::string out(text.substr(0, std::min(text.find('.'), text.size() - 1 - kPlaces) + 1 + kPlaces));
    if (out.size() > kSecondDash && out[kFirstDash] == '-' && out[kSecondDash] == '-')
        out.erase(kSecondDash, 1).erase(kFirstDash, 1);
    return out;
}

int LiteralOf(const Column& column, const Value& value, bool isPattern, std::string& literal) {
    if (value.isNull) {
        literal = "NULL";
        return 0;
    }
    const std::string& text = value.text;
    const size_t longest = column.longest;
    if (IsDate(column.kind)) {
        literal = QuotedText(ServerDate(text));
    } else if (column.kind == ValueKind::Binary) {
        if (longest != 0 && text.size() > longest) return DB_VALUE_TOO_LONG;
        literal = Hexadecimal(text);
    } else if (column.kind <= ValueKind::FixedText) {
        const auto isCharacter = [](char c) { return (c & 0xC0) != 0x80; };
        if (longest != 0 && size_t(std::ranges::count_if(text, isCharacter)) > longest) return DB_VALUE_TOO_LONG;
        literal = QuotedText(isPattern ? Pattern(text) : text);
    } else {
        const size_t begin = std::min(text.find_first_not_of(" +"), text.size());
        literal = text.substr(begin, text.find_last_not_of(' ') + 1 - begin);
        if (literal.starts_with('.')) literal.insert(0, "0");
        if (literal.starts_with("-.")) literal.insert(1, "0");
        if (!IsNumber(literal)) return DB_NOT_CONVERTED;
        const bool isMoney = WireTypeOf(column) == WireType::Money || WireTypeOf(column) == WireType::SmallMoney;
        if (isMoney) literal.insert(literal.starts_with('-') ? 1 : 0, "$");  // else it is rounded as a float
    }
    return 0;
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

int FillStatement(std::string_view sql, std::span<const Column* const> columns, std::span<const Value* const> values,
                  std::string& text) {
    text.clear();
    for (bool isCondition = false; !sql.empty();) {
        const size_t length = TokenLength(sql);
        const std::string_view token = sql.substr(0, length);
        sql.remove_prefix(length);
        isCondition |= token == "WHERE";
        size_t place = 0;
        const bool isMarker = token.starts_with("@p") &&
                              std::from_chars(token.data() + 2, token.data() + token.size(), place).ec == std::errc() &&
                              place < values.size();
        if (!isMarker) {
            text += token;
            continue;
        }
        const bool isLong =
            WireTypeOf(*columns[place]) == WireType::Text || WireTypeOf(*columns[place]) == WireType::Image;
        const bool isPattern = isCondition && isLong;
        if (isPattern && text.ends_with('=')) text.replace(text.size() - 1, 1, " LIKE ");
        std::string literal;
        if (const int code = LiteralOf(*columns[place], *values[place], isPattern, literal)) return code;
        text += literal;
    }
    return 0;
}

std::string FillQuery(std::string_view sql, std::span<const std::string> binds) {
    std::string text;
    for (size_t next = 0; !sql.empty();) {
        const size_t length = TokenLength(sql);
        const std::string_view token = sql.substr(0, length);
        sql.remove_prefix(length);
        text += token == "?" && next < binds.size() ? BindText(binds[next++]) : std::string(token);
    }
    return text;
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
        const bool isBlank =
            token.find_first_not_of(" \t\r\n") == token.npos || token.starts_with("--") || token.starts_with("/*");
        if (isBlank) {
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
