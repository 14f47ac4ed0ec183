// Who moves the objects that a rule names: the rule itself, or one of its functions.
//
//     Id:Order:In + COUNT(Order:In)                  the rule has an Order, and COUNT one of its own
//     Id:Order:In + SUM(Price:Line:Order:In)         SUM has the lines, in the order of the rule
//     EXTRACT(Order:In, ...) + Id:Order:In           EXTRACT leads: the Order of the rule is the one that it found
//
// A function goes through the last objects on its way of which there may be several. What lies above them stays where
// the expression around it stands, if that names it.

#pragma once

#include <cstdint>
#include <vector>

#include "engine/rules/rule_parts.h"

namespace weft::engine {

/// Opens a series inside another one and gives its number. Throws MapLoadError when there are too many.
uint16_t OpenSeries(std::vector<RuleSeries>& series, uint16_t parent);

class StepOwners {
  public:
    /// `paths`: the steps of all that the rule names, each only once.
    StepOwners(const std::vector<RuleStep>& paths, std::vector<RuleSeries>& series, RuleParts& parts)
        : paths_(paths), series_(series), parts_(parts) {}

    void Find();
    /// The series that moves the path for an expression of this one.
    uint16_t Of(uint16_t path, uint16_t series) const { return OwnerOf(path, series, false); }
    bool IsNamedIn(uint16_t path, uint16_t series) const;

  private:
    static constexpr uint16_t kNone = RuleStep::kNone;
    /// That an expression names a path. A function that leads does not see what follows it.
    struct Naming {
        uint16_t series;
        bool follows;
    };
    struct Owner {
        std::vector<NamedPath*> names;
        std::vector<SelectingFunction*> functions;
        std::vector<const SelectingFunction*> leads;
        std::vector<uint16_t> steps;  ///< what hangs on them is gone through for this series alone
        SelectingFunction* function = nullptr;
        bool isBranch = false;
    };

    bool HangsOn(uint16_t path, uint16_t other) const { return engine::HangsOn(paths_, path, other); }
    bool IsInBranch(uint32_t branch, uint32_t other) const;
    bool IsInSeries(uint16_t series, uint16_t other) const;
    size_t DepthOf(uint16_t series) const;

    bool StandsAnyway(const SelectingFunction& function) const;
    void OpenBranches();
    void FindSteps(uint16_t series);
    void FindLeads(uint16_t series);
    void OpenInner(uint16_t series);
    void FindNames(uint16_t series);
    bool Follows(const SelectingFunction& function, const SelectingFunction& other) const;
    bool MayLead(const SelectingFunction& function, const Owner& around) const;
    void FindBeside(SelectingFunction& function) const;
    bool Owns(uint16_t series, uint16_t path) const;
    uint16_t OwnerOf(uint16_t path, uint16_t series, bool isSearch) const;

    const std::vector<RuleStep>& paths_;
    std::vector<RuleSeries>& series_;
    RuleParts& parts_;
    std::vector<Owner> owners_;                 // by series
    std::vector<std::vector<Naming>> namedIn_;  // by path
};

}  // namespace weft::engine
