// Upper and lower case, and texts by the classes of their characters.

#pragma once

#include <string>
#include <string_view>

#include "engine/values/charset.h"

namespace weft {

enum class CaseChange : uint8_t {
    Upper,
    Lower,
    Proper,  // each word begins with a capital; only a space begins a word
};

/// The text in the same character set; it may grow. A letter whose other case `home` lacks stays as it is: the set that
/// the text goes back into, null for its own. Locales: collation.h.
std::string ChangeCase(const TextState& state, const Charset& set, std::string_view text, CaseChange change,
                       int locale = 0, const Charset* home = nullptr);

/// The same for texts whose characters all have one byte and keep it: writes as many bytes to `out`. False for others.
bool ChangeCase(const Charset& set, std::string_view text, CaseChange change, char* out);

/// The characters that have one of the classes (CharClass bits), in their order.
std::string KeepCharacters(const TextState& state, const Charset& set, std::string_view text, uint8_t classes);

/// Whether every character has the class; kLower asks for letters that are not capitals. False for an empty text.
bool AllCharacters(const Charset& set, std::string_view text, CharClass wanted);

/// Bytes of blanks that the text begins or ends with.
size_t LeadingSpaces(const Charset& set, std::string_view text);
size_t TrailingSpaces(const Charset& set, std::string_view text);

}  // namespace weft
