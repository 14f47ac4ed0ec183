/*
 * Decides which file names a watch takes and which text stands for the wildcards in the names of
 * its outputs. Match gives the part of a name that the wildcards took; OutputNames remembers which
 * file used such a part first, so that two files do not share it.
 */
#include "adapters/file/watches.h"

#include <algorithm>
#include <array>

#include "host/paths.h"
#include "host/texts.h"
#include "host/wildcards.h"

namespace weft::fileadapter {
namespace {

constexpr std::string_view kTemporary = ".tmp";
/// Of browsers and of clients for FTP and SSH. A pattern may want them.
constexpr std::array<std::string_view, 4> kUnfinished = {".part", ".filepart", ".crdownload", ".partial"};
/// What a Mac keeps beside a file on a share, and an office program beside an open one.
constexpr std::array<std::string_view, 2> kBeside = {"._", ".~lock."};

bool EndsWith(std::string_view name, std::string_view ending) {
    return name.size() >= ending.size() && EqualFolded(name.substr(name.size() - ending.size()), ending);
}

}  // namespace

std::string OutputNames::For(const std::string& name, std::string_view wildcard) {
    if (wildcard.empty()) return {};
    const auto now = std::chrono::steady_clock::now();
    // An owner that is there already stays: after "a.txt" has got "a", "a.TXT" finds another name
    // in the entry and gets its whole name. Only the owner renews the time.
    auto& [own, owner] = *owners_.try_emplace(NameInUtf8(wildcard), Owner{name, now}).first;
    if (owner.name != name) return name;
    owner.told = now;
    return own;
}

void OutputNames::ForgetIf(const std::function<bool(const std::string& name)>& isGone) {
    constexpr std::chrono::seconds kOneDelivery(10);
    const auto before = std::chrono::steady_clock::now() - kOneDelivery;
    // Both must hold: a file that is taken at once keeps its claim for 10 seconds, while others of
    // the same delivery may still arrive.
    std::erase_if(owners_, [&](const auto& each) { return each.second.told < before && isGone(each.second.name); });
}

Watch::Watch(const TriggerEntry& entry)
    : number(entry.wWatch), card(entry.wCard), low(entry.dwLow), high(entry.dwHigh), isTaken(entry.bTaken != 0) {
    const PathParts parts = SplitPath(TextView(entry.lpszPattern));
    // Once, and never for the names that arrive in it.
    folder = JoinPath(ResolvePath(parts.folder.empty() ? std::string_view(".") : parts.folder), "");
    pattern = parts.Name();
}

std::optional<std::string_view> Watch::Match(std::string_view name) const {
    const auto isUnfinished = [&](std::string_view ending) {
        return EndsWith(name, ending) && !EndsWith(pattern, ending);
    };
    const auto isBeside = [&](std::string_view front) {
        return name.starts_with(front) && !pattern.starts_with(front);
    };
    // Refused even when the pattern asks for it, unlike the endings below; a file called just
    // ".tmp" goes on to the pattern.
    if (name.size() > kTemporary.size() && EndsWith(name, kTemporary)) return std::nullopt;
    if (std::ranges::any_of(kUnfinished, isUnfinished) || std::ranges::any_of(kBeside, isBeside)) return std::nullopt;
    return MatchWildcards(pattern, name);
}

// "*.txt" and "a*" in one folder clash if their marks differ, as "a.txt" fits both.
bool MarksClash(const Watch& a, const Watch& b) {
    return a.folder == b.folder && (a.low != b.low || a.high != b.high) && DoPatternsMeet(a.pattern, b.pattern);
}

}  // namespace weft::fileadapter
