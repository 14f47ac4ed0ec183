#include "engine/rules/step_owners.h"

#include <algorithm>
#include <numeric>

namespace weft::engine {

bool StepOwners::HangsOn(uint16_t path, uint16_t other) const {
    while (path != kNone && path != other) path = paths_[path].parent;
    return path != kNone;
}

/// The last step of which there may be several objects.
uint16_t StepOwners::MemberOf(uint16_t path) const {
    while (path != kNone && !paths_[path].Ranges()) path = paths_[path].parent;
    return path;
}

bool StepOwners::IsInBranch(uint16_t branch, uint16_t other) const {
    while (branch != 0 && branch != other) branch = branches_[branch].around;
    return branch == other;
}

bool StepOwners::IsInSeries(uint16_t series, uint16_t other) const {
    while (series != 0 && series != other) series = series_[series].parent;
    return series == other;
}

size_t StepOwners::DepthOf(uint16_t series) const {
    size_t depth = 0;
    for (; series != 0; series = series_[series].parent) ++depth;
    return depth;
}

void StepOwners::Find(std::vector<uint16_t> seriesBranches) {
    for (SelectingFunction& function : functions_) {
        function.member = MemberOf(function.path);
        const bool isCard = function.path == kNone || paths_[function.path].relation == Relation::Card;
        if (function.member == kNone && !isCard) function.member = function.path;
    }
    OpenBranches(seriesBranches);

    owned_.resize(series_.size());
    namedIn_.resize(paths_.size());
    for (const NamedPath& name : names_) owned_[name.series].names.push_back(&name);
    for (SelectingFunction& function : functions_) {
        owned_[function.series].functions.push_back(&function);
        if (function.node->code != Opcode::Clone) owned_[function.node->series].function = &function;
    }
    for (const RuleBranch& branch : branches_)
        if (branch.series != 0) owned_[branch.series].isBranch = true;
    std::vector<uint16_t> inwards(series_.size());
    std::iota(inwards.begin(), inwards.end(), uint16_t{0});
    std::ranges::stable_sort(inwards, {}, [this](uint16_t series) { return DepthOf(series); });
    for (const uint16_t series : inwards) {
        FindOwn(series);
        FindLeads(series);
    }
    for (SelectingFunction& function : functions_)
        if (function.member != kNone && function.node->code != Opcode::Clone) FindBeside(function);
}

/// A part that is left out asks for no members. Where a function leads there, the part goes through objects for itself;
/// but when the rest of the expression names the same ones, it stands on them anyway.
void StepOwners::OpenBranches(std::vector<uint16_t>& seriesBranches) {
    for (SelectingFunction& function : functions_) {
        if (!function.givesEach || function.branch == 0 || function.node->code == Opcode::Clone) continue;
        const bool standsAnyway = std::ranges::any_of(names_, [&](const NamedPath& name) {
            return name.series == function.series && function.member != kNone && HangsOn(name.path, function.member) &&
                   !IsInBranch(name.branch, function.branch);
        });
        RuleBranch& branch = branches_[function.branch];
        if (standsAnyway) function.beside = function.series;
        if (standsAnyway || branch.series != 0) continue;
        branch.series = static_cast<uint16_t>(series_.size());
        branch.node->branch = branch.series;
        series_.push_back({.parent = function.series});
        seriesBranches.push_back(branch.around);
    }
    const auto move = [this](uint16_t& series, uint16_t branch) {
        while (branch != 0 && branches_[branch].series == 0) branch = branches_[branch].around;
        if (branch != 0) series = branches_[branch].series;
    };
    for (NamedPath& name : names_) move(name.series, name.branch);
    for (SelectingFunction& function : functions_) move(function.series, function.branch);
    for (size_t i = 1; i < series_.size(); ++i) move(series_[i].parent, seriesBranches[i]);
    for (const RuleBranch& branch : branches_)
        if (branch.series != 0) series_[series_[branch.series].parent].branches.push_back(branch.series);
}

void StepOwners::FindOwn(uint16_t series) {
    Owned& own = owned_[series];
    std::vector<uint16_t> members;
    const auto add = [&members](uint16_t member) {
        if (member != kNone && std::ranges::find(members, member) == members.end()) members.push_back(member);
    };
    for (const NamedPath* name : own.names)
        if (name->isMember) add(MemberOf(name->path));
    for (const SelectingFunction* function : own.functions)
        if (function->givesEach && series != 0 && !own.isBranch) add(function->member);
    const std::vector<uint16_t> all = members;
    std::erase_if(members, [&](uint16_t step) {
        return std::ranges::any_of(all, [&](uint16_t other) { return other != step && HangsOn(other, step); });
    });

    // As long as one of them moves with the function alone, the others stay. So does what only expressions further out
    // name.
    const bool isLead = own.function && own.function->leads;
    std::vector<size_t> depths;
    for (const uint16_t member : members) {
        const uint16_t owner = FindOwner(member, series_[series].parent, isLead);
        if (owner == kNone) return;
        depths.push_back(DepthOf(owner));
    }
    for (size_t i = 0; i < members.size(); ++i)
        if (depths[i] == std::ranges::max(depths)) own.steps.push_back(members[i]);
}

bool StepOwners::IsOwn(uint16_t path, uint16_t series) const {
    return std::ranges::any_of(owned_[series].steps, [&](uint16_t step) { return HangsOn(path, step); });
}

/// The first one leads, and others that are about other objects go side by side with it.
void StepOwners::FindLeads(uint16_t series) {
    Owned& own = owned_[series];
    for (SelectingFunction* function : own.functions) {
        if (!function->givesEach || function->node->code == Opcode::Clone || function->beside != kNone) continue;
        if (series != 0 && !own.isBranch && function->member != kNone && !IsOwn(function->member, series))
            function->beside = FindOwner(function->member, series_[series].parent, false);
        function->leads = function->beside == kNone && !IsAboutOther(*function, own);
        if (!function->leads) continue;
        own.leads.push_back(function);
        if (own.isBranch && function->member != kNone) own.steps.push_back(function->member);
    }
    const auto name = [&](uint16_t path, bool follows) {
        for (; path != kNone; path = paths_[path].parent) namedIn_[path].push_back({series, follows});
    };
    for (const NamedPath* named : own.names) {
        const auto leads = [&](const SelectingFunction* lead) {
            return lead->member != kNone && HangsOn(named->path, lead->member);
        };
        name(named->path, std::ranges::any_of(own.leads, leads));
    }
    for (const SelectingFunction* lead : own.leads) name(lead->path, true);
}

/// Whether another one stands on its objects, or it asks about those of another one.
bool StepOwners::IsAboutOther(const SelectingFunction& function, const Owned& around) const {
    return std::ranges::any_of(around.leads, [&](const SelectingFunction* lead) {
        if (lead->member == kNone) return false;
        if (function.member != kNone && HangsOn(lead->member, function.member)) return true;
        return std::ranges::any_of(names_, [&](const NamedPath& name) {
            return HangsOn(name.path, lead->member) && IsInSeries(name.series, function.node->series);
        });
    });
}

void StepOwners::FindBeside(SelectingFunction& function) const {
    if (function.beside != kNone) return;
    const uint16_t owner = FindOwner(function.member, function.series, function.leads);
    if (owner == kNone) return;
    for (const SelectingFunction* lead : owned_[owner].leads) {
        if (lead->member == kNone || !HangsOn(lead->member, function.member)) continue;
        function.beside = owner;
        function.lead = lead;
        return;
    }
}

/// The outermost series that names the path, as far as the path is not a function's own.
uint16_t StepOwners::FindOwner(uint16_t path, uint16_t series, bool isSearch) const {
    uint16_t owner = kNone;
    while (true) {
        const auto isMeant = [&](const Naming& naming) {
            return naming.series == series && !(isSearch && naming.follows);
        };
        if (std::ranges::any_of(namedIn_[path], isMeant)) owner = series;
        if (series == 0 || IsOwn(path, series)) return owner;
        const SelectingFunction* const function = owned_[series].function;
        isSearch = function && function->leads;
        series = series_[series].parent;
    }
}

}  // namespace weft::engine
