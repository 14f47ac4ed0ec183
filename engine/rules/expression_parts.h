// Questions about all parts of an expression.

#pragma once

#include <vector>

#include "engine/rules/plan.h"

namespace weft::engine {

/// Whether some part of the expression is like that.
template <class Predicate>
bool HasPart(const RuleNode& expression, const Predicate& isLikeThat) {
    std::vector<const RuleNode*> left = {&expression};
    while (!left.empty()) {
        const RuleNode& node = *left.back();
        left.pop_back();
        if (isLikeThat(node)) return true;
        for (size_t i = 0; i < node.operandCount; ++i) left.push_back(&node.operands[i]);
    }
    return false;
}

}  // namespace weft::engine
