#include "formats/sealed_paths.h"

#include <algorithm>

#include "formats/adapters.h"
#include "formats/sealed_values.h"
#include "host/paths.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr std::string_view kSeparators = "/\\";

/// The same text with something harmless in place of the values.
std::string WithoutValues(std::string_view sealed) {
    return Opened(sealed, [](const std::string& value, auto) { return std::string(value.size(), 'x'); });
}

/// Also as URLs may have it.
bool IsUp(std::string_view part) {
    constexpr std::string_view kSpellings[] = {"..", ".%2E", "%2E.", "%2E%2E"};
    return std::ranges::any_of(kSpellings, [part](std::string_view spelling) { return EqualFolded(part, spelling); });
}

/// Whether a value makes ".." of a part of the path.
bool LeadsUp(std::string_view path, std::string_view withoutValues) {
    for (size_t begin = 0, end; begin < path.size(); begin = end + 1) {
        end = std::min(path.find_first_of(kSeparators, begin), path.size());
        const std::string_view part = path.substr(begin, end - begin);
        if (IsUp(part) && withoutValues.substr(begin, end - begin) != part) return true;
    }
    return false;
}

}  // namespace

std::optional<std::string> OpenPath(std::string_view sealed, bool isOfOption) {
    const size_t first = SealedBeginning(sealed);
    const bool isWhole = first == sealed.size();
    const auto isSeparator = [&](char c) { return kSeparators.find(c) != kSeparators.npos; };
    // Behind a folder stands a name, not only an extension: "/etc/" + ".txt" was meant to be a name itself.
    const auto isFolder = [&] {
        return isSeparator(sealed[first]) ||
               (isSeparator(Opened(sealed.substr(0, first)).back()) && sealed[first] != '.');
    };
    const bool isFree = first != 0 && (isWhole ? isOfOption : isFolder());
    const std::string text = isFree ? WithOpenBeginning(sealed) : std::string(sealed);
    const std::string own = WithoutValues(text);
    std::string path = Opened(text);
    if (path == own) return path;
    if (path.find('\0') != path.npos || (IsAbsolutePath(path) && !IsAbsolutePath(own))) return std::nullopt;
    return LeadsUp(path, own) ? std::nullopt : std::optional(path);
}

std::string WhyNoPath(std::string_view path) {
    return Opened(path) + ": a value in it leads out of its folder";
}

std::string LeadingOut(std::string_view command) {
    constexpr std::string_view kScheme = "://", kBetweenPaths = " \t\r\n'\"=?&,;|<>()";
    const std::string whole = Opened(command), own = WithoutValues(command);
    for (size_t begin = 0, end; begin < own.size(); begin = end + 1) {
        end = std::min(own.find_first_of(kBetweenPaths, begin), own.size());
        const std::string_view word = std::string_view(whole).substr(begin, end - begin);
        const std::string_view ownWord = std::string_view(own).substr(begin, end - begin);
        const size_t scheme = ownWord.find(kScheme);
        const size_t folder = ownWord.find('/', scheme == ownWord.npos ? 0 : scheme + kScheme.size());
        if (folder != ownWord.npos && LeadsUp(word.substr(folder), ownWord.substr(folder)))
            return GetAdptMaskedCmd(word);
    }
    return {};
}

}  // namespace weft
