// Memory that runs of a loaded map leave for the next ones: to get it from the system, and to give it back, takes longer
// than a small run.
#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

namespace weft::engine {

/// Any thread may call.
class SpareMemory {
  public:
    struct Piece {
        std::unique_ptr<char[]> bytes;
        size_t size = 0;
    };

    /// Its bytes are whatever they were.
    Piece Take(size_t size) {
        {
            const std::lock_guard guard(lock_);
            for (Piece& piece : pieces_) {
                if (piece.size != size) continue;
                Piece taken = std::move(piece);
                piece = std::move(pieces_.back());
                pieces_.pop_back();
                held_ -= size;
                return taken;
            }
        }
        return {std::make_unique_for_overwrite<char[]>(size), size};
    }

    /// Keeps it when that is not too much.
    void Give(Piece piece) {
        constexpr size_t kMostHeld = size_t{1} << 20;
        const std::lock_guard guard(lock_);
        if (held_ + piece.size > kMostHeld) return;
        held_ += piece.size;
        pieces_.push_back(std::move(piece));
    }

  private:
    std::mutex lock_;
    std::vector<Piece> pieces_;
    size_t held_ = 0;
};

}  // namespace weft::engine
