/*
 * Matches names against patterns with "*" and "?" and tells which part of the name the wildcards
 * took. A plain pattern is compared as it stands, without regard to ASCII case; otherwise both
 * sides are first composed and folded, and the positions are then searched in the name as given.
 * DoPatternsMeet compares two patterns instead.
 */
#include "host/wildcards.h"

#include <string>
#include <vector>

#include "host/spellings.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr std::string_view kWildcards = "*?";

/// Bytes of the character that the text begins with.
size_t CharacterLength(std::string_view text) {
    // At least 1, so that a stray continuation byte cannot hold up a loop.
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
            // The last star takes one character more and the rest is tried again: for "order*.dat"
            // and "Order-17.DAT" it grows over "-17" until the dots meet at place 8.
            at = star + 1;
            starTook += CharacterLength(name.substr(starTook));
            place = starTook;
        } else {
            return false;
        }
    }
    // The name is used up; what is left of the pattern may only be stars.
    return pattern.find_first_not_of('*', at) == pattern.npos;
}

std::string Spelled(std::string_view name) {
    return ToUtf8(Folded(Composed(name)));
}

/// Where a name that begins with some spelling of the text goes on.
size_t EndOf(std::string_view text, std::string_view name) {
    // Folding can change lengths, so positions in the spelled text do not count in the name; its
    // own beginnings are tried, shortest first.
    const std::string wanted = Spelled(text);
    size_t end = 0;
    while (end < name.size() && Spelled(name.substr(0, end)) != wanted) end += CharacterLength(name.substr(end));
    return end;
}

/// Where some spelling of the text begins that the name ends with.
size_t BeginOf(std::string_view text, std::string_view name) {
    const std::string wanted = Spelled(text);
    size_t begin = 0;
    while (begin < name.size() && Spelled(name.substr(begin)) != wanted) begin += CharacterLength(name.substr(begin));
    return begin;
}

}  // namespace

bool HasWildcards(std::string_view pattern) {
    return pattern.find_first_of(kWildcards) != pattern.npos;
}

std::optional<std::string_view> MatchWildcards(std::string_view pattern, std::string_view name) {
    const bool isPlain = IsPlainName(pattern);
    if (isPlain ? !Fits(pattern, name) : !Fits(Spelled(pattern), Spelled(name))) return std::nullopt;
    const size_t first = pattern.find_first_of(kWildcards);
    if (first == pattern.npos) return std::string_view();
    const std::string_view behindLast = pattern.substr(pattern.find_last_of(kWildcards) + 1);
    const size_t begin = isPlain ? first : EndOf(pattern.substr(0, first), name);
    // For the plain "order*.dat" and "Order-17.DAT" the part runs from 5 to 12 - 4 = 8. The result
    // points into `name`, which must outlive it.
    const size_t end = isPlain ? name.size() - behindLast.size() : BeginOf(behindLast, name);
    return name.substr(begin, end - begin);
}

bool DoPatternsMeet(std::string_view first, std::string_view second) {
    const std::u16string a = Folded(Composed(first)), b = Folded(Composed(second));
    // fits[j]: some text fits what was read of `a` and the first j characters of `b`.
    std::vector<bool> fits(b.size() + 1);
    fits[0] = true;
    for (size_t j = 0; j < b.size() && b[j] == u'*'; ++j) fits[j + 1] = true;
    for (const char16_t wanted : a) {
        std::vector<bool> next(b.size() + 1);
        next[0] = wanted == u'*' && fits[0];
        for (size_t j = 0; j < b.size(); ++j) {
            const bool isSame = wanted == u'?' || b[j] == u'?' || wanted == b[j];
            const bool isAny = wanted == u'*' || b[j] == u'*';
            // A star takes nothing or one character more. For "a*" and "*b" the rows are 110, 010
            // and 011; the last 1 says that they meet.
            next[j + 1] = isAny ? fits[j + 1] || next[j] : isSame && fits[j];
        }
        fits = std::move(next);
    }
    return fits[b.size()];
}

}  // namespace weft
