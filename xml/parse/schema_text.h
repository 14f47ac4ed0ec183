// Schemas as the parser library bears them.
#pragma once

#include <string>
#include <string_view>

namespace weft::xml {

/// A restriction of simple content may be empty. The installed library ends the process over one whose base has mixed
/// content; with a pattern that allows everything it reports the error there, and other schemas mean the same.
void CompleteRestrictions(std::string& schema);

/// The schema of xml:lang and its like. Other schemas name it at an address of the network.
extern const std::string_view kSchemaOfXmlAttributes;

}  // namespace weft::xml
