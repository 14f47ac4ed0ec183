// Who moves the objects that a rule names: the rule itself, or one of its functions.
//
//     Id:Order:In + COUNT(Order:In)                        the rule has an Order, and COUNT one of its own
//     Id:Order:In + SUM(Price:Line:Order:In)               SUM has the lines, in the order of the rule
//     EXTRACT(Order:In, ...) + Id:Order:In                 EXTRACT leads: the Order of the rule is the one that it
//     found
//
// A function goes through the last objects on its way of which there may be several. What lies above them stays where
// the expression around it stands, if that names it.

#pragma once

#include <cstdint>
#include <vector>

#include "engine/rules/plan.h"

namespace weft::engine {

/// What an expression names: a path in the tree of all that its rule names.
struct NamedPath {
    RuleNode* node;
    uint16_t path;
    uint16_t series;            ///< of the expression
    uint16_t branch = 0;        ///< where in it
    bool isMember = false;      ///< the function of the series goes through such objects
    bool asksPresence = false;  ///< it may be missing
    bool aboutErrors = false;
};

/// A function that hands out members, or CLONE.
struct SelectingFunction {
    RuleNode* node;
    uint16_t series;  ///< of the expression around it
    uint16_t branch;
    bool givesEach;                     ///< that expression has a value for each member
    bool mayMiss;                       ///< RuleSeries::Lead
    uint16_t path = RuleStep::kNone;    ///< what it selects; none for computed values
    uint16_t member = RuleStep::kNone;  ///< the last step on it that may have several objects, or else its last one
    bool leads = false;
    /// The series whose steps stand on such objects already: the function only tells of the one in turn. When another
    /// function leads there, that is so as long as it has found any.
    uint16_t beside = RuleStep::kNone;
    const SelectingFunction* lead = nullptr;
};

/// A part of an expression that IF or EITHER may leave out.
struct RuleBranch {
    uint16_t around;  ///< 0: it is always there
    RuleNode* node;
    uint16_t series = 0;  ///< its own, if functions lead there
};

class StepOwners {
  public:
    /// All of them belong to one rule, as they were found: `paths` are its steps, each only once.
    StepOwners(const std::vector<RuleStep>& paths, std::vector<RuleSeries>& series, std::vector<NamedPath>& names,
               std::vector<SelectingFunction>& functions, std::vector<RuleBranch>& branches)
        : paths_(paths), series_(series), names_(names), functions_(functions), branches_(branches) {}

    /// `seriesBranches`: where the function of each series stands.
    void Find(std::vector<uint16_t> seriesBranches);
    /// The series that moves the path for an expression of this one.
    uint16_t Of(uint16_t path, uint16_t series) const { return FindOwner(path, series, false); }

  private:
    static constexpr uint16_t kNone = UINT16_MAX;
    /// That an expression names a path. A function that leads does not see what follows it.
    struct Naming {
        uint16_t series;
        bool follows;
    };
    struct Owned {
        std::vector<const NamedPath*> names;
        std::vector<SelectingFunction*> functions;
        std::vector<const SelectingFunction*> leads;
        std::vector<uint16_t> steps;  ///< what hangs on them is gone through for this series alone
        const SelectingFunction* function = nullptr;
        bool isBranch = false;
    };

    bool HangsOn(uint16_t path, uint16_t other) const;
    uint16_t MemberOf(uint16_t path) const;
    bool IsInBranch(uint16_t branch, uint16_t other) const;
    bool IsInSeries(uint16_t series, uint16_t other) const;
    size_t DepthOf(uint16_t series) const;

    void OpenBranches(std::vector<uint16_t>& seriesBranches);
    void FindOwn(uint16_t series);
    bool IsOwn(uint16_t path, uint16_t series) const;
    void FindLeads(uint16_t series);
    bool IsAboutOther(const SelectingFunction& function, const Owned& around) const;
    void FindBeside(SelectingFunction& function) const;
    uint16_t FindOwner(uint16_t path, uint16_t series, bool isSearch) const;

    const std::vector<RuleStep>& paths_;
    std::vector<RuleSeries>& series_;
    std::vector<NamedPath>& names_;
    std::vector<SelectingFunction>& functions_;
    std::vector<RuleBranch>& branches_;
    std::vector<Owned> owned_;                  // by series
    std::vector<std::vector<Naming>> namedIn_;  // by path
};

}  // namespace weft::engine
