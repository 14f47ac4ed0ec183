// Numbers as host systems keep them: packed, zoned and binary-coded digits; and bytes exchanged by a table.

#include <algorithm>

#include "engine/functions/families.h"
#include "engine/values/plain_text.h"
#include "engine/values/text_convert.h"

namespace weft::engine {
namespace {

/// The bytes of an item, or those that a text stands for. A set that only a converter reads has no bytes of its own:
/// those of the map's set count.
std::string_view CodedBytes(Call& call, const Value& value) {
    if (value.kind == Value::Kind::Bytes) return value.text;
    if (value.kind != Value::Kind::Text) return call.Text(value);
    return IsConverterCharset(value.charset) ? TextOf(call.run, value, call.run.texts.native) : value.text;
}

Value CodedDigits(Call& call, std::string_view bytes, Value::Digits digits) {
    Value value = call.KeepBytes(bytes);
    value.digits = digits;
    return value;
}

Value NumberOrNone(std::optional<Decimal> number) {
    return number ? MakeNumber(std::move(*number)) : Value();
}

// ------------------------------------------------------------------------------------------------------------- packed

/// PACK(number): nothing is packed as 0.
Value Pack(Call& call) {
    Decimal number = call.NumberArgument(0).value_or(Decimal());
    if (number.IsOverflow()) return {};
    number.Round(0);
    std::string bytes;
    AppendPacked(number, 0, {.plusC = true, .minusD = true}, bytes);
    return CodedDigits(call, bytes, Value::Digits::Packed);
}

Value Unpack(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    if (value.IsNumeric() && value.kind != Value::Kind::Text) return NumberOrNone(DecimalOf(call.run, value));
    return NumberOrNone(ReadPacked(CodedBytes(call, value)));
}

// -------------------------------------------------------------------------------------------------------------- zoned

/// ZONE(number, flag): with a flag other than 0 positive numbers have their sign too.
Value Zone(Call& call) {
    const std::optional<Decimal> number = call.NumberArgument(0);
    if (!number || number->IsOverflow()) return {};
    const std::optional<Decimal> flag = call.NumberArgument(1);
    std::string text;
    AppendZoned(*number, true, flag && !flag->IsZero(), text);
    return MakePlainText(call.run, text, call.run.texts.native);
}

Value Unzone(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    const Charset& set = call.Set(value);
    const PlainText text(call.run.texts, set, call.Text(value));
    return NumberOrNone(ReadZoned(text.View(), set.builtIn));
}

// ------------------------------------------------------------------------------------------------------- binary-coded

Value BcdToText(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    const std::optional<std::string> text = BinaryCodedToText(CodedBytes(call, value));
    return text ? MakePlainText(call.run, *text, CharsetOf(call.run, value)) : Value();
}

Value TextToBcd(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    const PlainText text(call.run.texts, call.Set(value), call.Text(value));
    const std::optional<std::string> bytes = TextToBinaryCoded(text.View());
    return bytes ? CodedDigits(call, *bytes, Value::Digits::BinaryCoded) : Value();
}

/// BCDTOINT(bytes, width) and BCDTOHEX(bytes, width): an integer of 1, 2 or 4 bytes, the lowest first; of BCDTOHEX the
/// highest, which makes them a row of bytes and no number.
Value BcdToInteger(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    const int64_t wanted = call.WholeArgument(1).value_or(0);
    const size_t width = wanted == 1 || wanted == 4 ? static_cast<size_t>(wanted) : 2;
    const std::optional<Decimal> number = ReadBinaryCoded(CodedBytes(call, value));
    if (!number) return {};
    const bool isNumber = call.Code() == Opcode::BcdToInt;
    std::string bytes;
    AppendBinaryInteger(*number, width, isNumber ? ByteOrder::Little : ByteOrder::Big, false, bytes);
    Value result = call.KeepBytes(bytes);
    if (isNumber) result.format.Set(ItemFormat::Number);
    return result;
}

// ------------------------------------------------------------------------------------------------------------ CONVERT

/// CONVERT(text, table): each byte becomes the one that the table has at its place.
Value Convert(Call& call) {
    constexpr size_t kMostEntries = 256;
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    const Value other = call.Argument(1);
    if (other.IsNone()) return value;
    const std::string_view table = CodedBytes(call, other).substr(0, kMostEntries);
    std::string& bytes = call.Buffer();
    for (const char c : call.Text(value)) {
        const auto byte = static_cast<uint8_t>(c);
        if (byte >= table.size()) return {};
        bytes += table[byte];
    }
    return call.KeepBytes(bytes);
}

constexpr FunctionEntry kFunctions[] = {
    {Opcode::Pack, Pack},
    {Opcode::Unpack, Unpack},
    {Opcode::Zone, Zone},
    {Opcode::Unzone, Unzone},
    {Opcode::BcdToText, BcdToText},
    {Opcode::TextToBcd, TextToBcd},
    {Opcode::BcdToInt, BcdToInteger},
    {Opcode::BcdToHex, BcdToInteger},
    {Opcode::ConvertOp, Convert},
};

}  // namespace

void AddHostNumbers(FunctionTable& table) {
    table.Add(kFunctions);
}

}  // namespace weft::engine
