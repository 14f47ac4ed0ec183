// Feeds damaged data to a reader for a few seconds. A test is a set of good inputs and a function that must survive
// whatever becomes of them:
//
//   TEST(Fuzz, CompiledMap) { weft::fuzz::Run({smallMap, largeMap}, [](ByteView data) { ReadEverything(data); }); }
//
// The inputs are the same in every run; only their number depends on the time. For longer hunts:
//   WEFT_FUZZ_SECONDS=600     how long each test goes on (2 by default)
//   WEFT_FUZZ_SEED=7          other inputs
//   WEFT_FUZZ_KEEP=FILE       writes every input there before it is tried, so that after a crash the culprit is left

#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <random>
#include <vector>

#include "host/bytes.h"

namespace weft::fuzz {

using Bytes = std::vector<uint8_t>;

/// Changes good data in the ways that break readers: wrong numbers, missing, doubled and foreign pieces.
class Mutator {
  public:
    explicit Mutator(uint64_t seed) : random_(seed) {}

    size_t Below(size_t limit) { return limit == 0 ? 0 : random_() % limit; }

    Bytes Mutate(const std::vector<Bytes>& seeds) {
        Bytes data = seeds[Below(seeds.size())];
        for (size_t changes = 1 + Below(6); changes != 0; --changes) Change(data, seeds[Below(seeds.size())]);
        return data;
    }

  private:
    void Change(Bytes& data, const Bytes& other) {
        const size_t at = Below(data.size() + 1);
        const auto place = data.begin() + static_cast<ptrdiff_t>(at);
        const size_t length = std::min(data.size() - at, Below(Below(4) == 0 ? 256 : 8));
        switch (Below(8)) {
            case 0:
                if (at < data.size()) data[at] ^= static_cast<uint8_t>(1u << Below(8));
                return;
            case 1:
                if (at < data.size()) data[at] = static_cast<uint8_t>(random_());
                return;
            case 2:
                return Overwrite(data, at, 2);
            case 3:
                return Overwrite(data, at, 4);
            case 4:
                data.erase(place, place + static_cast<ptrdiff_t>(length));
                return;
            case 5: {
                const Bytes piece(place, place + static_cast<ptrdiff_t>(length));
                data.insert(place, piece.begin(), piece.end());
                return;
            }
            case 6: {
                const size_t from = Below(other.size() + 1);
                const size_t count = std::min({length, other.size() - from, data.size() - at});
                std::copy_n(other.begin() + static_cast<ptrdiff_t>(from), count, place);
                return;
            }
            default:
                if (Below(8) == 0) data.resize(at);
                return;
        }
    }

    void Overwrite(Bytes& data, size_t at, size_t size) {
        constexpr uint32_t kNumbers[] = {0,      1,      2,      0x7F,    0x80,       0xFF,       0x100,     0x7FFF,
                                         0x8000, 0xFFFE, 0xFFFF, 0x10000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
        uint32_t value = kNumbers[Below(std::size(kNumbers))];
        if (Below(3) == 0) value = static_cast<uint32_t>(Below(data.size() + 2));
        for (size_t i = 0; i < size && at + i < data.size(); ++i) data[at + i] = static_cast<uint8_t>(value >> (8 * i));
    }

    std::mt19937_64 random_;
};

/// The number of inputs tried.
template <class Target>
size_t Run(const std::vector<Bytes>& seeds, Target&& target) {
    const auto number = [](const char* name, uint64_t otherwise) {
        const char* text = std::getenv(name);
        return text ? std::strtoull(text, nullptr, 10) : otherwise;
    };
    const char* keep = std::getenv("WEFT_FUZZ_KEEP");
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(number("WEFT_FUZZ_SECONDS", 2));
    Mutator mutator(number("WEFT_FUZZ_SEED", 1));

    for (const Bytes& seed : seeds) target(ByteView(seed));
    size_t tried = 0;
    while (std::chrono::steady_clock::now() < end) {
        Bytes data = mutator.Mutate(seeds);
        data.shrink_to_fit();  // so that a sanitizer sees the first byte behind the end
        if (keep) {
            std::ofstream file(keep, std::ios::binary);
            file.write(reinterpret_cast<const char*>(data.data()), static_cast<std::streamsize>(data.size()));
        }
        target(ByteView(data));
        ++tried;
    }
    return tried;
}

}  // namespace weft::fuzz
