// Names for callers that want blocks.

#pragma once

#include <string>
#include <vector>

#include "adapters/db/database_adapter.h"
#include "host/blocks.h"

namespace weft::db {

/// An array of blocks, in a block.
inline int HandOut(const std::vector<std::string>& found, char*** names, int32_t* count) {
    if (found.empty()) return 0;
    auto** list = static_cast<char**>(BlockAlloc(found.size() * sizeof(char*)));
    if (!list) return DB_NO_MEMORY;
    for (size_t i = 0; i < found.size(); ++i) {
        list[i] = static_cast<char*>(Block::CopyOf(found[i].c_str(), found[i].size() + 1).Release());
    }
    *names = list;
    *count = static_cast<int32_t>(found.size());
    return 0;
}

/// One block with all names, each with its zero, and an empty one behind the last.
inline char* ListBlock(const std::vector<std::string>& names) {
    std::string text;
    for (const std::string& name : names) text.append(name).append(1, '\0');
    return static_cast<char*>(Block::CopyOf(text.c_str(), text.size() + 1).Release());
}

}  // namespace weft::db
