// What an expression of a rule gives: nothing, a text, raw bytes, a number, or a date and time.
//
// A value that was read from an object remembers it, so that functions can ask where it stands, and keeps the item's
// text as it is: "0012.50" becomes a number only when somebody computes with it (value_forms.h).

#pragma once

#include <cstdint>
#include <string_view>

#include "engine/values/decimal.h"
#include "engine/workspace/objects.h"
#include "formats/charsets.h"

namespace weft::engine {

struct Card;

struct Value {
    enum class Kind : uint8_t {
        None,
        Text,
        Bytes,  ///< of a binary item, in the form that its type tells
        Number,
        DateTime,
    };

    Kind kind = Kind::None;
    CharsetCode charset = 0;  ///< of a text; never the native code 0
    uint16_t type = 0;        ///< the type whose presentation the text or bytes have; 0 for computed values

    /// Text and Bytes: valid until the rule's evaluation is over.
    std::string_view text;
    Decimal number;

    /// The object that the value was read from; null and 0 for computed values.
    Card* card = nullptr;
    ObjectRef object;

    bool IsNone() const { return kind == Kind::None; }
};

}  // namespace weft::engine
