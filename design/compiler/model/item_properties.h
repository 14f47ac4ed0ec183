// Properties of items: sizes, pads, default and absent values, and how numbers and dates are spelled.

#pragma once

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

/// The texts of one item in its character set.
class ItemTexts {
  public:
    ItemTexts(const Compilation& compilation, CharsetCode charset) : target_(compilation.Target(charset)) {}

    CharsetCode Charset() const { return target_.charset; }
    std::vector<uint8_t> operator()(std::u16string_view text) const { return FlatText(target_, text); }
    std::vector<uint8_t> operator()(const char16_t* text) const { return FlatText(target_, TextView(text)); }

  private:
    TextTarget target_;
};

/// Fills in sizes, digits and presentation of a number that is written in characters.
void CompileNumberText(Compilation& compilation, CompiledType& type, const StructNumberAttributesEx& number,
                       const ItemTexts& texts);

/// The presentation of a date, and the sizes that follow from it.
void CompileDateText(Compilation& compilation, CompiledType& type, const StructDateTimeAttributesEx& date,
                     const ItemTexts& texts);

}  // namespace weft::compiler
