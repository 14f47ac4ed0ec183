// The properties of an item, of whatever kind it is.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "design/treesmith/maker/syntax_text.h"
#include "formats/patterns.h"

namespace weft::treesmith {

struct ItemFormat {
    struct Range {
        uint16_t minimum = 0, maximum = 0;
    };
    struct SpecialText {
        std::string text;
        bool isRequired = false;
    };
    struct Padding {
        std::string text;
        uint16_t size = 0;
        uint8_t side = 0, place = 0, flags = 0, unit = 0;  ///< as StructPadAttributes has them
    };
    /// The value of an item that stands between digits.
    struct SeparatorItem {
        std::string name;
        bool isAtCursor = false;
    };

    Locale locale;
    std::string defaultValue;
    SpecialText none, zero;
    Padding pad;

    // Texts and syntax items
    Range size, characters;
    std::string allowedCharacters;
    uint8_t shaping = 0, direction = 0;

    // Numbers. The meaning of the first two depends on the presentation.
    uint16_t presentation = 0;
    uint16_t first = 0, second = 0, places = 0;
    uint8_t sign = 0;
    std::optional<NumberPattern> pattern;
    SeparatorItem thousands, fraction;

    // Dates
    std::vector<uint8_t> date;
    bool isBcd = false;

    bool Write(TypeTreeHandle tree, uint16_t type, ItemKind kind);
};

}  // namespace weft::treesmith
