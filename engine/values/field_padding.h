// What fills up number and date fields that are written shorter than their type wants them. Texts here are plain
// (plain_text.h).

#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/values/charset.h"
#include "formats/compiled_map.h"
#include "host/bytes.h"

namespace weft {

struct FieldPadding {
    std::string text;   ///< empty: no padding
    size_t length = 0;  ///< characters, or bytes as digits: what is wider than a digit counts more
    bool inBytes = false;
    size_t width = 1;  ///< what the text takes of the length
    bool left = false;
    bool afterSign = false;  ///< of a left one: between a leading sign and the digits
};

/// `pad` is the type's entry in Pool::Literals. `padsInFixedGroups` is the run's option for items that are padded only
/// there.
FieldPadding DecodePadding(const TextState& state, const Charset& set, const ItemFields& item, ByteView pad,
                           bool padsInFixedGroups);

/// Fills up what `out` holds from `start` on, with whole pads; `sign` is the length of the sign it begins with, `extra`
/// the ExtraWidth of what is there.
void PadField(const FieldPadding& padding, size_t start, std::string& out, size_t sign = 0, size_t extra = 0);
/// What the text takes of the padding's length beyond its number of characters.
size_t ExtraWidth(const TextState& state, const Charset& set, const FieldPadding& padding, std::string_view text);

/// Bytes that a digit takes in the set.
size_t DigitWidth(const Charset& set);
/// Characters of a field that is padded to a fixed size; 0 when it has none.
size_t PaddedLength(const Charset& set, const ItemFields& item);

}  // namespace weft
