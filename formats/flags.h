// Bits of a byte or a word that have names.

#pragma once

#include <type_traits>

namespace weft {

/// The bits of one field of a record. E is an enum class whose values are single bits; the field has E's size.
template <class E>
struct Flags {
    using Bits = std::underlying_type_t<E>;

    Bits bits = 0;

    constexpr bool Has(E flag) const { return (bits & static_cast<Bits>(flag)) != 0; }
    constexpr void Set(E flag, bool on = true) {
        bits = static_cast<Bits>(on ? bits | static_cast<Bits>(flag) : bits & ~static_cast<Bits>(flag));
    }
    constexpr void Clear(E flag) { Set(flag, false); }

    constexpr bool operator==(const Flags&) const = default;
};

}  // namespace weft
