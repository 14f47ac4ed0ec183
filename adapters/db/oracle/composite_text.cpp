#include "adapters/db/oracle/composite_text.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "adapters/db/oracle/oracle_types.h"

namespace weft::db {
namespace {

constexpr std::string_view kNull = "NULL";

constexpr std::string_view kDigits = "0123456789abcdef", kBytes = "\\x";

std::string BytesOfHex(std::string_view text) {
    std::string out;
    for (text.remove_prefix(kBytes.size()); text.size() >= 2; text.remove_prefix(2))
        out += static_cast<char>(kDigits.find(text[0]) << 4 | kDigits.find(text[1]));
    return out;
}

std::string Quoted(std::string_view text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        out += c;
    }
    return out + '"';
}

std::string PartText(const Column& member, const Value& value) {
    if (IsGroup(member.kind)) return CompositeText(member, value);
    if (member.kind == ValueKind::Binary) return BinaryText(value.text);
    return IsOracleDate(member) ? value.text.substr(0, value.text.find('.')) : value.text;
}

/// The length of a list that stands at the beginning.
size_t ListLength(std::string_view text) {
    int depth = 0;
    bool inQuotes = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '\\') ++i;
        if (c == '"') inQuotes = !inQuotes;
        if (inQuotes) continue;
        depth += c == '{' ? 1 : c == '}' ? -1 : 0;
        if (depth == 0) return i + 1;
    }
    return text.size();
}

/// Takes one part, without its quotes, up to the separator behind it.
Value TakePart(std::string_view& text, bool isList) {
    if (isList && text.starts_with('{')) {  // of a list with several dimensions, which has no type of its own
        Value value{std::string(text.substr(0, ListLength(text))), false};
        text.remove_prefix(value.text.size());
        return value;
    }
    const bool isQuoted = text.starts_with('"');
    Value value{"", !isQuoted};
    bool inQuotes = false;
    while (!text.empty()) {
        const char c = text.front();
        if (!inQuotes && (c == ',' || c == (isList ? '}' : ')'))) break;
        text.remove_prefix(1);
        if (c == '"') {
            // A doubled one stands for itself in objects.
            if (inQuotes && text.starts_with('"')) {
                value.text += c;
                text.remove_prefix(1);
            } else {
                inQuotes = !inQuotes;
            }
            continue;
        }
        if (c == '\\' && !text.empty()) {
            value.text += text.front();
            text.remove_prefix(1);
        } else {
            value.text += c;
        }
        value.isNull = false;
    }
    if (isList && !isQuoted && value.text == kNull) value = {};
    return value;
}

}  // namespace

std::string BinaryText(std::string_view bytes) {
    std::string out(kBytes);
    for (const char c : bytes)
        out.append({kDigits[static_cast<uint8_t>(c) >> 4], kDigits[static_cast<uint8_t>(c) & 0xF]});
    return out;
}

std::string CompositeText(const Column& column, const Value& value) {
    const bool isList = column.kind == ValueKind::List;
    std::string out;
    for (size_t i = 0; i < value.parts.size() && (isList || i < column.members.size()); ++i) {
        const Value& part = value.parts[i];
        if (i > 0) out += ',';
        if (!part.isNull) out += Quoted(PartText(column.Member(i), part));
        if (part.isNull && isList) out += kNull;
    }
    return isList ? "{" + out + "}" : "(" + out + ")";
}

std::vector<Value> CompositeParts(const Column& column, std::string_view text) {
    const bool isList = column.kind == ValueKind::List;
    std::vector<Value> parts;
    if (isList && text.starts_with('[')) text.remove_prefix(std::min(text.find('{'), text.size()));  // "[0:2]={7,8,9}"
    if (text.size() < 2) return parts;
    text.remove_prefix(1);
    while (!(isList && parts.empty() && text == "}")) {
        const size_t place = parts.size();
        Value part = TakePart(text, isList);
        if (!isList && place >= column.members.size()) break;
        const Column& member = column.Member(place);
        if (!part.isNull && IsGroup(member.kind)) part.parts = CompositeParts(member, std::exchange(part.text, {}));
        if (!part.isNull && member.kind == ValueKind::Binary && part.text.starts_with(kBytes))
            part.text = BytesOfHex(part.text);
        parts.push_back(std::move(part));
        if (!text.starts_with(',')) break;
        text.remove_prefix(1);
    }
    if (!isList) parts.resize(column.members.size());
    return parts;
}

}  // namespace weft::db
