// Rounding, roots and remainders, and numbers as text in any way that people write them.

#include <algorithm>
#include <cmath>

#include "engine/functions/families.h"
#include "engine/functions/state.h"
#include "engine/rules/plan.h"
#include "engine/values/plain_text.h"
#include "engine/values/text_convert.h"
#include "host/remarks.h"

namespace weft::engine {
namespace {

// --------------------------------------------------------------------------------------------------------- arithmetic

/// INT(number)
Value WithoutFraction(Call& call) {
    // Read as a Number first, so that floats are taken too, and then cut as a Decimal: 2.9 gives
    // 2, where rounding would give 3.
    const std::optional<Number> number = NumberOf(call.run, call.Argument(0));
    if (!number) return {};
    Decimal whole = number->ToDecimal();
    whole.Truncate(0);
    return MakeNumber(std::move(whole));
}

// A count of places; one that is missing or negative counts as 0. Clamping comes before the cast,
// so a huge argument ends at kMaxDigits and cannot overflow the int.
int PlacesArgument(Call& call, size_t index) {
    return static_cast<int>(std::clamp<int64_t>(call.WholeArgument(index).value_or(0), 0, Decimal::kMaxDigits));
}

/// ROUND(number, places): as many fraction digits, whatever they are.
Value Round(Call& call) {
    std::optional<Decimal> number = call.NumberArgument(0);
    if (!number) return {};
    const int places = PlacesArgument(call, 1);
    number->Round(places);
    // Rounding alone adds no digits: 2.5 with 2 places becomes 2.50 only here.
    number->PadFraction(places);
    return MakeNumber(std::move(*number));
}

/// TRUNCATE(number, places)
Value Truncate(Call& call) {
    std::optional<Decimal> number = call.NumberArgument(0);
    const int places = PlacesArgument(call, 1);
    // Unlike ROUND, which gives nothing here, a missing number counts as 0, and that 0 gets no
    // padding.
    if (!number) return MakeWholeNumber(0);
    number->Truncate(places);
    number->PadFraction(places);
    return MakeNumber(std::move(*number));
}

// The root is taken as a double, so it has no more precision than one. No number, an overflowed
// decimal and a value below 0 all give nothing.
Value SquareRoot(Call& call) {
    const std::optional<Number> number = NumberOf(call.run, call.Argument(0));
    if (!number || number->decimal.IsOverflow()) return {};
    const double value = number->ToDouble();
    return value < 0 ? Value() : MakeNumber(Number(std::sqrt(value)));
}

/// MOD(dividend, divisor): has the sign of the divisor.
Value Modulo(Call& call) {
    const std::optional<Decimal> dividend = call.NumberArgument(0);
    if (!dividend) return {};
    const std::optional<Decimal> divisor = call.NumberArgument(1);
    // A zero divisor ends here with nothing, before Remainder would have to divide by it.
    if (!divisor || divisor->IsZero()) return {};
    Decimal rest = Remainder(*dividend, *divisor);
    // Only the sign is replaced, the digits stay: a rest of 1 with the divisor -3 becomes -1.
    rest.SetNegative(divisor->IsNegative());
    return MakeNumber(std::move(rest));
}

// -------------------------------------------------------------------------------------------------------------- texts

/// Floats have at least one fraction digit, and digits that PACK made their sign at the end.
std::optional<std::string> HostText(const Value& value, const NumberFormat* format) {
    // Packed digits are tested first, because their bytes are no readable text and only
    // PackedToText gets the sign out of them.
    if (value.digits == Value::Digits::Packed) return PackedToText(value.text);
    std::optional<double> real;
    if (value.kind == Value::Kind::Number && value.number.form == Number::Form::Float) real = value.number.real;
    // When the type says that the item is a float, its bytes decide, and what they give replaces a
    // real found above.
    if (format && format->form == NumberFormat::Form::Float) real = ReadFloat(value.text);
    // Infinity and NaN give no text here, so NumberText goes on to its decimal path with them.
    return real && std::isfinite(*real) ? std::optional(FloatToText(*real)) : std::nullopt;
}

/// NUMBERTOTEXT: items as they stand in their card, unless only their type tells what the digits mean.
Value NumberText(Call& call, const Value& value) {
    if (value.IsNone()) return value;
    const NumberFormat* format = value.type != kNoType ? NumberFormatOf(call.run, value.type) : nullptr;
    // A text can be copied only if its digits mean what they show. With 2 implied places 12345
    // stands for 123.45, so such an item has to be read through its type below.
    const bool isReadable = !format || (format->form == NumberFormat::Form::Text && format->style.impliedPlaces == 0);
    if (value.kind == Value::Kind::Text && isReadable) return call.KeepText(value.text, value.charset);
    if (const std::optional<std::string> text = HostText(value, format))
        return MakePlainText(call.run, *text, call.run.texts.native);
    // Whatever has no text of its own by now is read as a decimal and written in the default way;
    // if it cannot be read, the result is nothing.
    std::optional<Decimal> number = DecimalOf(call.run, value);
    if (!number) return {};
    return MakeNumberText(call.run, MakeNumber(std::move(*number)));
}
Value NumberToText(Call& call) {
    return NumberText(call, call.Argument(0));
}

// Shared by TEXTTONUMBER and by TONUMBER without a pattern. The value stays a Number and is not
// forced into a Decimal, as INT does.
Value TextNumber(Call& call, const Value& value) {
    std::optional<Number> number = NumberOf(call.run, value);
    return number ? MakeNumber(std::move(*number)) : Value();
}
Value TextToNumber(Call& call) {
    return TextNumber(call, call.Argument(0));
}

/// FROMNUMBER(number, pattern)
Value FromNumber(Call& call) {
    const Value value = call.Argument(0);
    // Without a written pattern this is the same as NUMBERTOTEXT.
    if (value.IsNone() || !call.IsWritten(1)) return NumberText(call, value);
    const std::optional<Decimal> number = DecimalOf(call.run, value);
    // The pattern is looked up only for a readable number, so a null look covers both failures: no
    // number and no usable pattern.
    const NumberLook* look = number ? FunctionsOf(call.run).NumberPattern(call, 1) : nullptr;
    if (!look) return {};
    std::string text;
    const NumberFit fit = AppendNumber(look->style, look->limits, *number, text);
    if (fit == NumberFit::TooLong) {
        // Replaces whatever was written so far with one mark for each integer digit allowed: a
        // maximum of 5 gives #####. At least one mark is written, so that a maximum of 0 does not
        // end as an empty text.
        text.assign(std::max<size_t>(look->limits.maxInteger, 1), '#');
        TellFilled(text, "a number does not fit the pattern of FROMNUMBER");
    } else if (fit == NumberFit::SignLost) {
        // The text is kept although its sign is gone, so -5 may leave as 5; the remark is the only
        // trace of that.
        TellLoss("A negative number is written as " + text, "the pattern of FROMNUMBER has no minus");
    }
    // The result is in the set of the argument, whereas NUMBERTOTEXT writes packed digits and
    // floats in the native set.
    return MakePlainText(call.run, text, CharsetOf(call.run, value));
}

/// TONUMBER(text, pattern): nothing when the text is not written so.
Value ToNumber(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone() || !call.IsWritten(1)) return TextNumber(call, value);
    const NumberLook* look = FunctionsOf(call.run).NumberPattern(call, 1);
    if (!look) return {};
    const PlainText text(call.run.texts, call.Set(value), call.Text(value));
    NumberScan scan = ScanNumber(look->style, text.View());
    // Two tests have to pass: the scan checks the text against the style, and HasRightDigits
    // checks the scanned digits against the limits of the pattern.
    if (scan.valid && HasRightDigits(look->style, look->limits, scan)) return MakeNumber(std::move(scan.value));
    // A rule that allows for nothing here gets it without a remark.
    if (!call.Node().mayBeNone)
        TellLoss(ShownValue(call.run, value.type, value) + " gives no number",
                 "it does not fit the pattern of TONUMBER");
    return {};
}

// -------------------------------------------------------------------------------------------------------- other bases

uint64_t BaseArgument(Call& call) {
    // The base is raised to 0 before the cast, as a negative number would turn into a huge
    // unsigned one. A missing base is passed on as 0 too.
    return static_cast<uint64_t>(std::max<int64_t>(call.WholeArgument(1).value_or(0), 0));
}

Value FromBaseTen(Call& call) {
    const std::optional<Decimal> number = call.NumberArgument(0);
    if (!number) return {};
    const std::optional<std::string> text = WriteInBase(*number, BaseArgument(call));
    return text ? MakePlainText(call.run, *text, call.run.texts.native) : Value();
}

Value ToBaseTen(Call& call) {
    // Asked for in one fixed set, so that ReadInBase need not know the set of the argument.
    const std::optional<std::string_view> text = call.TextArgument(0, kConverterUtf8);
    if (!text) return {};
    std::optional<Decimal> number = ReadInBase(*text, BaseArgument(call));
    return number ? MakeNumber(std::move(*number)) : Value();
}

/// SYMBOL(number): the character with that code in the map's own set.
Value Symbol(Call& call) {
    // A missing number becomes -1 and fails the same range check as 256 does. Codes 0 to 255
    // become a single byte, which is labelled with the native set and not converted to it.
    const int64_t code = call.WholeArgument(0).value_or(-1);
    const char character = static_cast<char>(code);
    return code < 0 || code > UINT8_MAX ? Value() : call.KeepText({&character, 1}, call.run.texts.native);
}

// NumberText and TextNumber are not listed: they are helpers, each shared by two of these entries.
constexpr FunctionEntry kFunctions[] = {
    {Opcode::Int, WithoutFraction},
    {Opcode::Round, Round},
    {Opcode::Truncate, Truncate},
    {Opcode::Sqrt, SquareRoot},
    {Opcode::Mod, Modulo},
    {Opcode::NumberToText, NumberToText},
    {Opcode::TextToNumber, TextToNumber},
    {Opcode::FromNumber, FromNumber},
    {Opcode::ToNumber, ToNumber},
    {Opcode::FromBaseTen, FromBaseTen},
    {Opcode::ToBaseTen, ToBaseTen},
    {Opcode::Symbol, Symbol},
};

}  // namespace

void AddNumberFunctions(FunctionTable& table) {
    table.Add(kFunctions);
}

}  // namespace weft::engine
