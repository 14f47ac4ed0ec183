// Which part of a document each type of a schema-backed tree stands for.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "formats/xml_type_info.h"
#include "xml/objects/type_model.h"

namespace weft::xml {

/// TypeRecord::documentType of the types of this library.
enum class SchemaKind : uint16_t {
    Document = 257,
    DocumentOfRoot = 258,
    Element = 259,
    Attribute = 260,
    CharacterData = 261,
    ComplexType = 262,
    SimpleContent = 263,
    ComplexContent = 264,
    Body = 269,
    Declaration = 270,
    Group = 288,
    GroupReference = 289,
    All = 290,
    Choice = 291,
    Sequence = 292,
    Floating = 293,
    Encoding = 294,
    Opaque = 295,
};

TypeFacts FactsOfSchema(const CompiledMap& map, uint16_t type);

/// As the run log names it; empty for a number that names nothing.
const char* NameOfKind(uint16_t number);

/// Reads <... schemaName="" namespace="" schemaType="" key="" mixed="true" ...>. What cannot be read keeps its default.
XmlTypeInfo ReadDescription(std::u16string_view document);

}  // namespace weft::xml
