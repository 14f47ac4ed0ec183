// References to objects in rules of maps: from the names that the parser gives to cards and types.

#pragma once

#include "design/compiler/model/compilation.h"
#include "formats/rule_code.h"

namespace weft::compiler {

/// The object that the rule fills, which "$" stands for.
struct RuleObject {
    uint16_t map = 0;
    CardId card{};
    const ObjectNode* node = nullptr;  ///< null when it is not known
};

/// A part of a path, outermost first, and how it hangs on the one before it.
struct PathPart {
    Opcode relation = Opcode::StructureComponent;
    std::u16string name;
};
/// The parts that a TYPE record of the parser covers.
std::vector<PathPart> ReadPath(ByteView parsed);

/// The card, then the types below the card's own. All are marked as used. Throws CompileError for a name that denotes
/// nothing.
std::vector<ObjectStep> ResolveReference(Compilation& compilation, const RuleObject& object,
                                         const std::vector<PathPart>& path);

}  // namespace weft::compiler
