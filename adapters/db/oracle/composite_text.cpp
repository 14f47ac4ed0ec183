#include "adapters/db/oracle/composite_text.h"

#include <cstdint>
#include <utility>

namespace weft::db {
namespace {

constexpr std::string_view kNull = "NULL";

constexpr std::string_view kDigits = "0123456789abcdef", kBytes = "\\x";

std::string BytesOfHex(std::string_view text) {
    std::string out;
    for (text.remove_prefix(kBytes.size()); text.size() >= 2; text.remove_prefix(2))
        out += char(kDigits.find(text[0]) << 4 | kDigits.find(text[1]));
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

const Column& MemberOf(const Column& column, size_t place) {
    return column.members[column.kind == ValueKind::List ? 0 : place];
}

std::string PartText(const Column& member, const Value& value) {
    if (IsGroup(member.kind)) return CompositeText(member, value);
    return member.kind == ValueKind::Binary ? BinaryText(value.text) : value.text;
}

/// Takes one part, without its quotes, up to the separator behind it.
Value TakePart(std::string_view& text, bool isList) {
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
    for (const char c : bytes) out.append({kDigits[uint8_t(c) >> 4], kDigits[uint8_t(c) & 0xF]});
    return out;
}

std::string CompositeText(const Column& column, const Value& value) {
    const bool isList = column.kind == ValueKind::List;
    std::string out;
    for (size_t i = 0; i < value.parts.size() && (isList || i < column.members.size()); ++i) {
        const Value& part = value.parts[i];
        if (i > 0) out += ',';
        if (!part.isNull) out += Quoted(PartText(MemberOf(column, i), part));
        if (part.isNull && isList) out += kNull;
    }
    return isList ? "{" + out + "}" : "(" + out + ")";
}

std::vector<Value> CompositeParts(const Column& column, std::string_view text) {
    const bool isList = column.kind == ValueKind::List;
    std::vector<Value> parts;
    if (text.size() < 2) return parts;
    text.remove_prefix(1);
    while (!(isList && parts.empty() && text == "}")) {
        const size_t place = parts.size();
        Value part = TakePart(text, isList);
        if (!isList && place >= column.members.size()) break;
        const Column& member = MemberOf(column, place);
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
