#include "adapters/db/framework/kept_rows.h"

#include <algorithm>

namespace weft::db {
namespace {

constexpr int kInMemory = 4 << 20, kLongestPart = 1 << 30;
constexpr uint64_t kNull = UINT64_MAX;

}  // namespace

KeptRows::~KeptRows() {
    for (const Part& part : parts_) qpiStreamDestroy(part.stream);
}

/// A value may go from one part into the next.
bool KeptRows::Write(const void* data, size_t size) {
    const char* bytes = static_cast<const char*>(data);
    while (size > 0) {
        if (parts_.empty() || parts_.back().size == kLongestPart) {
            Part part;
            if (qpiStreamCreate(&part.stream, kInMemory, nullptr, nullptr, 0) != 0) return false;
            parts_.push_back(part);
        }
        Part& part = parts_.back();
        const int count = static_cast<int>(std::min<size_t>(size, static_cast<size_t>(kLongestPart - part.size)));
        if (qpiStreamWrite(part.stream, bytes, count) != 0) return false;
        part.size += count;
        bytes += count;
        size -= static_cast<size_t>(count);
    }
    return true;
}

bool KeptRows::Read(void* data, size_t size) {
    char* bytes = static_cast<char*>(data);
    while (size > 0) {
        if (!parts_.empty() && read_ == parts_.front().size) {
            qpiStreamDestroy(parts_.front().stream);
            parts_.pop_front();
            read_ = 0;
        }
        if (parts_.empty()) return false;
        if (read_ == 0) qpiStreamSeek(parts_.front().stream, 0, QPI_SEEK_START);
        const int wanted = static_cast<int>(std::min<size_t>(size, static_cast<size_t>(parts_.front().size - read_)));
        int count = 0;
        if (qpiStreamRead(parts_.front().stream, bytes, wanted, &count) != 0 || count <= 0) return false;
        read_ += count;
        bytes += count;
        size -= static_cast<size_t>(count);
    }
    return true;
}

bool KeptRows::Add(const Row& row) {
    for (const Value& value : row) {
        const uint64_t length = value.isNull ? kNull : value.text.size();
        if (!Write(&length, sizeof length) || !Write(value.text.data(), value.isNull ? 0 : value.text.size()))
            return false;
    }
    return true;
}

bool KeptRows::Take(Row& row) {
    for (Value& value : row) {
        uint64_t length = 0;
        if (!Read(&length, sizeof length)) return false;
        value = {{}, length == kNull};
        if (value.isNull) continue;
        value.text.resize(length);
        if (!Read(value.text.data(), length)) return false;
    }
    return true;
}

}  // namespace weft::db
