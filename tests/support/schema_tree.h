// Type trees for XML schemas, made from the schema itself. They know elements, attributes, sequences, choices, groups
// of any order, named and recursive complex types, mixed and simple content, and wildcards; simple types are texts.
//
// The document's type is "Document". A complex type with a name has one type for all its elements. An attribute that is
// named as an element beside it has "_attribute" behind its name.

#pragma once

#include <string>

namespace weft::test {

/// Writes the tree for documents with this root element; the first one of the schema without a name. Empty, or why not.
std::string MakeSchemaTree(const std::string& schemaPath, const std::string& treePath);

}  // namespace weft::test
