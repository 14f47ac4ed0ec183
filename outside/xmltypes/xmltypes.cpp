#include "outside/xmltypes/xmltypes.h"

namespace weft {

std::optional<XmlTypeAttributes> GetAttributeValues(std::string_view) {
    return std::nullopt;
}

}  // namespace weft
