// Date and time items: the bytes of a field as a value, and a value as the bytes of a field.
//
//   DateItem item = DecodeDateItem(state, type, presentation, pad, padsInFixedGroups);   // once a type
//   DateReading reading = ReadItemDate(state, item, rules, bytes);
//   bool complete = AppendItemDate(state, otherItem, rules, reading.value, out);

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/values/date_text.h"
#include "engine/values/field_padding.h"

namespace weft {

struct DateItem {
    DateFormat format;
    uint8_t charset = 0;
    bool binary = false;
    bool isPlain = false;                  ///< a text with ASCII characters at their places
    BinaryKind kind = BinaryKind::Packed;  ///< of binary ones: Packed or BinaryCoded
    uint16_t digits = 0;                   ///< of binary ones
    FieldPadding padding;

    /// Bytes of a binary field.
    size_t Width() const { return kind == BinaryKind::Packed ? digits / 2 + 1 : (digits + 1) / 2; }
};

/// `presentation` and `pad` are the type's entries of the map, empty when it has none.
DateItem DecodeDateItem(const TextState& state, const TypeRecord& type, ByteView presentation, ByteView pad,
                        bool padsInFixedGroups);

/// `used` counts the bytes of the field.
DateReading ReadItemDate(const TextState& state, const DateItem& item, const DateRules& rules, std::string_view bytes);

/// Adds the field with its padding. False when "#" had to stand for something that the value lacks.
bool AppendItemDate(const TextState& state, const DateItem& item, const DateRules& rules, const DateTime& value,
                    std::string& out);

}  // namespace weft
