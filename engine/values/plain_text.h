// Text of numbers and dates in the one form that their readers and writers know: UTF-8 whose decimal digits are ASCII.
//
// Text that already has this form is used where it lies, which is nearly always so: ASCII characters in a set that has
// them at their ASCII places, or UTF-8. All other text is turned into it first.

#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/values/charset.h"

namespace weft {

/// Refers to `bytes`, which must outlive it.
class PlainText {
  public:
    PlainText(const TextState& state, const Charset& set, std::string_view bytes);

    std::string_view View() const { return converted_ ? std::string_view(text_) : bytes_; }
    /// How many of the original bytes make the first `count` bytes of View().
    size_t OriginalBytes(size_t count) const;

  private:
    const Charset& set_;
    std::string_view bytes_;
    std::string text_;
    bool converted_ = false;
};

/// Turns the plain text that `out` holds from `start` on into the given set.
void EncodePlain(const TextState& state, const Charset& set, size_t start, std::string& out);

}  // namespace weft
