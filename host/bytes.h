// Numbers in files and messages: read and written byte by byte, never by casting a pointer.
//
// LoadLe16(p), StoreLe32(p, v) ... trust the pointer, ReadLe16(bytes, at) checks the place first. ByteReader walks
// through outside data and remembers whether it ever left it.
#pragma once

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>

namespace weft {

using ByteView = std::span<const uint8_t>;

inline ByteView AsBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view AsText(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

template <class T>
concept ByteLike = sizeof(T) == 1;

template <std::unsigned_integral Number>
constexpr Number SwapBytes(Number value) {
    if constexpr (sizeof(Number) == 8) return __builtin_bswap64(value);
    if constexpr (sizeof(Number) == 4) return __builtin_bswap32(value);
    if constexpr (sizeof(Number) == 2) return __builtin_bswap16(value);
    return value;
}

/// A number by its bytes in file order; at run time one load or store, which compilers do not make of single bytes.
template <std::endian order, std::unsigned_integral Number, ByteLike Byte>
constexpr Number LoadNumber(const Byte* from) {
    Number value = 0;
    if (std::is_constant_evaluated()) {
        for (size_t i = 0; i < sizeof(Number); ++i) value |= Number(Number(static_cast<uint8_t>(from[i])) << (8 * i));
        return order == std::endian::little ? value : SwapBytes(value);
    }
    std::memcpy(&value, from, sizeof value);
    return order == std::endian::native ? value : SwapBytes(value);
}

template <std::endian order, std::unsigned_integral Number, ByteLike Byte>
constexpr void StoreNumber(Byte* to, Number value) {
    if (std::is_constant_evaluated()) {
        if (order == std::endian::big) value = SwapBytes(value);
        for (size_t i = 0; i < sizeof(Number); ++i) to[i] = Byte(static_cast<uint8_t>(value >> (8 * i)));
        return;
    }
    if (order != std::endian::native) value = SwapBytes(value);
    std::memcpy(to, &value, sizeof value);
}

// clang-format off
template <std::unsigned_integral N, ByteLike B> constexpr N LoadLe(const B* from) { return LoadNumber<std::endian::little, N>(from); }
template <std::unsigned_integral N, ByteLike B> constexpr N LoadBe(const B* from) { return LoadNumber<std::endian::big, N>(from); }
template <std::unsigned_integral N, ByteLike B> constexpr void StoreLe(B* to, N value) { StoreNumber<std::endian::little>(to, value); }
template <std::unsigned_integral N, ByteLike B> constexpr void StoreBe(B* to, N value) { StoreNumber<std::endian::big>(to, value); }

template <ByteLike B> constexpr uint16_t LoadLe16(const B* from) { return LoadLe<uint16_t>(from); }
template <ByteLike B> constexpr uint32_t LoadLe32(const B* from) { return LoadLe<uint32_t>(from); }
template <ByteLike B> constexpr uint64_t LoadLe64(const B* from) { return LoadLe<uint64_t>(from); }
template <ByteLike B> constexpr uint16_t LoadBe16(const B* from) { return LoadBe<uint16_t>(from); }
template <ByteLike B> constexpr uint32_t LoadBe32(const B* from) { return LoadBe<uint32_t>(from); }
template <ByteLike B> constexpr uint64_t LoadBe64(const B* from) { return LoadBe<uint64_t>(from); }
template <ByteLike B> constexpr void StoreLe16(B* to, uint16_t value) { StoreLe(to, value); }
template <ByteLike B> constexpr void StoreLe32(B* to, uint32_t value) { StoreLe(to, value); }
template <ByteLike B> constexpr void StoreLe64(B* to, uint64_t value) { StoreLe(to, value); }
template <ByteLike B> constexpr void StoreBe16(B* to, uint16_t value) { StoreBe(to, value); }
template <ByteLike B> constexpr void StoreBe32(B* to, uint32_t value) { StoreBe(to, value); }
template <ByteLike B> constexpr void StoreBe64(B* to, uint64_t value) { StoreBe(to, value); }
// clang-format on

/// Appends a number to a vector of bytes or a std::string.
template <std::unsigned_integral Number, class Container>
constexpr void AppendLe(Container& out, Number value) {
    for (size_t i = 0; i < sizeof(Number); ++i)
        out.push_back(typename Container::value_type(static_cast<uint8_t>(value >> (8 * i))));
}

template <std::unsigned_integral Number, class Container>
constexpr void AppendBe(Container& out, Number value) {
    for (size_t i = sizeof(Number); i-- > 0;)
        out.push_back(typename Container::value_type(static_cast<uint8_t>(value >> (8 * i))));
}

/// Null when the number does not lie inside the data.
constexpr std::optional<uint16_t> ReadLe16(ByteView data, size_t at) {
    if (at > data.size() || data.size() - at < sizeof(uint16_t)) return std::nullopt;
    return LoadLe16(data.data() + at);
}

/// Reads on from number to number. What lies outside the data reads as 0 or empty and makes Ok() false for good, so
/// that one question at the end of a record is enough.
class ByteReader {
  public:
    constexpr explicit ByteReader(ByteView data) : data_(data) {}

    constexpr bool Ok() const { return ok_; }
    constexpr size_t Position() const { return position_; }
    constexpr size_t Remaining() const { return data_.size() - position_; }

    constexpr uint8_t U8() { return Le<uint8_t>(); }
    constexpr uint16_t Le16() { return Le<uint16_t>(); }
    constexpr uint32_t Le32() { return Le<uint32_t>(); }
    constexpr uint16_t Be16() { return Be<uint16_t>(); }

    constexpr ByteView Take(size_t size) {
        if (!Has(size)) return {};
        position_ += size;
        return data_.subspan(position_ - size, size);
    }
    constexpr bool Skip(size_t size) {
        Take(size);
        return ok_;
    }
    constexpr bool Seek(size_t position) {
        if (position > data_.size()) ok_ = false;
        if (ok_) position_ = position;
        return ok_;
    }

  private:
    constexpr bool Has(size_t size) {
        if (size > Remaining()) ok_ = false;
        return ok_;
    }
    template <class Number>
    constexpr Number Le() {
        ByteView bytes = Take(sizeof(Number));
        return ok_ ? LoadLe<Number>(bytes.data()) : Number(0);
    }
    template <class Number>
    constexpr Number Be() {
        ByteView bytes = Take(sizeof(Number));
        return ok_ ? LoadBe<Number>(bytes.data()) : Number(0);
    }

    ByteView data_;
    size_t position_ = 0;
    bool ok_ = true;
};

}  // namespace weft
