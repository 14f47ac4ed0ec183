#include "formats/database_key.h"

#include <algorithm>

namespace weft {
namespace {

constexpr std::string_view kDigits = "0123456789ABCDEF";
constexpr size_t kEntryDigits = 4;
constexpr size_t kAllDigits = 12;

void AppendByte(std::string& text, uint32_t byte) {
    text += kDigits[byte >> 4 & 0xF];
    text += kDigits[byte & 0xF];
}

}  // namespace

std::string WriteDatabaseKey(const DatabaseKey& key) {
    std::string text;
    AppendByte(text, key.entry >> 8);
    AppendByte(text, key.entry);
    for (int shift = 0; key.map != 0 && shift < 32; shift += 8) AppendByte(text, key.map >> shift);
    return text;
}

std::optional<DatabaseKey> ReadDatabaseKey(std::string_view text) {
    if (text.size() != kEntryDigits && text.size() != kAllDigits) return std::nullopt;
    if (text.find_first_not_of(kDigits) != std::string_view::npos) return std::nullopt;
    const auto byteAt = [text](size_t at) {
        return static_cast<uint32_t>(kDigits.find(text[at]) << 4 | kDigits.find(text[at + 1]));
    };

    DatabaseKey key;
    key.entry = static_cast<uint16_t>(byteAt(0) << 8 | byteAt(2));
    for (size_t at = kEntryDigits; at < text.size(); at += 2) key.map |= byteAt(at) << ((at - kEntryDigits) * 4);
    return key;
}

std::optional<DatabaseKey> TakeDatabaseKey(std::string_view& text) {
    const size_t end = std::min(text.find(' '), text.size());
    const std::optional<DatabaseKey> key = ReadDatabaseKey(text.substr(0, end));
    if (key) text.remove_prefix(std::min(text.find_first_not_of(' ', end), text.size()));
    return key;
}

}  // namespace weft
