// What a rule names and which functions it has, before its steps are dealt out (step_owners.h).

#pragma once

#include <cstdint>
#include <vector>

#include "engine/rules/plan.h"

namespace weft::engine {

/// A reference: a path in the tree of all that the rule names.
struct NamedPath {
    RuleNode* node;
    uint16_t path;
    uint16_t series;            ///< of the expression that names it
    uint32_t branch = 0;        ///< where in that
    bool isMember = false;      ///< the function of the series goes through such objects
    bool asksPresence = false;  ///< it may be missing
    bool aboutErrors = false;
};

/// A function that hands out members.
struct SelectingFunction {
    RuleNode* node;
    uint16_t series;  ///< of the expression around it
    uint32_t branch;
    bool givesEach;  ///< that expression has a value for each member
    bool mayMiss;    ///< RuleSeries::Lead

    // Found by StepOwners.
    uint16_t path = RuleStep::kNone;    ///< what it selects; none for computed values
    uint16_t member = RuleStep::kNone;  ///< the last step on it that goes through several objects
    bool leads = false;
    /// The series whose steps stand on the same objects, from `shared` on: the function selects from those in turn.
    /// When they follow another one, `lead`, that is so as long as it has found any.
    uint16_t beside = RuleStep::kNone;
    uint16_t shared = RuleStep::kNone;
    const SelectingFunction* lead = nullptr;
};

/// CLONE where the expression around it has a value for each copy.
struct CopyingFunction {
    RuleNode* node;
    uint16_t series;
    uint32_t branch;
    bool mayMiss;
};

/// A part of an expression that IF or EITHER may leave out.
struct RuleBranch {
    uint32_t around = 0;  ///< another one; 0: it is always there
    RuleNode* node = nullptr;
    uint16_t series = 0;  ///< its own, if functions lead there
};

/// Whose series it is.
struct SeriesFunction {
    uint32_t branch = 0;
    const RuleNode* source = nullptr;  ///< the operand that names the objects; none for a branch
    bool isFold = false;               ///< it wants every value of that operand
};

struct RuleParts {
    std::vector<NamedPath> names;  // in the order of the rule, as all of them
    std::vector<SelectingFunction> selecting;
    std::vector<CopyingFunction> copying;
    std::vector<RuleBranch> branches = {{}};
    std::vector<SeriesFunction> series = {{}};
};

}  // namespace weft::engine
