/*
 * Writes values into SQL texts as literals. FillStatement replaces numbered markers and forms each
 * literal by the type of its column, through LiteralOf; FillQuery replaces question marks in their
 * order and knows only texts and marked numbers. Both walk the text token by token, so a marker
 * inside a quoted text is left alone. LiteralOf refuses values that are too long or no number, and
 * FillStatement passes its code on, while FillQuery cannot fail.
 */
#include "adapters/db/sybase/sql_texts.h"

#include <algorithm>
#include <charconv>

#include "adapters/db/framework/query.h"
#include "adapters/db/framework/sql_names.h"
#include "adapters/db/framework/sql_tokens.h"
#include "adapters/db/sybase/sybase_types.h"
#include "host/texts.h"

namespace weft::db {
namespace {

// Decides what may stand in SQL without quotes. The first digit is asked for because from_chars
// also takes "inf" and "nan"; the end is compared so that "12abc" fails. ".5" and "--5" fail as
// well, "-12.5" passes.
bool IsNumber(std::string_view text) {
    double number = 0;
    if (text.starts_with('-')) text.remove_prefix(1);
    const bool beginsWithDigit = !text.empty() && text[0] >= '0' && text[0] <= '9';
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return beginsWithDigit && error == std::errc() && end == text.data() + text.size();
}

// The casts keep a byte above 0x7F from being shifted as a negative number: the byte 0xA5 becomes
// "0xa5". No bytes give "0x".
std::string Hexadecimal(std::string_view bytes) {
    constexpr std::string_view kDigits = "0123456789abcdef";
    std::string out = "0x";
    for (const char c : bytes)
        out.append({kDigits[static_cast<uint8_t>(c) >> 4], kDigits[static_cast<uint8_t>(c) & 0xF]});
    return out;
}

/// What a pattern takes as itself.
std::string Pattern(std::string_view text) {
    // Each wildcard is put into brackets, so "50%_" becomes "50[%][_]". A closing bracket alone
    // has no special meaning.
    std::string out;
    for (const char c : text) {
        const bool isSpecial = c == '%' || c == '_' || c == '[';
        out += isSpecial ? std::string{'[', c, ']'} : std::string{c};
    }
    return out;
}

// The mark must be taken off before the number is tested, and the order of the operands sees to
// that. A value marked as a number that is none is quoted like any text.
std::string BindText(std::string value) {
    const bool isNumber = TakeTypeMark(value) == 'N' && IsNumber(value);
    return isNumber ? value : QuotedText(value);
}

}  // namespace

// Keeps at most three decimals, so "13:05:00.123456" ends in ".123"; a text without a point stays
// whole. Then the dashes go, the second first so that the place of the first still holds:
// "2004-02-29" becomes "20040229", which the server reads alike under any setting of its date
// order.
std::string ServerDate(std::string_view text) {
    constexpr size_t kSecondDash = 7, kFirstDash = 4, kPlaces = 3;
    std::string out(text.substr(0, std::min(text.find('.'), text.size() - 1 - kPlaces) + 1 + kPlaces));
    if (out.size() > kSecondDash && out[kFirstDash] == '-' && out[kSecondDash] == '-')
        out.erase(kSecondDash, 1).erase(kFirstDash, 1);
    return out;
}

// On a failure the literal is not to be used. A longest of 0 means that the column sets no limit.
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
        // The limit is in characters while the text is UTF-8, so continuation bytes are not
        // counted: a letter of two bytes counts once. The length is taken before Pattern adds its
        // brackets.
        const auto isCharacter = [](char c) { return (c & 0xC0) != 0x80; };
        if (longest != 0 && static_cast<size_t>(std::ranges::count_if(text, isCharacter)) > longest)
            return DB_VALUE_TOO_LONG;
        literal = QuotedText(isPattern ? Pattern(text) : text);
    } else {
        // Brings a number into the form IsNumber takes: "+.5 " becomes "0.5" and "-.5" becomes
        // "-0.5". A text of blanks becomes empty and is refused.
        const size_t begin = std::min(text.find_first_not_of(" +"), text.size());
        literal = text.substr(begin, text.find_last_not_of(' ') + 1 - begin);
        if (literal.starts_with('.')) literal.insert(0, "0");
        if (literal.starts_with("-.")) literal.insert(1, "0");
        if (!IsNumber(literal)) return DB_NOT_CONVERTED;
        const bool isMoney = WireTypeOf(column) == WireType::Money || WireTypeOf(column) == WireType::SmallMoney;
        // The sign stays in front: "-12.5" becomes "-$12.5".
        if (isMoney) literal.insert(literal.starts_with('-') ? 1 : 0, "$");  // else it is rounded as a float
    }
    return 0;
}

// Columns and values go by the same index, so there must be a column for each value. After a
// failure the text holds the part done so far.
int FillStatement(std::string_view sql, std::span<const Column* const> columns, std::span<const Value* const> values,
                  std::string& text) {
    text.clear();
    for (bool isCondition = false; !sql.empty();) {
        const size_t length = TokenLength(sql);
        const std::string_view token = sql.substr(0, length);
        sql.remove_prefix(length);
        isCondition |= token == "WHERE";
        size_t place = 0;
        // "@p12" stands for values[12]. A number beyond the values is no marker, and the token is
        // copied as it is.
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
        // The server cannot compare texts and images with "=", but takes LIKE. This applies behind
        // WHERE only, as the "=" of an assignment must stay, and only where the sign directly
        // precedes the marker: "note=@p0" becomes "note LIKE 'x'".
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
        // Question marks beyond the last value stay in the text.
        text += token == "?" && next < binds.size() ? BindText(binds[next++]) : std::string(token);
    }
    return text;
}

}  // namespace weft::db
