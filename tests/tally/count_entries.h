#pragma once

#include "resources/tally/layout.h"
#include "resources/tally/tally.h"

namespace weft {

/// Other tests may share the table at the same time: only the entries of some processes.
template <class Condition>
int CountEntries(const TallyDump& dump, Condition condition) {
    const auto& head = *static_cast<const tally::Header*>(dump.header);
    const auto* entries = static_cast<const tally::Entry*>(dump.entries);
    int count = 0;
    for (int32_t index = head.entries.first; index != tally::kNone; index = entries[index].next)
        count += condition(entries[index].process);
    return count;
}

}  // namespace weft
