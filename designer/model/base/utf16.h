// Texts for the libraries below, which take and give UTF-16.
#pragma once

#include <QString>

namespace weft::designer {

/// As long as the text is there and does not change.
inline const char16_t* Utf16(const QString& text) {
    return reinterpret_cast<const char16_t*>(text.utf16());
}

}  // namespace weft::designer
