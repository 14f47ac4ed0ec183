#include "adapters/common/collected_output.h"

#include <vector>

namespace weft::adapters {

void CollectedOutput::Add(std::string_view piece) {
    constexpr size_t kMostInMemory = 16 * 1024 * 1024;
    isTooMuch_ = isTooMuch_ || size_ + piece.size() > limit_;
    isWhole_ = isWhole_ && !isTooMuch_;
    if (isTooMuch_) return;
    if (!file_ && isWhole_) {
        if (memory_.size() + piece.size() <= kMostInMemory) {
            memory_.append(piece);
            size_ = kept_ = memory_.size();
            return;
        }
        file_ = File::CreateUnique(TemporaryFolder(), "weft-", ".tmp");
        isWhole_ = file_ && file_.Write(memory_);
        if (!isWhole_) kept_ = 0;
        memory_ = std::string();
    }
    size_ += piece.size();
    isWhole_ = isWhole_ && file_.Write(piece);
    if (isWhole_) kept_ = size_;
}

bool CollectedOutput::AddFile(const std::string& path) {
    constexpr size_t kPiece = 64 * 1024;
    File file(path, FileMode::Read);
    if (!file) return false;
    std::vector<char> piece(kPiece);
    while (const size_t got = file.Read(piece.data(), piece.size())) Add({piece.data(), got});
    return !file.Error() && isWhole_;
}

void CollectedOutput::Cut(uint64_t size) {
    if (size > size_ || (size == size_ && isWhole_)) return;
    size_ = size;
    isTooMuch_ = false;
    isWhole_ = size <= kept_ && (!file_ || (file_.Truncate(size) && file_.Seek(size)));
    kept_ = isWhole_ ? size : 0;
    if (memory_.size() > size) memory_.resize(size);
}

void CollectedOutput::Clear() {
    if (file_) RemoveExactly(file_.Path());
    file_ = File();
    memory_.clear();
    size_ = kept_ = 0;
    isWhole_ = true;
    isTooMuch_ = false;
}

}  // namespace weft::adapters
