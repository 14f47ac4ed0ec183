#include "formats/named_characters.h"

#include "host/texts.h"

namespace weft {
namespace {

struct NamedText {
    std::string_view name;
    std::string_view text;
};

constexpr NamedText kNamedTexts[] = {
    {"NULL", {"\0", 1}}, {"SOH", "\x01"},  {"STX", "\x02"}, {"ETX", "\x03"}, {"EOT", "\x04"},  {"ENQ", "\x05"},
    {"ACK", "\x06"},     {"BELL", "\x07"}, {"BS", "\x08"},  {"HT", "\x09"},  {"LF", "\x0A"},   {"VT", "\x0B"},
    {"FF", "\x0C"},      {"CR", "\x0D"},   {"SO", "\x0E"},  {"SI", "\x0F"},  {"DLE", "\x10"},  {"DC1", "\x11"},
    {"DC2", "\x12"},     {"DC3", "\x13"},  {"DC4", "\x14"}, {"NAK", "\x15"}, {"SYNI", "\x16"}, {"ETB", "\x17"},
    {"CAN", "\x18"},     {"EM", "\x19"},   {"SUB", "\x1A"}, {"ESC", "\x1B"}, {"FS", "\x1C"},   {"GS", "\x1D"},
    {"RS", "\x1E"},      {"US", "\x1F"},   {"SP", " "},     {"WSP", " "},    {"KSP", " "},
};

int HexDigit(char c) {
    const char upper = UpperAscii(c);
    if (c >= '0' && c <= '9') return c - '0';
    return upper >= 'A' && upper <= 'F' ? upper - 'A' + 10 : -1;
}

bool Take(std::string_view& text, std::string_view name) {
    const size_t size = name.size() + 2;
    if (text.size() < size || text[size - 1] != '>' || !EqualFolded(text.substr(1, name.size()), name)) return false;
    text.remove_prefix(size);
    return true;
}

}  // namespace

std::optional<std::string> TakeNamedCharacter(std::string_view& text, std::string_view lineEnd) {
    if (!text.starts_with('<')) return std::nullopt;
    constexpr size_t kByteSize = 6;  // <<41>>
    const std::string_view byte = text.substr(0, kByteSize);
    if (byte.size() == kByteSize && byte[1] == '<' && byte.ends_with(">>")) {
        const int high = HexDigit(byte[2]), low = HexDigit(byte[3]);
        if (high >= 0 && low >= 0) {
            text.remove_prefix(kByteSize);
            return std::string(1, static_cast<char>(high * 16 + low));
        }
    }
    if (Take(text, "NL")) return std::string(lineEnd);
    for (const NamedText& named : kNamedTexts) {
        if (Take(text, named.name)) return std::string(named.text);
    }
    return std::nullopt;
}

}  // namespace weft
