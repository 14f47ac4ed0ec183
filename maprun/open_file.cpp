/*
 * Lets cards read and write by offset, whether their bytes lie on disk, come through a pipe or
 * stay in memory. DiskFile seeks only when the file stands elsewhere, and `passed_` holds a copy
 * of what a pipe gave, for reading it again. OpenFile appends at `position`, once Join has put its
 * text before the burst.
 */
#include "maprun/open_file.h"

#include <algorithm>
#include <cstring>

#include "maprun/outcome.h"

namespace weft::maprun {

bool DiskFile::MoveTo(uint64_t at) {
    if (position_ != at && !file_.Seek(at)) return false;
    position_ = at;
    return true;
}

size_t DiskFile::Read(uint64_t at, char* buffer, size_t size) {
    if (passed_) return ReadPipe(at, buffer, size);
    const size_t got = MoveTo(at) ? file_.Read(buffer, UpToEnd(at, size)) : 0;
    position_ += got;
    return got;
}

// With 100 bytes read so far, a request for 50 at offset 80 takes 20 from the copy and 30 from the
// pipe. One further on first reads up to there, with the caller's buffer as scratch, and gives 0
// when the pipe ends on the way.
size_t DiskFile::ReadPipe(uint64_t at, char* buffer, size_t size) {
    size_t got = 0;
    const auto readOn = [&](size_t wanted) {
        const size_t more = file_.Read(buffer + got, wanted);
        position_ += more;
        return passed_.Write(buffer + got, more) ? more : 0;
    };
    while (position_ < at)
        if (readOn(std::min<uint64_t>(size, at - position_)) == 0) return 0;
    if (at < position_) got = passed_.ReadAt(at, buffer, std::min<uint64_t>(size, position_ - at));
    return got < size ? got + readOn(size - got) : got;
}

bool DiskFile::Write(uint64_t at, const char* data, size_t size) {
    if (!MoveTo(at) || !file_.Write(data, size)) return false;
    position_ += size;
    return true;
}

bool TargetFile::Write(uint64_t at, const char* data, size_t size) {
    constexpr uint64_t kStep = 32 << 20;
    if (!DiskFile::Write(at, data, size)) return false;
    const uint64_t end = at + size;
    // The exchange comes last, so that the flag is set only when a flush is due. While one runs,
    // `begun_` stays, and a later write starts one for the whole stretch since.
    if (end < begun_ + kStep || isFlushing_.exchange(true)) return true;
    flush_.Join();  // it is over
    flush_ = Thread::Start([this, from = begun_, end] {
        Opened().BeginFlush(from, end - from);
        isFlushing_ = false;
        return 0;
    });
    if (!flush_) isFlushing_ = false;
    begun_ = end;
    return true;
}

std::error_code Use(File file, std::unique_ptr<CardFile>& bytes, File passed) {
    const std::error_code error = file.Error();
    if (!error) bytes = std::make_unique<DiskFile>(std::move(file), std::move(passed));
    return error;
}

File NamelessFile() {
    File file = File::CreateUnique(TemporaryFolder(), "Qil_");
    // The open file works on without its name, and its space is freed when it is closed, even by a
    // crash.
    if (file) RemoveExactly(file.Path());
    return file;
}

size_t GivenData::Read(uint64_t at, char* buffer, size_t size) {
    size = std::min<size_t>(size, data_.size() - std::min<uint64_t>(at, data_.size()));
    if (size != 0) std::memcpy(buffer, data_.data() + at, size);
    return size;
}

bool GrownData::Write(uint64_t at, const char* data, size_t size) {
    if (data_.size() < at + size) data_.resize(at + size);
    std::memcpy(data_.data() + at, data, size);
    return true;
}

size_t FilePart::Read(uint64_t at, char* buffer, size_t size) {
    return whole_.Read(start_ + at, buffer, std::min<uint64_t>(size, length_ - std::min(at, length_)));
}

bool OpenFile::Join() {
    if (joint.empty()) return true;
    // Has to happen before data of the burst are written: the text goes to `burstStart`, where
    // they would lie.
    const std::string text = std::exchange(joint, {});
    if (!bytes->Write(burstStart, text.data(), text.size())) return false;
    joined = static_cast<uint32_t>(text.size());
    burstStart += joined;
    position += joined;
    return true;
}

bool OpenFile::Write(const void* data, size_t size) {
    if (!bytes->Write(position, static_cast<const char*>(data), size)) return false;
    position += size;
    return true;
}

bool OpenFile::Flush() {
    const bool done = gathered.empty() || Write(gathered.data(), gathered.size());
    // Emptied after a failure too, so the same bytes are not written twice.
    gathered.clear();
    return done;
}

std::string OpenFile::Name() const {
    if (!card) return ownName;
    // The text of a database card is a record of the compiler's.
    if (card->memory || !card->database.empty()) return CardName(card->input, card->number);
    return ShownSource(card->adapter, card->text);
}

}  // namespace weft::maprun
