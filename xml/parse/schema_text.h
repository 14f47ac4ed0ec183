// Schemas as the parser library bears them.
#pragma once

#include <string>
#include <string_view>

namespace weft::xml {

/// Says in another way what the library does not understand. A schema in UTF-16 becomes one in UTF-8.
void MendSchema(std::string& schema);

/// The schema of xml:lang and its like. Other schemas name it at an address of the network.
extern const std::string_view kSchemaOfXmlAttributes;

}  // namespace weft::xml
