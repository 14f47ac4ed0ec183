// Which part of a document each type of a schema-backed tree stands for.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "formats/xml_constructs.h"
#include "formats/xml_type_info.h"
#include "xml/objects/type_model.h"

namespace weft::xml {

TypeFacts FactsOfSchema(const CompiledMap& map, uint16_t type);

/// As the run log names it; empty for a number that names nothing.
const char* NameOfKind(uint16_t number);

/// Reads <... schemaName="" namespace="" schemaType="" key="" mixed="true" ...>. What cannot be read keeps its default.
XmlTypeInfo ReadDescription(std::u16string_view document);

}  // namespace weft::xml
