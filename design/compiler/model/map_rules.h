// Rules of maps: each fills one object of an output card.

#pragma once

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

struct MapRule {
    std::u16string object;  ///< its card last
    std::u16string text;    ///< with its "="
    uint16_t number = 0;    ///< in the map source
};

/// The object that a rule fills, in the tree of its card. The tree grows as far as the name leads.
struct RuleTarget {
    CardId card;
    ObjectNode* node;
};
/// Throws CompileError.
RuleTarget FindTarget(Compilation& compilation, uint16_t map, const std::u16string& name);

/// Puts the rule into the object tree of its card. Maps that it calls are added to the build. Throws CompileError.
void CompileMapRule(Compilation& compilation, uint16_t map, const MapRule& rule);

}  // namespace weft::compiler
