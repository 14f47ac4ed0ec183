// Texts from the formats of C callers.
#pragma once

#include <cstdarg>
#include <string>

namespace weft::platform {

/// As printf, but %p gives 16 upper-case digits, %S and %C (or %ls and %lc) are UTF-16, and %n stores nothing.
std::string PrintfText(const char* format, va_list arguments);

}  // namespace weft::platform
