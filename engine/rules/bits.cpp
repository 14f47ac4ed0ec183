#include "engine/rules/bits.h"

#include "engine/values/packed_numbers.h"

namespace weft::engine {
namespace {

constexpr size_t kNumberWidth = 4;
constexpr size_t kWideNumberWidth = 8;

bool IsInteger(const Run& run, const Value& value) {
    if (value.kind == Value::Kind::Number) return true;
    if (value.kind != Value::Kind::Bytes) return false;
    if (value.type == 0) return value.IsNumeric();
    const NumberFormat* format = NumberFormatOf(run, value.type);
    return format && format->form == NumberFormat::Form::Integer;
}

}  // namespace

std::string BytesOfValue(Run& run, const Value& value) {
    if (!IsInteger(run, value)) return std::string(TextOf(run, value));
    const std::optional<Decimal> number = DecimalOf(run, value);
    std::string bytes;
    if (!number) return bytes;
    const bool isItem = value.kind == Value::Kind::Bytes;
    const bool isWide = !isItem && number->RoundedMagnitude().magnitude > UINT32_MAX;
    const size_t width = isItem ? value.text.size() : isWide ? kWideNumberWidth : kNumberWidth;
    AppendBinaryInteger(*number, width, ByteOrder::Little, true, bytes);
    return bytes;
}

Value ValueOfBytes(Run& run, const Value& original, const std::string& bytes) {
    const bool isNumber = IsInteger(run, original);
    const bool isItem = original.kind == Value::Kind::Bytes;
    if (isNumber && !isItem)
        return MakeNumber(Number(ReadBinaryInteger(bytes, ByteOrder::Little, false), Number::Form::Integer));
    const std::string_view kept = run.arena.Keep(bytes);
    if (!isItem) return MakeText(kept, CharsetOf(run, original));
    Value value = MakeBytes(kept);
    if (isNumber) value.format.Set(ItemFormat::Number);
    return value;
}

std::optional<BitPlace> FindBit(size_t size, int64_t number) {
    constexpr int kBits = 8;
    if (number < 1 || number > static_cast<int64_t>(size) * kBits) return std::nullopt;
    const int64_t bit = number - 1;
    return BitPlace{size - 1 - static_cast<size_t>(bit / kBits), static_cast<uint8_t>(0x80 >> bit % kBits)};
}

}  // namespace weft::engine
