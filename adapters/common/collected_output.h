// Data that come piece by piece: kept in memory, and in a file of their own once they are much.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "host/files.h"

namespace weft::adapters {

/// Streams of the platform hold no more.
inline constexpr uint64_t kLargestData = INT32_MAX;

class CollectedOutput {
  public:
    explicit CollectedOutput(uint64_t limit = kLargestData) : limit_(limit) {}
    CollectedOutput(const CollectedOutput&) = delete;
    ~CollectedOutput() { Clear(); }

    void Add(std::string_view piece);
    /// False when the file cannot be read, or something could not be kept.
    bool AddFile(const std::string& path);
    /// Drops all behind this size. What is left may be whole again.
    void Cut(uint64_t size);
    void Clear();

    uint64_t Size() const { return size_; }
    bool IsWhole() const { return isWhole_; }
    /// It is not whole because there was more than it may hold.
    bool IsTooMuch() const { return isTooMuch_; }
    /// Empty while the data are in memory. The file goes with this object.
    const std::string& FilePath() const { return file_.Path(); }
    const std::string& Memory() const { return memory_; }

  private:
    const uint64_t limit_;
    std::string memory_;
    File file_;
    uint64_t size_ = 0;
    uint64_t kept_ = 0;  ///< what is there for certain, from the beginning
    bool isWhole_ = true, isTooMuch_ = false;
};

}  // namespace weft::adapters
