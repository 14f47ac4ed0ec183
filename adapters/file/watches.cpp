#include "adapters/file/watches.h"

#include "host/paths.h"
#include "host/texts.h"
#include "host/wildcards.h"

namespace weft::fileadapter {

std::string OutputNames::For(const std::string& name, std::string_view wildcard) {
    if (wildcard.empty()) return {};
    const auto now = std::chrono::steady_clock::now();
    auto& [own, owner] = *owners_.try_emplace(NameInUtf8(wildcard), Owner{name, now}).first;
    if (owner.name != name) return name;
    owner.told = now;
    return own;
}

void OutputNames::ForgetIf(const std::function<bool(const std::string& name)>& isGone) {
    constexpr std::chrono::seconds kOneDelivery(10);
    const auto before = std::chrono::steady_clock::now() - kOneDelivery;
    std::erase_if(owners_, [&](const auto& each) { return each.second.told < before && isGone(each.second.name); });
}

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
