// Number items: the bytes of a field as a number, and a number as the bytes of a field, in whatever form the type says.
//
//   NumberFormat format = DecodeNumberFormat(state, type, presentation, pad, padsInFixedGroups);   // once a type
//   std::optional<Number> value = ReadItemNumber(format, bytes);
//   NumberFit fit = AppendItemNumber(otherFormat, *value, out);

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/values/charset.h"
#include "engine/values/decimal.h"
#include "engine/values/number_text.h"
#include "engine/values/packed_numbers.h"
#include "formats/compiled_map.h"

namespace weft {

/// A decimal, or a float as it is.
struct Number {
    enum class Form : uint8_t { Decimal, Float };

    Form form = Form::Decimal;
    Decimal decimal;  ///< of all but floats
    double real = 0;  ///< of floats

    Number() = default;
    Number(Decimal value) : decimal(std::move(value)) {}
    explicit Number(double value) : form(Form::Float), real(value) {}

    Decimal ToDecimal() const { return form == Form::Float ? Decimal::FromDouble(real) : decimal; }
    double ToDouble() const { return form == Form::Float ? real : decimal.ToDouble(); }
};

/// -1, 0 or 1.
int CompareNumbers(const Number& a, const Number& b);

struct NumberFormat {
    enum class Form : uint8_t { Text, Zoned, Integer, Float, Packed, BinaryCoded };

    Form form = Form::Text;
    uint8_t charset = 0;  ///< of text and zoned numbers
    bool isSigned = false;
    ByteOrder order = ByteOrder::Little;
    PackedSigns signs;
    uint16_t width = 0;  ///< of the binary forms, in bytes
    DigitLimits digits;
    FieldPadding padding;
    size_t maxLength = 0;      ///< characters of a padded number; 0 is no limit
    size_t overflowWidth = 0;  ///< "#" characters in place of a number that does not fit
    NumberStyle style;
};

/// `presentation` and `pad` are the type's entries of the map, empty when it has none. `padsInFixedGroups` is the run's
/// option for items that are padded only then.
NumberFormat DecodeNumberFormat(const TextState& state, const TypeRecord& type, ByteView presentation, ByteView pad,
                                bool padsInFixedGroups);

/// Null when the bytes stand for no value or are no number.
std::optional<Number> ReadItemNumber(const TextState& state, const NumberFormat& format, std::string_view bytes,
                                     SeparatorItems* items = nullptr);

/// Adds the field with its padding. When the number is too long "#" stands for it, or the low bytes of a binary
/// integer.
NumberFit AppendItemNumber(const TextState& state, const NumberFormat& format, const Number& value, std::string& out,
                           SeparatorItems* items = nullptr);

}  // namespace weft
