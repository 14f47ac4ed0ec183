// One name in several spellings, whatever its bytes: in UTF-8 or the system code page, with marks that are characters
// of their own, in another case.
#pragma once

#include <string>
#include <string_view>

namespace weft {

/// Then its other spellings differ in case only.
bool IsPlainName(std::string_view name);
/// Letters and their marks as one character each.
std::u16string Composed(std::string_view name);
/// Letter by letter: "ss" is no other spelling of a sharp s.
std::u16string Folded(std::u16string_view composed);

}  // namespace weft
