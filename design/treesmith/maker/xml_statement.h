// What the XML statement of a type-tree script says of its type:
//
//     <ASCTYPE_XML>item,urn:trade,XML_ELEMENT,YES,NO,NO
//
// Fields at the end may be missing. A backslash makes the next character plain text.

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace weft {

struct XmlTypeAttributes {
    std::string firstName, secondName;
    std::string kind;  ///< for example XML_ELEMENT
    bool firstFlag = false, secondFlag = false, thirdFlag = false;
};

/// Null when the statement has nothing behind its keyword.
std::optional<XmlTypeAttributes> GetAttributeValues(std::string_view statement);

}  // namespace weft
