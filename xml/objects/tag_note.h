// What a document says at an element besides what the card's types hold: what the prefixes in its values stand for, and
// the attributes that an xsi:type or xsi:nil brings to an element whose type has none. The reader keeps it with the
// element's object, and a writer has it back when that object is copied.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "xml/parse/document_reader.h"

namespace weft::xml {

struct TagNote {
    struct Prefix {
        std::string prefix, nameSpace;
    };
    struct Attribute {
        std::string prefix, name, nameSpace, value;
    };
    std::vector<Prefix> prefixes;  ///< an empty one: that of names without a prefix
    std::vector<Attribute> attributes;

    /// Nothing is added twice.
    static void AddPrefix(std::string& note, std::u16string_view prefix, std::u16string_view nameSpace);
    static void AddAttribute(std::string& note, const Name& name, std::u16string_view value);
    static TagNote Read(std::string_view note);
};

/// What people would call a namespace: "xlink" for "http://www.w3.org/1999/xlink", "gml" for
/// "http://www.opengis.net/gml/3.2". Empty when it has no short word behind its host.
std::string PrefixFor(std::string_view nameSpace);

/// Calls `visit` with the place and the length of each name's prefix in a list of names, such as "p:a b". One without a
/// prefix has the length 0.
template <class Text, class Visit>
void ForEachName(const Text& names, Visit&& visit) {
    const auto isBlank = [](auto c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };
    for (size_t at = 0; at < names.size();) {
        if (isBlank(names[at])) {
            ++at;
            continue;
        }
        size_t end = at, colon = 0;
        for (; end < names.size() && !isBlank(names[end]); ++end)
            if (names[end] == ':' && colon == 0) colon = end;
        visit(at, colon == 0 ? 0 : colon - at);
        at = end;
    }
}

}  // namespace weft::xml
