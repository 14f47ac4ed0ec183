// Goes through the map that is to be compiled and all that its rules call, whatever map source they live in.

#pragma once

#include <string>

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

struct MapPassOptions {
    const volatile int32_t* cancel = nullptr;
    std::string* ruleList = nullptr;  ///< gets a line for every rule: map, output card, rule, place on the card
};

/// `path` is that of the source; empty when nobody knows it. Throws CompileError and PoolFull.
void CompileMaps(Compilation& compilation, MapSourceHandle source, std::u16string_view path, std::u16string_view map,
                 const MapPassOptions& options);

}  // namespace weft::compiler
