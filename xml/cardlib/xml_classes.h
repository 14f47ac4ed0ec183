// Which part of a document each type of an XML card stands for.
#pragma once

#include <cstdint>

#include "xml/objects/type_model.h"

namespace weft::xml {

/// TypeRecord::documentType of the types of this library.
enum class XmlClass : uint16_t {
    NotXml = 0,
    Document = 2,
    Element = 3,
    Attribute = 4,
    CharacterData = 5,
    ComplexType = 6,
    SimpleContent = 7,
    ComplexContent = 8,
    NameSpace = 9,
    AttributeList = 10,
    Body = 13,
    Declaration = 14,
    DocumentType = 15,
    AttributeName = 23,
    Prolog = 24,
    Content = 26,
    MixedText = 29,
    Group = 32,
};

TypeFacts FactsOfClass(const CompiledMap& map, uint16_t type);

/// As the run log names it; empty for a number that names nothing.
const char* NameOfClass(uint16_t number);

}  // namespace weft::xml
