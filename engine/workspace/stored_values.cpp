#include "engine/workspace/stored_values.h"

#include <algorithm>

#include "engine/base/abort.h"

namespace weft::engine {

void StoredValues::DropAfter(ObjectNumber last) {
    while (!entries_.empty() && entries_.back().object > last) entries_.pop_back();
    Begin();
}

const StoredValues::Entry* StoredValues::Find(ObjectNumber object) const {
    const auto found = std::ranges::lower_bound(entries_, object, {}, &Entry::object);
    return found != entries_.end() && found->object == object ? &*found : nullptr;
}

uint64_t StoredValues::SizeOf(ObjectNumber object) const {
    const Entry* entry = Find(object);
    return entry ? entry->end - entry->begin : 0;
}

std::string_view StoredValues::PieceOf(ObjectNumber object, uint64_t offset, uint64_t length, std::string& copy) {
    const Entry* entry = Find(object);
    if (!entry || offset >= entry->end - entry->begin) return {};
    return Read(entry->begin + offset, std::min(length, entry->end - entry->begin - offset), copy);
}

std::string_view StoredValues::Keep(ObjectNumber object, Arena& arena) {
    const uint64_t size = SizeOf(object);
    char* const place = arena.Take(size);
    std::string copy;
    for (uint64_t at = 0; at < size;) at += PieceOf(object, at, kBlockSize, copy).copy(place + at, kBlockSize);
    return {place, size};
}

// --------------------------------------------------------------------------------------------------------------- bytes

void StoredValues::CutTo(uint64_t end) {
    if (end >= inFile_) return memory_.resize(end - inFile_);
    inFile_ = end;
    memory_.clear();
    block_.clear();
}

void StoredValues::Spill() {
    EnvironmentFile* const file = openFile_();
    if (!file) return;
    if (!file->WriteAt(fileStart_ + inFile_, memory_)) Abort(kMapDiskWriteError);
    inFile_ += memory_.size();
    memory_ = std::string();
}

std::string_view StoredValues::Read(uint64_t begin, uint64_t length, std::string& copy) {
    if (begin >= inFile_) return std::string_view(memory_).substr(begin - inFile_, length);
    const uint64_t fromFile = std::min(length, inFile_ - begin);
    if (fromFile == length && begin >= blockStart_ && begin + length <= blockStart_ + block_.size())
        return std::string_view(block_).substr(begin - blockStart_, length);
    // Short values are mostly read one after the other.
    std::string& to = length < kBlockSize / 2 && fromFile == length ? block_ : copy;
    const uint64_t wanted = &to == &block_ ? std::min<uint64_t>(kBlockSize, inFile_ - begin) : fromFile;
    to.resize(wanted);
    const int64_t got = openFile_()->ReadAt(fileStart_ + begin, to.data(), static_cast<uint32_t>(wanted));
    if (got != static_cast<int64_t>(wanted)) Abort(kMapDiskReadError);
    if (&to == &block_) {
        blockStart_ = begin;
        return std::string_view(block_).substr(0, length);
    }
    copy.append(memory_, 0, length - fromFile);
    return copy;
}

}  // namespace weft::engine
