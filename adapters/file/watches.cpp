#include "adapters/file/watches.h"

#include "host/paths.h"
#include "host/texts.h"
#include "host/wildcards.h"

namespace weft::fileadapter {

Watch::Watch(const TriggerEntry& entry)
    : number(entry.wWatch), card(entry.wCard), low(entry.dwLow), high(entry.dwHigh) {
    const PathParts parts = SplitPath(TextView(entry.lpszPattern));
    // Once, and never for the names that arrive in it.
    folder = JoinPath(ResolvePath(parts.folder.empty() ? std::string_view(".") : parts.folder), "");
    pattern = parts.Name();
}

bool MarksClash(const Watch& a, const Watch& b) {
    return a.folder == b.folder && (a.low != b.low || a.high != b.high) && DoPatternsMeet(a.pattern, b.pattern);
}

}  // namespace weft::fileadapter
