// Files of the revisions 0 to 16, brought up to the present one while they are read.

#pragma once

#include "design/sourcestore/source.h"

namespace weft::sourcestore {

inline constexpr uint8_t kRevision = 17;

enum class FileFlag : uint8_t {
    Japanese = 0x04,  ///< the texts of an older file are Shift-JIS, else in the system code page
};

/// Gives the header of revision 0 its present form. Answers where the file goes on behind its header.
size_t AdoptHeader(std::array<uint8_t, kHeaderSize>& header);

/// Records that had fewer bytes, and what made of them the present ones.
struct RecordForms {
    size_t mapSize;
    MapRecord (*readMap)(ByteView bytes);
    size_t cardSize;
    CardRecord (*readCard)(ByteView bytes);
};
RecordForms FormsOf(uint8_t revision);

/// What else changed from revision to revision.
void Upgrade(MapSource& source, uint8_t revision, Flags<FileFlag> flags);

}  // namespace weft::sourcestore
