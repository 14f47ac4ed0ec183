#include "maprun/open_file.h"

#include <algorithm>
#include <cstring>

namespace weft::maprun {

uint64_t OpenFile::Size() {
    switch (place) {
        case Place::Disk:
            return file.Size().value_or(0);
        case Place::Given:
            return given.size();
        case Place::Grown:
            return grown->size();
        case Place::Segment:
            return length;
    }
    return 0;
}

size_t OpenFile::ReadAt(uint64_t at, char* buffer, size_t size) {
    if (place == Place::Disk) return file.ReadAt(at, buffer, size);
    const uint64_t whole = Size();
    size = static_cast<size_t>(std::min<uint64_t>(size, whole - std::min(at, whole)));
    if (place == Place::Segment) return owner->ReadAt(start + at, buffer, size);
    const std::string_view data = place == Place::Given ? given : std::string_view(*grown);
    if (size != 0) std::memcpy(buffer, data.data() + at, size);
    return size;
}

bool OpenFile::Move() {
    if (systemPosition != position && !file.Seek(position)) return false;
    systemPosition = position;
    return true;
}

size_t OpenFile::ReadNow(char* buffer, size_t size) {
    if (!passed) {
        const size_t got = Move() ? file.Read(buffer, size) : 0;
        systemPosition += got;
        return got;
    }
    size_t got = 0;
    const auto readOn = [&](size_t wanted) {
        const size_t more = file.Read(buffer + got, wanted);
        systemPosition += more;
        return passed.Write(buffer + got, more) ? more : 0;
    };
    while (systemPosition < position)
        if (readOn(std::min<uint64_t>(size, position - systemPosition)) == 0) return 0;
    if (position < systemPosition)
        got = passed.ReadAt(position, buffer, std::min<uint64_t>(size, systemPosition - position));
    return got < size ? got + readOn(size - got) : got;
}

bool OpenFile::WriteNow(const void* data, size_t size) {
    if (place == Place::Grown) {
        if (grown->size() < position + size) grown->resize(position + size);
        std::memcpy(grown->data() + position, data, size);
    } else if (place != Place::Disk || !Move() || !file.Write(data, size)) {
        return false;
    }
    position += size;
    systemPosition = position;
    return true;
}

void OpenFile::CutTo(uint64_t size) {
    if (place == Place::Grown) {
        grown->resize(size);
    } else {
        file.Truncate(size);
    }
}

bool OpenFile::Flush() {
    const bool done = gathered.empty() || WriteNow(gathered.data(), gathered.size());
    gathered.clear();
    return done;
}

}  // namespace weft::maprun
