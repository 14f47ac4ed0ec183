// Audit settings: which objects of a card the audit log tells about.
//
// A setting is a path with the card's name last: "Qty:Line:Order:OrdersIn". Its parts may say ANY in place of words, IN
// for any depth, "<>" for partitions and [n] for one occurrence, so that it can mean several objects.

#pragma once

#include <vector>

#include "design/compiler/model/compilation.h"
#include "formats/rule_code.h"

namespace weft::compiler {

struct AuditPart {
    std::string name;
    ObjectStep step;                               ///< without its type
    Opcode relation = Opcode::StructureComponent;  ///< to the part behind it
};

struct AuditSetting {
    std::string object;  ///< the path without its card
    std::string card;
    std::vector<AuditPart> parts;  ///< outermost first, without the card
};
/// Null for an occurrence above 65535 and for too many parts.
std::optional<AuditSetting> ReadAuditSetting(std::u16string_view text);

/// Every path below the card's type that the parts can mean, with the types of the tree.
std::vector<std::vector<ObjectStep>> FindAuditPaths(const SourceTree& tree, uint16_t cardType,
                                                    const std::vector<AuditPart>& parts);

/// False when the setting means nothing.
bool CompileAudit(Compilation& compilation, uint16_t map, const SourceAuditEx& audit);

}  // namespace weft::compiler
