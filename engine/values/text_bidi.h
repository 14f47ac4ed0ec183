// Right-to-left text: its order, orientation and Arabic shapes; and XML text without the blanks between its tags.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace weft {

/// The two bytes that items and values carry (`bidiForm`).
struct BidiForm {
    uint8_t shaping = 0;
    uint8_t order = 0;

    // shaping
    static constexpr uint8_t kShapingOff = 0x02, kShapingOn = 0x04;
    // order
    static constexpr uint8_t kLogical = 0x01, kVisual = 0x02;
    static constexpr uint8_t kLeftToRight = 0x04, kRightToLeft = 0x08;
    static constexpr uint8_t kMirrorOn = 0x40, kMirrorOff = 0x80;

    bool operator==(const BidiForm&) const = default;
};

enum class BidiChange : uint8_t { LogicalOrder, VisualOrder, LeftToRight, RightToLeft, ShapingOn, ShapingOff };

/// The form that a value has after one of the six functions SETLOGICALORDER to SETTEXTSHAPINGOFF.
BidiForm Changed(BidiForm form, BidiChange change, bool mirror);

/// The text as it reads in the new form; unchanged when it cannot be reordered.
std::u16string ReorderText(std::u16string_view text, BidiForm from, BidiForm to);

/// NORMXML: drops white space behind a closing tag, and between two tags that open or begin something new.
std::u16string WithoutTagSpaces(std::u16string_view xml);

}  // namespace weft
