// Characters that stand for themselves in markup, and the references that stand for the others.
#pragma once

#include <string>
#include <string_view>

namespace weft::xml {

/// Null for a character that stands for itself.
template <class Char>
const char* ReferenceTo(Char c, bool isAttribute) {
    switch (c) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        case '"':
            return "&quot;";
        case '\'':
            return "&apos;";
        case '\t':  // readers turn these into blanks when they stand in an attribute
            return isAttribute ? "&#9;" : nullptr;
        case '\n':
            return isAttribute ? "&#10;" : nullptr;
        case '\r':
            return "&#13;";  // readers turn a plain one into a line feed
        default:
            return nullptr;
    }
}

/// No document may hold it, not even as a reference.
inline bool IsForbidden(char16_t c) {
    return (c < ' ' && c != '\t' && c != '\n' && c != '\r') || c >= 0xFFFE;
}
inline bool IsForbidden(char c) {
    return IsForbidden(static_cast<char16_t>(static_cast<unsigned char>(c)));
}

/// False when a forbidden character stands there.
template <class Text>
bool Escape(const Text& text, bool isAttribute, Text& out) {
    for (const auto c : text) {
        if (IsForbidden(c)) return false;
        if (const char* reference = ReferenceTo(c, isAttribute)) {
            while (*reference) out += static_cast<typename Text::value_type>(*reference++);
        } else {
            out += c;
        }
    }
    return true;
}

/// ="value", as it follows the name of an attribute.
inline std::string InQuotes(std::string_view value) {
    std::string out = "=\"";
    Escape(std::string(value), true, out);
    return out + '"';
}

}  // namespace weft::xml
