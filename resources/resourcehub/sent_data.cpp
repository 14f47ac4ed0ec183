/*
 * Copies a stream whole into a memory block or, above 16 MiB, into a mapped temporary file.
 */
#include "resources/resourcehub/sent_data.h"

#include "platform/results.h"

namespace weft::resources {

SentData::SentData(CQpiStream& stream) : size_(stream.GetSize()) {
    constexpr uint32_t kMostInMemory = 16 * 1024 * 1024;
    stream.Seek(0, QPI_SEEK_START);
    if (size_ <= kMostInMemory) {
        block_ = Block(size_);
        size_ = stream.Read(block_.Data(), size_);
        return;
    }
    const std::string path = File::CreateUnique(TemporaryFolder(), "weft-", ".tmp").Path();
    if (!path.empty()) {
        stream.ToFile(path.c_str(), 0);
        file_ = File(path, FileMode::Read);
        seen_ = MappedFile(path);
        // Only after opening and mapping: the open handle still reaches the file through
        // /proc/self/fd when its name is gone.
        RemoveExactly(path);
    }
    if (seen_.Size() != size_) throw CQpiException(QPI_FILE_OPEN_FAILED, "OldAdapter::Put");
}

}  // namespace weft::resources
