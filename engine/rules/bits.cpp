/*
 * Turns a value into a string of bytes, and changed bytes back into a value of the same kind;
 * FindBit translates a rule's bit number into a byte and a mask in such a string. BytesOfValue and
 * ValueOfBytes must agree on which values are turned around, so both ask IsTurned.
 */
#include "engine/rules/bits.h"

#include <algorithm>

#include "engine/values/packed_numbers.h"

namespace weft::engine {
namespace {

/// Whether an item's integer has its highest byte first.
bool IsTurned(const Run& run, const Value& value) {
    const NumberFormat* format = value.type != kNoType ? NumberFormatOf(run, value.type) : nullptr;
    return format && format->form == NumberFormat::Form::Integer && format->order == ByteOrder::Big;
}

/// Computed numbers have as many bytes as they need: 1, 2, 4 or 8.
size_t WidthOf(const Decimal& number) {
    constexpr size_t kWidest = 8;
    const uint64_t magnitude = number.RoundedMagnitude().magnitude;
    size_t width = 1;
    // 300 is above 255 but not above 65535, so it takes 2 bytes; -128 still fits 1, -129 needs 2.
    // The loop ends before testing 8, as shifting a 64-bit number by 64 is undefined.
    for (; width < kWidest; width *= 2) {
        const uint64_t most = (uint64_t{1} << 8 * width) - 1;
        if (magnitude <= (number.IsNegative() ? most / 2 + 1 : most)) break;
    }
    return width;
}

}  // namespace

std::string BytesOfValue(Run& run, const Value& value) {
    std::string bytes;
    if (value.kind == Value::Kind::Number) {
        if (const std::optional<Decimal> number = DecimalOf(run, value))
            AppendBinaryInteger(*number, WidthOf(*number), ByteOrder::Little, true, bytes);
        return bytes;
    }
    bytes = value.kind == Value::Kind::Bytes ? value.text : TextOf(run, value);
    if (IsTurned(run, value)) std::ranges::reverse(bytes);
    return bytes;
}

Value ValueOfBytes(Run& run, const Value& original, std::string bytes) {
    if (original.kind == Value::Kind::Number) return MakeNumber(ReadBinaryInteger(bytes, ByteOrder::Little, false));
    if (IsTurned(run, original)) std::ranges::reverse(bytes);
    const std::string_view kept = run.arena.Keep(bytes);
    if (original.kind != Value::Kind::Bytes) return MakeText(kept, CharsetOf(run, original));
    Value value = original;
    value.text = kept;
    // The changed bytes are not those in the card, so the copy must not point to the object there.
    value.card = nullptr;
    value.object = {};
    return value;
}

std::optional<BitPlace> FindBit(size_t size, int64_t number) {
    constexpr int kBits = 8;
    if (number < 1 || number > static_cast<int64_t>(size) * kBits) return std::nullopt;
    const int64_t bit = number - 1;
    // With 2 bytes, number 9 gives byte 0 and mask 0x80, number 8 gives byte 1 and mask 0x01.
    return BitPlace{size - 1 - static_cast<size_t>(bit / kBits), static_cast<uint8_t>(0x80 >> bit % kBits)};
}

}  // namespace weft::engine
