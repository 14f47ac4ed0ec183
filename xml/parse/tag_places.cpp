/*
 * Finds places in markup without parsing it in full: the document type in a prolog, the attributes
 * of a tag, and whether a prefix is in use. The templates Find and FindType work on indexes of
 * characters, and the public overloads turn these into byte offsets, which are the indexes
 * themselves for bytes and come from the offsets table for PlacedText. That table needs one entry
 * more than there are characters, since an extent may end behind the last one.
 */
#include "xml/parse/tag_places.h"

#include <algorithm>
#include <utility>

namespace weft::xml {

using namespace std::string_view_literals;

namespace {

template <class Char>
bool IsBlank(Char c) {
    return c == ' ' || c == '\t' || c == '\r' || c == '\n';
}

/// `placeOf` tells the byte at which a character begins.
template <class Text, class PlaceOf>
void Find(const Text& text, const PlaceOf& placeOf, std::vector<AttributePlace>& out) {
    const size_t size = text.size();
    size_t at = 0;
    const auto skip = [&](auto&& passes) {
        while (at < size && passes(text[at])) ++at;
    };
    const auto isNameEnd = [](auto c) { return IsBlank(c) || c == '=' || c == '/' || c == '>' || c == '?'; };
    const auto extent = [&](size_t begin, size_t end) { return Extent{placeOf(begin), placeOf(end)}; };

    out.clear();
    if (at < size && text[at] == '<') ++at;
    if (at < size && text[at] == '?') ++at;
    // Passes the element's name. In an end tag this stops at the slash at once, and no attributes
    // are found.
    skip([&](auto c) { return !isNameEnd(c); });
    for (;;) {
        skip([](auto c) { return IsBlank(c); });
        const size_t name = at;
        skip([&](auto c) { return !isNameEnd(c); });
        const size_t nameEnd = at;
        // An empty name means that the tag ends here, or that something other than an attribute
        // follows.
        if (nameEnd == name) return;
        skip([](auto c) { return IsBlank(c) || c == '='; });
        if (at >= size) return;
        const auto quote = text[at++];
        const size_t value = at;
        skip([&](auto c) { return c != quote; });
        // A value without its closing quote is left out; the attributes before it stay in the
        // list.
        if (at >= size) return;
        const size_t valueEnd = at++;
        // In <a b="c"> the whole is 3 to 8, the value 6 to 7 and the name 3 to 4, ends not
        // included.
        out.push_back({extent(name, at), extent(value, valueEnd), extent(name, nameEnd)});
    }
}

/// Comments, instructions and quoted texts may hold any markup.
template <class Text>
std::pair<size_t, size_t> FindType(const Text& text) {
    const auto startsWith = [&](size_t at, std::string_view what) {
        for (const char c : what)
            if (at >= text.size() || text[at++] != static_cast<typename Text::value_type>(c)) return false;
        return true;
    };
    const auto behind = [&](size_t at, std::string_view what) {
        while (at < text.size() && !startsWith(at, what)) ++at;
        return std::min(at + what.size(), text.size());
    };
    // While begin is the size of the text, no document type has begun, and quotes and ">" mean
    // nothing.
    size_t begin = text.size(), brackets = 0;
    for (size_t at = 0; at < text.size();) {
        if (startsWith(at, "<!--")) {
            at = behind(at, "-->");
        } else if (startsWith(at, "<?")) {
            at = behind(at, "?>");
        } else if (startsWith(at, "<!DOCTYPE")) {
            begin = at++;
        } else if (begin != text.size() && (text[at] == '"' || text[at] == '\'')) {
            const char quote[] = {static_cast<char>(text[at]), '\0'};
            at = behind(at + 1, quote);
        } else {
            // Declarations between the brackets have a ">" of their own, so the one that counts
            // comes at depth 0.
            if (text[at] == '[') ++brackets;
            if (text[at] == ']' && brackets > 0) --brackets;
            if (text[at++] == '>' && begin != text.size() && brackets == 0) return {begin, at};
        }
    }
    return {0, 0};
}

}  // namespace

Extent FindDocumentType(std::string_view prolog) {
    const auto [begin, end] = FindType(prolog);
    return {static_cast<uint32_t>(begin), static_cast<uint32_t>(end)};
}

Extent FindDocumentType(const PlacedText& prolog) {
    const auto [begin, end] = FindType(prolog.characters);
    // When there is none, both ends are the offset of the first character: an empty extent, though
    // not necessarily at 0.
    return {prolog.offsets[begin], prolog.offsets[end]};
}

void FindAttributes(std::string_view bytes, std::vector<AttributePlace>& out) {
    Find(
        bytes, [](size_t at) { return static_cast<uint32_t>(at); }, out);
}

void FindAttributes(const PlacedText& text, std::vector<AttributePlace>& out) {
    Find(
        text.characters, [&](size_t at) { return text.offsets[at]; }, out);
}

bool HoldsPrefix(std::u16string_view markup, std::u16string_view prefix) {
    const auto isNameEnd = [](char16_t c) { return u" \t\r\n/>"sv.find(c) != u" \t\r\n/>"sv.npos; };
    if (prefix.empty()) {
        // An empty prefix is in use when a start tag has a name without a colon. End tags,
        // comments and instructions do not count, nor does a name cut off by the end of the
        // markup.
        for (size_t at = 0; (at = markup.find(u'<', at)) != markup.npos;) {
            const size_t begin = ++at;
            while (at < markup.size() && !isNameEnd(markup[at]) && markup[at] != u':') ++at;
            if (at > begin && u"!?"sv.find(markup[begin]) == u"!?"sv.npos && at < markup.size() && markup[at] != u':')
                return true;
        }
        return false;
    }
    const std::u16string name = std::u16string(prefix) + u':';
    // The character in front must be one that can come before a name: "a:" counts in "<a:c>" and
    // in a quoted "a:c", but not in "<ba:c>".
    for (size_t at = 0; (at = markup.find(name, at)) != markup.npos; ++at)
        if (at != 0 && u"<>/ \t\r\n\"'"sv.find(markup[at - 1]) != markup.npos) return true;
    return false;
}

}  // namespace weft::xml
