/*
 * Packs what a tag says into one string and unpacks it again. An entry is a byte for its kind and
 * then its fields, each closed by kField: two for a prefix, four for an attribute. Read relies on
 * the order in which the Add functions write them. PrefixFor stands apart and derives a short
 * prefix from a namespace.
 */
#include "xml/objects/tag_note.h"

#include <algorithm>

#include "xml/parse/texts.h"

namespace weft::xml {
namespace {

// No document holds these characters.
constexpr char kField = '\x01', kPrefix = '\x02', kAttribute = '\x03';

}  // namespace

void TagNote::AddPrefix(std::string& note, std::u16string_view prefix, std::u16string_view nameSpace) {
    std::string entry(1, kPrefix);
    AppendUtf8(prefix, entry);
    entry += kField;
    AppendUtf8(nameSpace, entry);
    entry += kField;
    // The entry is searched with its kind byte and both field ends, so part of a longer one cannot
    // match. The same prefix with another namespace is a further entry.
    if (note.find(entry) == note.npos) note += entry;
}

void TagNote::AddAttribute(std::string& note, const Name& name, std::u16string_view value) {
    note += kAttribute;
    for (const std::u16string_view field : {name.prefix, name.local, name.nameSpace, value}) {
        AppendUtf8(field, note);
        note += kField;
    }
}

TagNote TagNote::Read(std::string_view note) {
    TagNote read;
    const auto field = [&] {
        // A field without its end mark runs to the end of the note, and fields after that come out
        // empty.
        const size_t end = std::min(note.find(kField), note.size());
        std::string text(note.substr(0, end));
        note.remove_prefix(std::min(end + 1, note.size()));
        return text;
    };
    while (!note.empty()) {
        const bool isAttribute = note[0] == kAttribute;
        note.remove_prefix(1);
        std::string first = field(), second = field();
        if (isAttribute) {
            std::string nameSpace = field(), value = field();
            read.attributes.push_back({std::move(first), std::move(second), std::move(nameSpace), std::move(value)});
        } else {
            read.prefixes.push_back({std::move(first), std::move(second)});
        }
    }
    return read;
}

std::string PrefixFor(std::string_view nameSpace) {
    constexpr size_t kLongest = 8;
    constexpr std::string_view kDividers = ":/#";
    const auto isLetter = [](char c) { return c >= 'a' && c <= 'z'; };
    if (const size_t host = nameSpace.find("://"); host != nameSpace.npos)
        nameSpace.remove_prefix(std::min(nameSpace.find('/', host + 3), nameSpace.size()));
    for (size_t divider; (divider = nameSpace.find_last_of(kDividers)) != nameSpace.npos;) {
        const std::string_view word = nameSpace.substr(divider + 1);
        if (!word.empty() && word.size() <= kLongest && !word.starts_with("xml") && std::ranges::all_of(word, isLetter))
            return std::string(word);
        nameSpace = nameSpace.substr(0, divider);
    }
    return {};
}

}  // namespace weft::xml
