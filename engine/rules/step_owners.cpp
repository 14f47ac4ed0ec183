#include "engine/rules/step_owners.h"

#include <algorithm>

namespace weft::engine {

uint16_t OpenSeries(std::vector<RuleSeries>& series, uint16_t parent) {
    if (series.size() > UINT16_MAX) throw MapLoadError(kMapReadMapFailed, "a damaged rule");
    series.push_back({.parent = parent});
    return static_cast<uint16_t>(series.size() - 1);
}

bool StepOwners::IsInBranch(uint32_t branch, uint32_t other) const {
    while (branch != 0 && branch != other) branch = parts_.branches[branch].around;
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

void StepOwners::Find() {
    for (SelectingFunction& function : parts_.selecting) {
        const RuleNode& source = function.node->Source();
        if (source.kind != NodeKind::Reference) continue;
        function.path = source.step;
        function.member = RangeAbove(paths_, function.path);
    }
    OpenBranches();

    owners_.resize(series_.size());
    namedIn_.resize(paths_.size());
    for (NamedPath& name : parts_.names) owners_[name.series].names.push_back(&name);
    for (const RuleBranch& branch : parts_.branches) owners_[branch.series].isBranch = branch.series != 0;
    for (SelectingFunction& function : parts_.selecting) {
        owners_[function.series].functions.push_back(&function);
        owners_[function.node->series].function = &function;
    }
    std::vector<uint16_t> inwards = {0};
    for (size_t i = 0; i < inwards.size(); ++i) {
        const uint16_t series = inwards[i];
        if (owners_[series].function) FindBeside(*owners_[series].function);
        FindSteps(series);
        FindLeads(series);
        OpenInner(series);
        FindNames(series);
        for (uint16_t inside = 1; inside < series_.size(); ++inside)
            if (series_[inside].parent == series) inwards.push_back(inside);
    }
}

/// Whether the expression around the function stands on its objects whatever becomes of the part where it is: others
/// name them outside of that part, or functions there go through what is in them.
bool StepOwners::StandsAnyway(const SelectingFunction& function) const {
    bool isNamedInside = false, isSeenOutside = false;
    for (const NamedPath& name : parts_.names) {
        if (function.member == kNone || !HangsOn(name.path, function.member)) continue;
        if (name.series == function.series) {
            if (!IsInBranch(name.branch, function.branch)) return true;
            isNamedInside = true;
        } else if (IsInSeries(name.series, function.series) && RangeAbove(paths_, name.path) != function.member) {
            uint16_t series = name.series;
            while (series_[series].parent != function.series) series = series_[series].parent;
            isSeenOutside |= !IsInBranch(parts_.series[series].branch, function.branch);
        }
    }
    return isNamedInside && isSeenOutside;
}

/// A part that is left out asks for no members. Where a function leads there, the part goes through its objects for
/// itself.
void StepOwners::OpenBranches() {
    std::vector<const SelectingFunction*> leading;
    const size_t count = series_.size();
    for (SelectingFunction& function : parts_.selecting) {
        if (!function.givesEach || function.branch == 0) continue;
        if (StandsAnyway(function)) {
            function.beside = function.series;
            continue;
        }
        leading.push_back(&function);
        RuleBranch& branch = parts_.branches[function.branch];
        if (branch.series != 0) continue;
        branch.series = OpenSeries(series_, function.series);
        branch.node->branch = branch.series;
        parts_.series.push_back({.branch = branch.around});
    }
    if (series_.size() == count) return;

    const auto move = [this](uint16_t& series, uint32_t branch, const auto& isOf) {
        while (branch != 0 && !(parts_.branches[branch].series != 0 && isOf(branch)))
            branch = parts_.branches[branch].around;
        if (branch != 0) series = parts_.branches[branch].series;
    };
    for (NamedPath& name : parts_.names) {
        move(name.series, name.branch, [&](uint32_t branch) {
            return std::ranges::any_of(leading, [&](const SelectingFunction* function) {
                return function->branch == branch && function->member != kNone && HangsOn(name.path, function->member);
            });
        });
    }
    const auto isAll = [](uint32_t) { return true; };
    for (SelectingFunction& function : parts_.selecting) move(function.series, function.branch, isAll);
    for (CopyingFunction& function : parts_.copying) move(function.series, function.branch, isAll);
    for (size_t i = 1; i < series_.size(); ++i) move(series_[i].parent, parts_.series[i].branch, isAll);
    for (const RuleBranch& branch : parts_.branches)
        if (branch.series != 0) series_[series_[branch.series].parent].branches.push_back(branch.series);
}

/// What a function goes through for itself: the innermost objects that its operand names. As long as one of them moves
/// with the function alone, the others stay, and so does what only expressions further out name.
void StepOwners::FindSteps(uint16_t series) {
    Owner& own = owners_[series];
    if (own.function && own.function->lead) {
        own.steps.push_back(own.function->shared);
        return;
    }
    std::vector<uint16_t> all;
    const auto add = [&all](uint16_t member) {
        if (member != kNone && std::ranges::find(all, member) == all.end()) all.push_back(member);
    };
    for (const NamedPath* name : own.names)
        if (name->isMember) add(RangeAbove(paths_, name->path));
    for (const SelectingFunction* function : own.functions)
        if (function->givesEach && parts_.series[series].isFold) add(function->member);

    std::vector<std::pair<uint16_t, size_t>> found;  // with the depth of who else moves them
    for (const uint16_t member : all) {
        const auto isFurtherIn = [&](uint16_t other) { return other != member && HangsOn(other, member); };
        if (std::ranges::any_of(all, isFurtherIn)) continue;
        const uint16_t other = OwnerOf(member, series_[series].parent, own.function && own.function->leads);
        if (other == kNone) return;
        found.emplace_back(member, DepthOf(other));
    }
    for (const auto& [member, depth] : found)
        if (std::ranges::all_of(found, [&](const auto& other) { return other.second <= depth; }))
            own.steps.push_back(member);
}

void StepOwners::FindLeads(uint16_t series) {
    Owner& own = owners_[series];
    for (SelectingFunction* function : own.functions) {
        const bool staysAround = function->givesEach && function->beside == kNone && parts_.series[series].isFold &&
                                 function->member != kNone && !Owns(series, function->member);
        if (staysAround) function->beside = OwnerOf(function->member, series_[series].parent, false);
    }
    for (SelectingFunction* function : own.functions) {
        function->leads = function->givesEach && function->beside == kNone && MayLead(*function, own);
        if (!function->leads) continue;
        own.leads.push_back(function);
        if (own.isBranch && function->member != kNone) own.steps.push_back(function->member);
    }
}

/// Whether the function selects from what the other one stands on, or asks about that from elsewhere.
bool StepOwners::Follows(const SelectingFunction& function, const SelectingFunction& other) const {
    if (other.member == kNone) return false;
    if (function.member != kNone && HangsOn(other.member, function.member)) return true;
    uint16_t outermost = other.member;
    for (uint16_t step = outermost; step != kNone; step = RangeAbove(paths_, paths_[step].parent)) outermost = step;
    const bool isNear = function.member != kNone && HangsOn(function.member, outermost);
    const uint16_t asked = isNear ? other.member : outermost;
    return std::ranges::any_of(parts_.names, [&](const NamedPath& name) {
        return HangsOn(name.path, asked) && IsInSeries(name.series, function.node->series);
    });
}

/// The first one does, and others that are about other objects go side by side with it. One that follows another does
/// not, wherever it stands; of two that follow each other the first one leads.
bool StepOwners::MayLead(const SelectingFunction& function, const Owner& around) const {
    const auto isBehind = [&](const SelectingFunction* other) { return Follows(function, *other); };
    const auto asksAbout = [&](const SelectingFunction* other) {
        return other->givesEach && other->beside == kNone && isBehind(other) && !Follows(*other, function);
    };
    return std::ranges::none_of(around.leads, isBehind) && std::ranges::none_of(around.functions, asksAbout);
}

/// Functions that follow those that lead are asked anew with each of their members, and hand out theirs: they lead in a
/// series of their own, with all that is not about the outer ones alone.
void StepOwners::OpenInner(uint16_t series) {
    const std::vector<const SelectingFunction*> leads = owners_[series].leads;
    const auto isInner = [&](const SelectingFunction* function) {
        return function->givesEach && !function->leads && function->beside == kNone &&
               std::ranges::none_of(leads, [&](const SelectingFunction* lead) {
                   return function->member != kNone && HangsOn(lead->member, function->member);
               });
    };
    if (leads.empty() || std::ranges::none_of(owners_[series].functions, isInner)) return;

    const uint16_t inner = OpenSeries(series_, series);
    series_[series].inner = inner;
    parts_.series.push_back({});
    owners_.emplace_back();
    Owner &outside = owners_[series], &inside = owners_[inner];
    std::erase_if(outside.names, [&](NamedPath* name) {
        const bool follows = std::ranges::any_of(outside.functions, [&](const SelectingFunction* function) {
            return isInner(function) && function->member != kNone && HangsOn(name->path, function->member);
        });
        if (follows) inside.names.push_back(name);
        return follows;
    });
    for (NamedPath* name : inside.names) name->series = inner;
    std::vector<uint16_t> stay = {inner};
    std::erase_if(outside.functions, [&](SelectingFunction* function) {
        const bool follows = isInner(function) || !function->givesEach;
        if (follows) {
            inside.functions.push_back(function);
        } else {
            stay.push_back(function->node->series);
        }
        return follows;
    });
    for (SelectingFunction* function : inside.functions) function->series = inner;
    for (uint16_t other = 1; other < series_.size(); ++other)
        if (series_[other].parent == series && std::ranges::find(stay, other) == stay.end())
            series_[other].parent = inner;
    std::swap(series_[series].branches, series_[inner].branches);
    series_[series].branches.push_back(inner);
}

void StepOwners::FindNames(uint16_t series) {
    const Owner& own = owners_[series];
    const auto add = [&](uint16_t path, bool follows) {
        for (; path != kNone; path = paths_[path].parent) namedIn_[path].push_back({series, follows});
    };
    for (const NamedPath* name : own.names) {
        add(name->path, std::ranges::any_of(own.leads, [&](const SelectingFunction* lead) {
                return lead->member != kNone && HangsOn(name->path, lead->member);
            }));
    }
    for (const SelectingFunction* lead : own.leads)
        if (lead->member != kNone) add(lead->path, true);
    for (const SelectingFunction* function : own.functions)  // what occurs once is there for all
        if (function->member == kNone && function->path != kNone) add(function->path, false);
}

/// Beside a function that leads, another one selects from what that stands on. When that has found nothing, it selects
/// as if it were alone, and so does one that leads in a part for this case, as of EITHER.
void StepOwners::FindBeside(SelectingFunction& function) const {
    function.shared = function.member;
    if (function.beside != kNone || (function.leads && !owners_[function.series].isBranch)) return;
    const uint16_t around = function.leads ? series_[function.series].parent : function.series;
    const auto isLed = [&](uint16_t step, uint16_t owner) {
        const auto isFree = [&](const Naming& naming) { return naming.series == owner && !naming.follows; };
        return paths_[step].relation != Relation::Card && OwnerOf(step, around, false) == owner &&
               std::ranges::none_of(namedIn_[step], isFree);
    };
    for (uint16_t step = function.member; step != kNone && !function.lead; step = paths_[step].parent) {
        const uint16_t owner = OwnerOf(step, around, false);
        if (owner == kNone || (step != function.member && !isLed(step, owner))) continue;
        for (const SelectingFunction* lead : owners_[owner].leads) {
            if (lead->member == kNone || !HangsOn(lead->member, step)) continue;
            function.beside = owner;
            function.lead = lead;
            function.shared = step;
        }
    }
    while (function.lead && isLed(paths_[function.shared].parent, function.beside))
        function.shared = paths_[function.shared].parent;
}

bool StepOwners::IsNamedIn(uint16_t path, uint16_t series) const {
    return std::ranges::find(namedIn_[path], series, &Naming::series) != namedIn_[path].end();
}

bool StepOwners::Owns(uint16_t series, uint16_t path) const {
    return std::ranges::any_of(owners_[series].steps, [&](uint16_t step) { return HangsOn(path, step); });
}

/// The outermost series that names the path, as far as the path is not a function's own; kNone when nobody does.
/// `isSearch`: for a function that leads in the first one.
uint16_t StepOwners::OwnerOf(uint16_t path, uint16_t series, bool isSearch) const {
    uint16_t owner = kNone;
    while (true) {
        const auto isMeant = [&](const Naming& naming) {
            return naming.series == series && !(isSearch && naming.follows);
        };
        if (std::ranges::any_of(namedIn_[path], isMeant)) owner = series;
        if (series == 0 || Owns(series, path)) return owner;
        const SelectingFunction* const function = owners_[series].function;
        isSearch = function && function->leads;
        series = series_[series].parent;
    }
}

}  // namespace weft::engine
