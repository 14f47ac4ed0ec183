// Which part of a document each type of an XML card stands for.
#pragma once

#include "formats/xml_constructs.h"
#include "xml/objects/object_reader.h"
#include "xml/objects/type_model.h"

namespace weft::xml {

/// How their documents are read.
inline constexpr ObjectForm kFormOfClasses{.values = ValueRules::Classic};

TypeFacts FactsOfClass(const CompiledMap& map, uint16_t type);

/// As the run log names it; empty for a number that names nothing.
const char* NameOfClass(uint16_t number);

}  // namespace weft::xml
