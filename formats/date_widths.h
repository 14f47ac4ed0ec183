// How many characters the fields of dates take.

#pragma once

#include <cstdint>

#include "formats/charsets.h"
#include "formats/presentations.h"

namespace weft {

struct DateWidth {
    unsigned minimum = 0, maximum = 0;
};

/// Of a field; texts between fields have none here. `language` is that of the item, as type trees number them.
DateWidth WidthOf(const DateElement& element, uint8_t language, CharsetCode charset);

}  // namespace weft
