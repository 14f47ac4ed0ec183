#include "formats/entities.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <optional>

namespace weft {
namespace {

/// Of "#246" or "#xF6"; null when XML has no such character.
std::optional<std::string> CharacterOf(std::string_view name) {
    constexpr int kDecimal = 10, kHexadecimal = 16;
    if (!name.starts_with('#')) return std::nullopt;
    const bool isHexadecimal = name.substr(1).starts_with('x');
    name.remove_prefix(isHexadecimal ? 2 : 1);
    uint32_t number = 0;
    const char* const end = name.data() + name.size();
    const auto [last, error] = std::from_chars(name.data(), end, number, isHexadecimal ? kHexadecimal : kDecimal);
    const bool isControl = number < ' ' && number != '\t' && number != '\n' && number != '\r';
    if (error != std::errc() || last != end || isControl) return std::nullopt;
    char bytes[U8_MAX_LENGTH];
    size_t length = 0;
    bool isNone = false;
    U8_APPEND(bytes, length, sizeof bytes, number, isNone);
    return isNone ? std::nullopt : std::optional(std::string(bytes, length));
}

/// Of what stands between "&" and ";".
std::optional<std::string> TextOfEntity(std::string_view name) {
    constexpr std::pair<std::string_view, std::string_view> kEntities[] = {
        {"amp", "&"}, {"apos", "'"}, {"quot", "\""}, {"gt", ">"}, {"lt", "<"}};
    for (const auto& [entity, character] : kEntities)
        if (name == entity) return std::string(character);
    return CharacterOf(name);
}

}  // namespace

std::string DecodeEntities(std::string_view text) {
    constexpr size_t kLongest = 12;
    std::string decoded;
    while (!text.empty()) {
        const size_t end = text.starts_with('&') ? text.substr(0, kLongest).find(';') : text.npos;
        const std::optional<std::string> character =
            end == text.npos ? std::nullopt : TextOfEntity(text.substr(1, end - 1));
        decoded += character.value_or(std::string(1, text.front()));
        text.remove_prefix(character ? end + 1 : 1);
    }
    return decoded;
}

}  // namespace weft
