// What may be a name in a type tree or a map.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace weft::ruleparse {

/// One name of any characters that names may have, but no reserved word and no number.
bool IsName(std::u16string_view text);
bool BeginsWithReservedWord(std::u16string_view text);

/// "Item (1:5)": a name of one or more words, and how often it may stand. The last bound 0 is "any number".
struct ComponentName {
    std::u16string name;   ///< words with one blank between them
    std::u16string range;  ///< as written, without blanks; empty when there is none
    int32_t min = 1, max = 1;
};
std::optional<ComponentName> ReadComponentName(std::u16string_view text);

/// Puts the replacement where a name cannot have the character.
void CleanName(char16_t* text, char16_t replacement);
void CleanName(char* text, char replacement);

}  // namespace weft::ruleparse
