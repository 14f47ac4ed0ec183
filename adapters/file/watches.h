// Patterns of files that are watched, by their folders.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/file/known_files.h"
#include "formats/triggers.h"

namespace weft::fileadapter {

struct Watch {
    explicit Watch(const TriggerEntry& entry);

    std::string folder, pattern;  ///< the folder with its last separator
    uint16_t number, card;
    uint32_t low, high;
    KnownFiles known;
};

/// Two watches of one folder that may take the same file must have the same marks: one of them would hold the file back
/// from the other.
bool MarksClash(const Watch& a, const Watch& b);

}  // namespace weft::fileadapter
