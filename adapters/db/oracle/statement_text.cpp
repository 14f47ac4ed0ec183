/*
 * Rewrites statements with named markers into the form that ODBC takes. ToOdbc first turns the
 * markers into "?" and then a begin-end block into a call in braces, while IsOneStatement looks
 * for anything behind a semicolon. Both step over quoted texts and comments with PassedOver, so
 * markers and semicolons inside them do not count.
 */
#include "adapters/db/oracle/statement_text.h"

#include <algorithm>

#include "host/texts.h"

namespace weft::db {
namespace {

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}
// Where char is signed, bytes above 127 are negative, so letters outside ASCII count as parts of a
// name.
bool IsNamePart(char c) {
    return (UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z') || IsDigit(c) || c == '_' || c == '$' || c == '#' || c < 0;
}

/// Where a text in quotes or a comment ends that begins here; 0: none does.
size_t PassedOver(std::string_view text) {
    // Without an end, a quote or comment reaches to the end of the text. A doubled quote, as in
    // 'it''s', reads as two texts side by side, which covers the same characters.
    const auto behind = [&](std::string_view end, size_t from) {
        const size_t at = text.find(end, from);
        return at == text.npos ? text.size() : at + end.size();
    };
    if (text[0] == '\'' || text[0] == '"') return behind(text.substr(0, 1), 1);
    if (text.starts_with("--")) return behind("\n", 2);
    if (text.starts_with("/*")) return behind("*/", 2);
    return 0;
}

/// Of ":a00"; 0 for everything else, as the ":new" of a trigger's text.
size_t MarkerLength(std::string_view text) {
    constexpr size_t kLength = 4;
    const bool isMarker = text.size() >= kLength && text[0] == ':' && LowerAscii(text[1]) == text[1] &&
                          text[1] >= 'a' && IsDigit(text[2]) && IsDigit(text[3]) &&
                          (text.size() == kLength || !IsNamePart(text[kLength]));
    return isMarker ? kLength : 0;
}

std::string WithPlainMarkers(std::string_view text, bool isPostgres) {
    constexpr std::string_view kNow = "SYSDATE";
    std::string out;
    for (size_t at = 0; at < text.size();) {
        const std::string_view rest = text.substr(at);
        const bool beginsName = IsNamePart(rest[0]) && (at == 0 || !IsNamePart(text[at - 1]));
        if (const size_t length = PassedOver(rest)) {
            out += rest.substr(0, length);
            at += length;
            if (rest.starts_with("--") && !out.ends_with('\n')) out += '\n';  // clients add their own words behind it
        } else if (const size_t marker = MarkerLength(rest); marker != 0 && !out.ends_with(':')) {
            // Not reached behind another ':', so "x::a00" keeps its cast.
            out += '?';
            at += marker;
        } else if (isPostgres && beginsName && EqualFolded(rest.substr(0, kNow.size()), kNow) &&
                   (rest.size() == kNow.size() || (!IsNamePart(rest[kNow.size()]) && rest[kNow.size()] != '('))) {
            // Only the whole word is replaced: MYSYSDATE, SYSDATE2 and "SYSDATE(" stay.
            out += "sysdate()";
            at += kNow.size();
        } else {
            out += rest[0];
            ++at;
        }
    }
    return out;
}

}  // namespace

// Place 7 gives ":a07" and 123 gives ":b23". Places must stay below 2599, which would give ":z99",
// the marker of a returned value.
std::string MarkerText(size_t place) {
    const std::string digits = std::to_string(place % 100);
    return std::string(":") + static_cast<char>('a' + place / 100) + (digits.size() < 2 ? "0" : "") + digits;
}

bool IsOneStatement(std::string_view text) {
    bool isOver = false;
    while (!text.empty()) {
        const size_t passed = PassedOver(text);
        const bool isComment = passed != 0 && (text[0] == '-' || text[0] == '/');
        const bool isBlank = isComment || text[0] == ';' || std::string_view(" \t\r\n").find(text[0]) != text.npos;
        if (isOver && !isBlank) return false;
        isOver |= text[0] == ';';
        text.remove_prefix(std::max<size_t>(passed, 1));
    }
    return true;
}

std::string ToOdbc(std::string_view text, bool isPostgres) {
    constexpr std::string_view kBegin = "begin ", kEnd = "; end;", kReturn = "? := ";
    std::string out = WithPlainMarkers(text, isPostgres);
    // "begin :z99 := F(:a00); end;" is "begin ? := F(?); end;" by now and leaves as "{?=call
    // F(?)}". The length is tested before the end is cut out, as the subtraction would wrap around
    // for a shorter text.
    const bool isBlock = EqualFolded(std::string_view(out).substr(0, kBegin.size()), kBegin) &&
                         out.size() > kBegin.size() + kEnd.size() &&
                         EqualFolded(std::string_view(out).substr(out.size() - kEnd.size()), kEnd);
    if (!isBlock) return out;
    const std::string call = out.substr(kBegin.size(), out.size() - kBegin.size() - kEnd.size());
    return call.starts_with(kReturn) ? "{?=call " + call.substr(kReturn.size()) + "}" : "{call " + call + "}";
}

}  // namespace weft::db
