#include "host/wildcards.h"

#include <vector>

#include "host/texts.h"

namespace weft {
namespace {

constexpr std::string_view kWildcards = "*?";

/// Bytes of the character that the text begins with.
size_t CharacterLength(std::string_view text) {
    size_t length = 1;
    while (length < text.size() && (static_cast<uint8_t>(text[length]) & 0xC0) == 0x80) ++length;
    return length;
}

bool Fits(std::string_view pattern, std::string_view name) {
    // Only the last "*" ever needs to take more: what stands before it is settled.
    size_t star = pattern.npos, starTook = 0;
    size_t at = 0, place = 0;
    while (place < name.size()) {
        const char wanted = at < pattern.size() ? pattern[at] : '\0';
        if (wanted == '*') {
            star = at++;
            starTook = place;
        } else if (at < pattern.size() && wanted == '?') {
            ++at;
            place += CharacterLength(name.substr(place));
        } else if (at < pattern.size() && LowerAscii(wanted) == LowerAscii(name[place])) {
            ++at;
            ++place;
        } else if (star != pattern.npos) {
            at = star + 1;
            starTook += CharacterLength(name.substr(starTook));
            place = starTook;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', at) == pattern.npos;
}

}  // namespace

bool HasWildcards(std::string_view pattern) {
    return pattern.find_first_of(kWildcards) != pattern.npos;
}

std::optional<std::string_view> MatchWildcards(std::string_view pattern, std::string_view name) {
    if (!Fits(pattern, name)) return std::nullopt;
    const size_t first = pattern.find_first_of(kWildcards);
    if (first == pattern.npos) return std::string_view();
    const size_t behindLast = pattern.size() - 1 - pattern.find_last_of(kWildcards);
    return name.substr(first, name.size() - first - behindLast);
}

bool DoPatternsMeet(std::string_view a, std::string_view b) {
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

}  // namespace weft
