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
        if (size_ < kVectorLimit) needles_[size_].fill(byte);
        ++size_;
    }
    void AddEveryByte() {
        for (unsigned byte = 0; byte < 256; ++byte) Add(static_cast<uint8_t>(byte));
    }

    bool Has(uint8_t byte) const { return member_[byte] != 0; }
    bool operator==(const ByteSet& other) const { return member_ == other.member_; }
    bool Has(char byte) const { return Has(static_cast<uint8_t>(byte)); }

    /// Position of the first member at or behind `from`, or the text's size.
    size_t Find(std::string_view text, size_t from = 0) const {
        const char* at = text.data() + from;
        const char* const end = text.data() + text.size();
#ifdef __SSE2__
        if (size_ <= kVectorLimit && end - at >= kBlock) {
            for (;; at = std::min(at + kBlock, end - kBlock)) {  // the last block has bytes of the one before
                if (const unsigned mask = MaskOf(at))
                    return static_cast<size_t>(at - text.data()) + std::countr_zero(mask);
                if (end - at == kBlock) return text.size();
            }
        }
#endif
        while (at < end && !Has(*at)) ++at;
        return static_cast<size_t>(at - text.data());
    }

    size_t Count(std::string_view text) const {
        const char* at = text.data();
        const char* const end = at + text.size();
        size_t count = 0;
#ifdef __SSE2__
        constexpr std::ptrdiff_t kMostBlocks = 254;  // that a byte can count for
        const bool isShort = end - at >= kBlock && end - at <= kMostBlocks * kBlock;
        if (isShort && (size_ == 1 || size_ == 2)) return CountInBlocks(text);
        if (size_ <= kVectorLimit)
            for (; end - at >= kBlock; at += kBlock) count += static_cast<size_t>(std::popcount(MaskOf(at)));
#endif
        for (; at < end; ++at) count += member_[static_cast<uint8_t>(*at)];
        return count;
    }

    class Places;

  private:
    static constexpr size_t kVectorLimit = 8;     // above this the table is as fast
    static constexpr std::ptrdiff_t kBlock = 16;  // bytes compared at once

#ifdef __SSE2__
    __m128i Needle(size_t index) const {
        return _mm_load_si128(reinterpret_cast<const __m128i*>(needles_[index].data()));
    }
    /// A bit for each member among the bytes of a block.
    unsigned MaskOf(const char* block) const {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(block));
        __m128i hits = _mm_setzero_si128();
        for (size_t i = 0; i < size_; ++i) hits = _mm_or_si128(hits, _mm_cmpeq_epi8(bytes, Needle(i)));
        return static_cast<unsigned>(_mm_movemask_epi8(hits));
    }

    /// Of a set with one or two members, in a text of at least a block.
    size_t CountInBlocks(std::string_view text) const {
        static constexpr auto kLastBytes = [] {  // from `n` on: a block whose last `n` bytes count
            std::array<uint8_t, 2 * kBlock> bytes{};
            for (size_t i = kBlock; i < bytes.size(); ++i) bytes[i] = 0xFF;
            return bytes;
        }();
        const __m128i first = Needle(0), second = Needle(size_ - 1);
        const auto hitsIn = [&](const char* block) {
            const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(block));
            return _mm_or_si128(_mm_cmpeq_epi8(bytes, first), _mm_cmpeq_epi8(bytes, second));
        };
        const char* at = text.data();
        const char* const end = at + text.size();
        __m128i count = _mm_setzero_si128();  // for each place in a block
        for (; end - at >= kBlock; at += kBlock) count = _mm_sub_epi8(count, hitsIn(at));
        const __m128i last = _mm_loadu_si128(reinterpret_cast<const __m128i*>(&kLastBytes[end - at]));
        count = _mm_sub_epi8(count, _mm_and_si128(hitsIn(end - kBlock), last));
        count = _mm_sad_epu8(count, _mm_setzero_si128());
        return static_cast<size_t>(_mm_cvtsi128_si64(_mm_add_epi64(count, _mm_unpackhi_epi64(count, count))));
    }
#endif

    std::array<uint8_t, 256> member_{};
    alignas(kBlock) std::array<std::array<uint8_t, kBlock>, kVectorLimit> needles_{};
    size_t size_ = 0;
};

/// All places of members, one after the other: short fields lie in one block, which is compared only once.
///
///   ByteSet::Places commas(stops, line, 0);
///   for (size_t comma; (comma = commas.Next()) != line.size();) ...
class ByteSet::Places {
  public:
    Places(const ByteSet& set, std::string_view text, size_t from) : set_(set), text_(text), next_(from) {}

    /// The text's size when there are no more.
    size_t Next() {
#ifdef __SSE2__
        while (mask_ == 0) {
            if (set_.size_ > kVectorLimit || text_.size() - next_ < size_t{kBlock}) return FindNext();
            mask_ = set_.MaskOf(text_.data() + next_);
            block_ = next_;
            next_ += kBlock;
        }
        const size_t place = block_ + std::countr_zero(mask_);
        mask_ &= mask_ - 1;
        return place;
#else
        return FindNext();
#endif
    }

  private:
    size_t FindNext() {
        const size_t place = set_.Find(text_, next_);
        next_ = place + (place != text_.size());
        return place;
    }

    const ByteSet& set_;
    const std::string_view text_;
    size_t next_;
    size_t block_ = 0;
    unsigned mask_ = 0;  // places in the block that were not given yet
};

}  // namespace weft
