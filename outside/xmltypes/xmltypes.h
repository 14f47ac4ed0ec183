// What the XML statement of a type-tree script says of its type. Not there yet: every call fails.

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

/// Null when the statement cannot be read, which for now is always so.
std::optional<XmlTypeAttributes> GetAttributeValues(std::string_view statement);

}  // namespace weft
