// A file while a run has it open: on disk, in memory, or a part of a file that the calling map has open.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <system_error>

#include "host/files.h"
#include "maprun/run_records.h"

namespace weft::maprun {

struct OpenFile {
    enum class Place : uint8_t {
        Disk,
        Given,   ///< data of the caller
        Grown,   ///< data that the run makes
        Segment  ///< a part of a file that the calling map has open
    };

    Place place = Place::Disk;
    bool gathers = false;  ///< small pieces are written together
    bool atEnd = false;    ///< a read has found the end
    File file;
    uint64_t systemPosition = 0;  ///< where the system reads and writes next
    uint64_t position = 0;
    uint64_t burstStart = 0;  ///< positions of the engine count from here
    uint32_t burstBytes = 0;  ///< to be added to it once the burst is done
    bool isDone = false;      ///< in this burst
    uint64_t sizeBefore = 0;  ///< of an output card's file that grows
    RunCard* card = nullptr;

    std::string_view given;
    std::string* grown = nullptr;
    OpenFile* owner = nullptr;  ///< Segment: the file, where the part begins in it, and its length
    uint64_t start = 0, length = 0;
    std::string gathered;  ///< what belongs at `position`
    File passed;           ///< what a pipe has given up to `systemPosition`: rules look back at it

    uint64_t Size();
    /// Leaves the position alone.
    size_t ReadAt(uint64_t at, char* buffer, size_t size);
    /// Moves the system's position only when it stands elsewhere, so that pipes can be written too.
    bool Move();
    size_t ReadNow(char* buffer, size_t size);
    bool WriteNow(const void* data, size_t size);
    bool Flush();
    void CutTo(uint64_t size);
    std::error_code Error() const { return file.Error() ? file.Error() : passed.Error(); }
};

}  // namespace weft::maprun
