// Converters of ICU, for the character sets that the engine does not read itself.
//
// A converter remembers where it is in a text, so only one user may have it at a time. Each thread keeps a stock of
// open ones; a loan takes one out, or opens it, and puts it back at the end of the scope.

#pragma once

#include <unicode/ucnv.h>

#include <string>
#include <string_view>

#include "formats/charsets.h"

namespace weft {

class ConverterLoan {
  public:
    /// `substitute`: characters that cannot be converted become the set's substitute; else they are dropped.
    explicit ConverterLoan(CharsetCode code, bool substitute = false);
    ~ConverterLoan();
    ConverterLoan(const ConverterLoan&) = delete;
    ConverterLoan& operator=(const ConverterLoan&) = delete;

    /// False when the code names no converter that opens.
    explicit operator bool() const { return converter_ != nullptr; }
    UConverter* Get() const { return converter_; }

    /// Whole texts, from the converter's first state to its last.
    std::u16string Decode(std::string_view text) const;
    std::string Encode(std::u16string_view text) const;

  private:
    size_t shelf_;
    UConverter* converter_ = nullptr;
};

}  // namespace weft
