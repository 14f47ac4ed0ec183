#include "engine/rules/bits.h"

#include "engine/values/packed_numbers.h"

namespace weft::engine {
namespace {

bool IsInteger(const Run& run, const Value& value) {
    if (value.kind == Value::Kind::Number) return true;
    if (value.kind != Value::Kind::Bytes) return false;
    if (value.type == 0) return value.IsNumeric();
    const NumberFormat* format = NumberFormatOf(run, value.type);
    return format && format->form == NumberFormat::Form::Integer;
}

/// Computed numbers have as many bytes as they need: 1, 2, 4 or 8.
size_t WidthOf(const Decimal& number) {
    constexpr size_t kWidest = 8;
    const uint64_t magnitude = number.RoundedMagnitude().magnitude;
    size_t width = 1;
    for (; width < kWidest; width *= 2) {
        const uint64_t most = (uint64_t{1} << 8 * width) - 1;
        if (magnitude <= (number.IsNegative() ? most / 2 + 1 : most)) break;
    }
    return width;
}

}  // namespace

std::string BytesOfValue(Run& run, const Value& value) {
    if (!IsInteger(run, value)) return std::string(TextOf(run, value));
    const std::optional<Decimal> number = DecimalOf(run, value);
    std::string bytes;
    if (!number) return bytes;
    const size_t width = value.kind == Value::Kind::Bytes ? value.text.size() : WidthOf(*number);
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
