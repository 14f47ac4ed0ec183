// The next byte out of a small set: how card data is searched for delimiters, terminators and release characters.
//
//   ByteSet stops;
//   stops.Add(',');
//   stops.Add('\n');
//   size_t end = stops.Find(data, start);   // data.size() when none follows

#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string_view>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace weft {

class ByteSet {
  public:
    void Add(uint8_t byte) {
        if (member_[byte]) return;
        member_[byte] = 1;
        if (size_ < kVectorLimit) needles_[size_] = byte;
        ++size_;
    }
    void AddAll(const ByteSet& other) {
        for (unsigned byte = 0; byte < 256; ++byte)
            if (other.member_[byte]) Add(static_cast<uint8_t>(byte));
    }
    void AddEveryByte() {
        for (unsigned byte = 0; byte < 256; ++byte) Add(static_cast<uint8_t>(byte));
    }
    void Clear() { *this = ByteSet(); }

    bool Has(uint8_t byte) const { return member_[byte] != 0; }
    bool Has(char byte) const { return Has(static_cast<uint8_t>(byte)); }
    bool Empty() const { return size_ == 0; }
    size_t Size() const { return size_; }

    /// Position of the first member at or behind `from`, or the text's size.
    size_t Find(std::string_view text, size_t from = 0) const {
        const char* at = text.data() + from;
        const char* const end = text.data() + text.size();
#ifdef __SSE2__
        if (size_ <= kVectorLimit) {
            for (; end - at >= kBlock; at += kBlock) {
                const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
                __m128i hits = _mm_setzero_si128();
                for (size_t i = 0; i < size_; ++i)
                    hits = _mm_or_si128(hits, _mm_cmpeq_epi8(block, _mm_set1_epi8(static_cast<char>(needles_[i]))));
                const auto mask = static_cast<unsigned>(_mm_movemask_epi8(hits));
                if (mask != 0) return static_cast<size_t>(at - text.data()) + std::countr_zero(mask);
            }
        }
#endif
        while (at < end && !Has(*at)) ++at;
        return static_cast<size_t>(at - text.data());
    }

  private:
    static constexpr size_t kVectorLimit = 8;     // above this the table is as fast
    static constexpr std::ptrdiff_t kBlock = 16;  // bytes compared at once

    std::array<uint8_t, 256> member_{};
    std::array<uint8_t, kVectorLimit> needles_{};
    size_t size_ = 0;
};

}  // namespace weft
