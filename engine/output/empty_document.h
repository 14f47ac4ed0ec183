// Whether a document may stand without data: only its root element is there then. Private to this folder.

#pragma once

#include "engine/types/input_plan.h"
#include "formats/compiled_map_reader.h"

namespace weft::engine {

struct EmptyDocument {
    const InputType* root = nullptr;     ///< its element; null when the type has none that must be there
    const InputType* lacking = nullptr;  ///< the first part without which it is no document, an element if one is

    bool IsWhole() const { return root && !lacking; }
};

EmptyDocument LookForEmptyDocument(const CompiledMap& map, const InputType& card);

}  // namespace weft::engine
