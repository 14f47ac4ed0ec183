// The bytes of one card. Input is read in large blocks as it is asked for, output is written in large blocks as it
// grows; what was passed long ago is read back when a rule wants it. Cards may be larger than memory.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "engine/run/arena.h"

namespace weft::engine {

class CardData {
  public:
    // Reading ahead, for the validator. The view begins at `offset` and has at least `wanted` bytes unless the data end
    // before; it often has more. It stays valid until the next call of this card's data.
    std::string_view Ahead(uint32_t offset, size_t wanted);
    /// Whether the data end at `offset`.
    bool EndsAt(uint32_t offset);
    /// The whole size; looks for the end when it is not known yet.
    uint32_t Size();

    // Reading back, for rules: a copy in the arena, or a view when the bytes are certain to stay.
    std::string_view Get(uint32_t offset, uint32_t length, Arena& arena);

    // Writing, for output cards.
    uint32_t Written() const;
    void Append(std::string_view bytes);
};

}  // namespace weft::engine
