// Memory that runs leave for the next ones on their thread: to get it from the system, and to give it back, takes
// longer than a small run. Threads share nothing of it, so none waits for another.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <vector>

#include "host/per_thread.h"

namespace weft::engine {

class SpareMemory {
  public:
    struct Piece {
        std::unique_ptr<char[]> bytes;
        size_t size = 0;
    };

    /// The calling thread's, which goes with it.
    static SpareMemory& OfThread() { return PerThread<SpareMemory>::Get(); }
    SpareMemory() { pieces_.reserve(kMostPieces); }

    /// Its bytes are whatever they were.
    Piece Take(size_t size) {
        const auto found = std::ranges::find(pieces_.rbegin(), pieces_.rend(), size, &Piece::size);
        if (found == pieces_.rend()) return {std::make_unique_for_overwrite<char[]>(size), size};
        Piece taken = std::move(*found);
        pieces_.erase(std::next(found).base());
        held_ -= size;
        return taken;
    }

    /// Keeps it when that is not too much; those that nobody has wanted for longest go first.
    void Give(Piece piece) noexcept {
        if (piece.size > kMostHeld) return;
        while (pieces_.size() == kMostPieces || held_ + piece.size > kMostHeld) {
            held_ -= pieces_.front().size;
            pieces_.erase(pieces_.begin());
        }
        held_ += piece.size;
        pieces_.push_back(std::move(piece));
    }

  private:
    static constexpr size_t kMostHeld = size_t{1} << 20, kMostPieces = 16;

    std::vector<Piece> pieces_;
    size_t held_ = 0;
};

}  // namespace weft::engine
