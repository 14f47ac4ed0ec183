// The XML schema of query files, qdq.xsd, carried by the library.

#pragma once

#include <string_view>

namespace weft::querycatalog {

extern const std::string_view kSchema;

}  // namespace weft::querycatalog
