// Rules and remarks are two texts in one entry of a pool, each behind its length. Some writers count the zero at the
// end of each text, some write none.

#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "host/bytes.h"

namespace weft::sourcestore {

struct TextPair {
    std::string_view first, second;  ///< with a zero that is counted
};

/// Lengths that lead out of the entry are cut.
inline TextPair ReadPair(std::string_view entry) {
    TextPair pair;
    for (std::string_view* text : {&pair.first, &pair.second}) {
        if (entry.size() < 2) break;
        *text = entry.substr(2, LoadLe16(entry.data()));
        entry.remove_prefix(2 + text->size());
    }
    return pair;
}

/// Empty when a text is too long for its length.
inline std::string WritePair(std::string_view first, std::string_view second) {
    std::string entry;
    for (std::string_view text : {first, second}) {
        if (text.size() > 0xFFFF) return {};
        AppendLe(entry, static_cast<uint16_t>(text.size()));
        entry += text;
    }
    return entry;
}

}  // namespace weft::sourcestore
