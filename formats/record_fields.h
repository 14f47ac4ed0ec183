// Fixed-size records of files, field by field.
//
// A record type names its size and tells once where its fields lie; reading and writing follow:
//
//   struct Pair {
//       static constexpr size_t kSize = 8;
//       uint16_t count = 0;
//       uint32_t sum = 0;
//       template <class Self, class Io>
//       static void Fields(Self& pair, Io&& field) {
//           field(0, pair.count);
//           field(4, pair.sum);
//       }
//   };
//   Pair pair = ReadRecord<Pair>(bytes);
//   WriteRecord(pair, bytes, ByteOrder::Big);
//
// Files are written for machines of both byte orders, but only little-endian ones are read. Bytes that belong to no
// field are written as 0. While a record is written, Self is const.

#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <vector>

#include "host/bytes.h"

namespace weft {

enum class ByteOrder : uint8_t { Little, Big };

namespace detail {
template <size_t size>
using UnsignedOf = std::conditional_t<size == 1, uint8_t, std::conditional_t<size == 2, uint16_t, uint32_t>>;
}  // namespace detail

/// A field may be an integer, an enum or Flags, of one, two or four bytes.
class FieldReader {
  public:
    explicit FieldReader(const uint8_t* record) : record_(record) {}

    template <class T>
    void operator()(size_t offset, T& value) const {
        using Unsigned = detail::UnsignedOf<sizeof(T)>;
        static_assert(sizeof(T) == sizeof(Unsigned));
        value = std::bit_cast<T>(LoadLe<Unsigned>(record_ + offset));
    }

  private:
    const uint8_t* record_;
};

class FieldWriter {
  public:
    FieldWriter(uint8_t* record, ByteOrder order) : record_(record), order_(order) {}

    template <class T>
    void operator()(size_t offset, const T& value) const {
        using Unsigned = detail::UnsignedOf<sizeof(T)>;
        static_assert(sizeof(T) == sizeof(Unsigned));
        const Unsigned bits = std::bit_cast<Unsigned>(value);
        order_ == ByteOrder::Little ? StoreLe(record_ + offset, bits) : StoreBe(record_ + offset, bits);
    }

  private:
    uint8_t* record_;
    ByteOrder order_;
};

/// `bytes` holds at least Record::kSize bytes.
template <class Record>
Record ReadRecord(const uint8_t* bytes) {
    Record record;
    Record::Fields(record, FieldReader(bytes));
    return record;
}

template <class Record>
void WriteRecord(const Record& record, uint8_t* bytes, ByteOrder order = ByteOrder::Little) {
    std::memset(bytes, 0, Record::kSize);
    Record::Fields(record, FieldWriter(bytes, order));
}

/// A number between records.
template <std::unsigned_integral Number>
void AppendOrdered(std::vector<uint8_t>& out, Number value, ByteOrder order) {
    order == ByteOrder::Little ? AppendLe(out, value) : AppendBe(out, value);
}

}  // namespace weft
