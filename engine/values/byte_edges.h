// Where short fields end: the places of two bytes in a text, 64 of its bytes looked at together.
//
//     ByteEdges edges(record, ',', '\n');
//     while ((end = edges.Next()) != record.size()) ...
//
// 64 bytes behind the text are read too, whatever they are.

#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string_view>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace weft {

/// A bit for each of 64 bytes that is `byte`.
inline uint64_t PlacesOf(const char* at, char byte) {
    uint64_t places = 0;
#ifdef __SSE2__
    const __m128i wanted = _mm_set1_epi8(byte);
    for (int i = 0; i < 4; ++i) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at + 16 * i));
        const auto hits = static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, wanted)));
        places |= uint64_t{hits} << (16 * i);
    }
#else
    for (int i = 0; i < 64; ++i) places |= uint64_t{at[i] == byte} << i;
#endif
    return places;
}

/// The places of two bytes, 64 looked at together.
class ByteEdges {
  public:
    ByteEdges(std::string_view data, char a, char b) : data_(data), a_(a), b_(b) { Look(); }

    /// The data's size when there are no more.
    size_t Next() {
        while (mask_ == 0) {
            block_ += 64;
            if (block_ >= data_.size()) return data_.size();
            Look();
        }
        const size_t place = block_ + static_cast<size_t>(std::countr_zero(mask_));
        mask_ &= mask_ - 1;
        return place;
    }

    /// Those before `place` do not count; it is less than 64 bytes behind the last one.
    void SkipTo(size_t place) {
        for (; place >= block_ + 64; Look()) block_ += 64;
        if (place > block_) mask_ &= ~uint64_t{0} << (place - block_);
    }

  private:
    void Look() {
        mask_ = 0;
        const char* const at = data_.data() + block_;
#ifdef __SSE2__
        const __m128i a = _mm_set1_epi8(a_), b = _mm_set1_epi8(b_);
        for (int i = 0; i < 4; ++i) {
            const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at + 16 * i));
            const __m128i hits = _mm_or_si128(_mm_cmpeq_epi8(bytes, a), _mm_cmpeq_epi8(bytes, b));
            mask_ |= uint64_t{static_cast<unsigned>(_mm_movemask_epi8(hits))} << (16 * i);
        }
#else
        for (int i = 0; i < 64; ++i) mask_ |= uint64_t{at[i] == a_ || at[i] == b_} << i;
#endif
        const size_t left = data_.size() - std::min(block_, data_.size());
        if (left < 64) mask_ &= (uint64_t{1} << left) - 1;
    }

    std::string_view data_;
    char a_, b_;
    size_t block_ = 0;
    uint64_t mask_ = 0;
};

/// Says which parts of a text are plain ASCII, going through it from the front, 64 bytes at a time.
class PlainBytes {
  public:
    explicit PlainBytes(std::string_view data) : data_(data) {}

    /// `start` never goes back.
    bool Are(size_t start, size_t end) {
        while (end > plain_) {
            plain_ = std::max(plain_, start);
            const size_t count = CountPlain();
            plain_ += count;
            if (count != 64) break;
        }
        return end <= plain_;
    }

  private:
    /// Among the next 64 bytes, those before the first one that is not.
    size_t CountPlain() const {
        const char* const at = data_.data() + plain_;
        uint64_t others = 0;
#ifdef __SSE2__
        for (int i = 0; i < 4; ++i) {
            const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at + 16 * i));
            others |= uint64_t{static_cast<unsigned>(_mm_movemask_epi8(bytes))} << (16 * i);
        }
#else
        for (int i = 0; i < 64; ++i) others |= uint64_t{static_cast<uint8_t>(at[i]) >= 0x80} << i;
#endif
        return static_cast<size_t>(std::countr_zero(others));
    }

    const std::string_view data_;
    size_t plain_ = 0;  // all bytes before it are ASCII, or are not asked for any more
};

}  // namespace weft
