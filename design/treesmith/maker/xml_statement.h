// What the XML statement of a type-tree script says of its type:
//
//     <ASCTYPE_XML>item,urn:trade,XML_ELEMENT,YES,NO,NO
//
// Fields at the end may be missing. A backslash makes the next character plain text. The first flag is YES for mixed
// content, or the sum of 1 for that, 8 for an abstract type, 16 for one that may stand in the place of the type around
// it, and 32 for one that elements choose with xsi:type.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace weft {

struct XmlTypeAttributes {
    std::string firstName, secondName;
    std::string kind;  ///< for example XML_ELEMENT
    uint8_t flags = 0;
    bool secondFlag = false, thirdFlag = false;
};

/// Null when the statement has nothing behind its keyword.
std::optional<XmlTypeAttributes> GetAttributeValues(std::string_view statement);

}  // namespace weft
