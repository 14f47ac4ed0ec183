#include "adapters/file/watches.h"

#include "host/paths.h"
#include "host/texts.h"

namespace weft::fileadapter {

Watch::Watch(const TriggerEntry& entry)
    : number(entry.wWatch), card(entry.wCard), low(entry.dwLow), high(entry.dwHigh) {
    const PathParts parts = SplitPath(TextView(entry.lpszPattern));
    // Once, and never for the names that arrive in it.
    folder = JoinPath(ResolvePath(parts.folder.empty() ? std::string_view(".") : parts.folder), "");
    pattern = parts.Name();
}

bool MarksClash(const Watch& a, const Watch& b) {
    return a.folder == b.folder && (a.low != b.low || a.high != b.high) && Overlap(a.pattern, b.pattern);
}

bool Overlap(std::string_view a, std::string_view b) {
    // fits[j]: some text fits what was read of `a` and the first j characters of `b`.
    std::vector<bool> fits(b.size() + 1);
    fits[0] = true;
    for (size_t j = 0; j < b.size() && b[j] == '*'; ++j) fits[j + 1] = true;
    for (const char wanted : a) {
        std::vector<bool> next(b.size() + 1);
        next[0] = wanted == '*' && fits[0];
        for (size_t j = 0; j < b.size(); ++j) {
            const bool isSame = wanted == '?' || b[j] == '?' || UpperAscii(wanted) == UpperAscii(b[j]);
            const bool isAny = wanted == '*' || b[j] == '*';
            next[j + 1] = isAny ? fits[j + 1] || next[j] : isSame && fits[j];
        }
        fits = std::move(next);
    }
    return fits[b.size()];
}

}  // namespace weft::fileadapter
