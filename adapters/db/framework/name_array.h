// Names for callers that want an array of blocks, in a block.

#pragma once

#include <string>
#include <vector>

#include "adapters/db/database_adapter.h"
#include "host/blocks.h"

namespace weft::db {

inline int HandOut(const std::vector<std::string>& found, char*** names, int32_t* count) {
    if (found.empty()) return 0;
    auto** list = static_cast<char**>(BlockAlloc(found.size() * sizeof(char*)));
    if (!list) return DB_NO_MEMORY;
    for (size_t i = 0; i < found.size(); ++i) {
        list[i] = static_cast<char*>(Block::CopyOf(found[i].c_str(), found[i].size() + 1).Release());
    }
    *names = list;
    *count = int32_t(found.size());
    return 0;
}

}  // namespace weft::db
