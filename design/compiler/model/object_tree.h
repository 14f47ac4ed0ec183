// The objects of an output card that rules name, with their surroundings: below the card's type the components of each
// group that a rule looks into, or the partitions of a partitioned type.

#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "formats/record_ids.h"

namespace weft::compiler {

struct ObjectNode {
    TypeId type{};            ///< in the compiled map
    uint16_t component = 0;   ///< its position in the group around it, from 1; 0 for a card and for partitions
    uint16_t occurrence = 0;  ///< [n] of the object's name, or kBehindAll; 0: all that no other node has
    uint16_t rule = 0;        ///< Pool::Rules
    uint16_t ruleNumber = 0;  ///< in the map source
    ObjectNode* parent = nullptr;
    std::vector<std::unique_ptr<ObjectNode>> children;

    /// [LAST]: one more behind those of the other nodes.
    static constexpr uint16_t kBehindAll = UINT16_MAX;

    bool HasComponents() const { return !children.empty() && children.front()->component != 0; }

    ObjectNode& Add(TypeId childType, uint16_t childComponent, uint16_t childOccurrence = 0) {
        return Insert(children.size(), childType, childComponent, childOccurrence);
    }
    ObjectNode& Insert(size_t position, TypeId childType, uint16_t childComponent, uint16_t childOccurrence) {
        auto node = std::make_unique<ObjectNode>();
        node->type = childType;
        node->component = childComponent;
        node->occurrence = childOccurrence;
        node->parent = this;
        return **children.insert(children.begin() + static_cast<ptrdiff_t>(position), std::move(node));
    }
};

}  // namespace weft::compiler
