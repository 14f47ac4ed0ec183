#include "engine/rules/series_plan.h"

#include <algorithm>
#include <span>

#include "engine/types/input_plan.h"

namespace weft::engine {
namespace {

class SeriesPlan {
  public:
    SeriesPlan(Rule& rule, const RuleParts& parts, const LoadedMap& map) : rule_(rule), parts_(parts), map_(map) {}

    void Fill() {
        AddFunctions();
        AddSteps();
        for (size_t i = 0; i < rule_.series.size(); ++i) {
            RuleSeries& series = rule_.series[i];
            series.givesEach = !series.leads.empty() || !series.copies.empty() || !series.branches.empty();
            FindNeeded(static_cast<uint16_t>(i));
        }
    }

  private:
    static constexpr uint16_t kNone = RuleStep::kNone;

    void AddFunctions();
    void AddSteps();
    bool IsOf(uint16_t series, uint16_t other) const;
    uint16_t NeededAbove(uint16_t step) const;
    bool IsPart(uint16_t step) const;
    uint16_t MemberOf(const RuleNode& source, uint16_t series) const;
    std::vector<uint16_t> NeededFor(uint16_t series) const;
    void FindNeeded(uint16_t series);

    Rule& rule_;
    const RuleParts& parts_;
    const LoadedMap& map_;
};

void SeriesPlan::AddFunctions() {
    for (const CopyingFunction& function : parts_.copying) {
        rule_.series[function.series].copies.push_back({rule_.copiesCount, function.mayMiss});
        function.node->selection = ++rule_.copiesCount;
    }
    const std::vector<RuleStep>& steps = rule_.steps;
    for (const SelectingFunction& function : parts_.selecting) {
        if (!function.leads) continue;
        const auto place = static_cast<uint16_t>(function.node->selection - 1);
        uint16_t around = function.series;  // the rule's parts have series of their own
        while (around != 0 && !parts_.series[around].source) around = rule_.series[around].parent;
        RuleSeries::Lead lead{function.node, place, function.mayMiss, around == 0, {}};
        uint16_t from = function.node->Source().step, to = function.node->step;
        for (; from != to; from = steps[from].parent, to = steps[to].parent) lead.way.push_back({from, to});
        rule_.series[function.series].leads.push_back(std::move(lead));
    }
}

void SeriesPlan::AddSteps() {
    const std::vector<RuleStep>& steps = rule_.steps;
    std::vector<uint16_t> behind(steps.size());  // the first step that does not hang on this one
    for (size_t i = steps.size(); i-- > 0;) {
        behind[i] = std::max(behind[i], static_cast<uint16_t>(i + 1));
        if (steps[i].parent != kNone) behind[steps[i].parent] = std::max(behind[steps[i].parent], behind[i]);
    }
    std::vector<bool> isLed(steps.size()), follows(steps.size());
    for (const RuleSeries& series : rule_.series)
        for (const RuleSeries::Lead& lead : series.leads)
            for (const RuleSeries::Led& led : lead.way) isLed[led.to] = true;
    for (size_t i = 0; i < steps.size(); ++i) {
        if (steps[i].relation == Relation::Card) continue;
        const uint16_t around = steps[i].parent;
        follows[i] = isLed[i] || (follows[around] && steps[around].series == steps[i].series);
        RuleSeries& series = rule_.series[steps[i].series];
        (follows[i] ? series.following : series.members)
            .push_back({.step = static_cast<uint16_t>(i), .end = 0, .isLed = isLed[i]});
    }
    const auto findEnds = [&](RuleSeries::Members& members) {
        for (RuleSeries::Member& member : members) {
            const auto isBehind = [&](const RuleSeries::Member& other) { return other.step >= behind[member.step]; };
            member.end = static_cast<uint16_t>(std::ranges::find_if(members, isBehind) - members.begin());
        }
    };
    for (RuleSeries& series : rule_.series) {
        findEnds(series.members);
        findEnds(series.following);
    }
}

/// The step itself, or the next one above it, without whose object there is nothing to speak of: it is one of several,
/// or of one kind of several.
uint16_t SeriesPlan::NeededAbove(uint16_t step) const {
    const std::vector<RuleStep>& steps = rule_.steps;
    const auto isKind = [&](uint16_t index) {
        if (steps[index].relation != Relation::Component || !map_.input)
            return steps[index].relation == Relation::Partition;
        const InputType& around = map_.input->Type(steps[steps[index].parent].type);
        return around.group && around.group->order == InputGroup::Order::Choice;
    };
    for (; step != kNone; step = steps[step].parent) {
        uint16_t one = step;
        while (!steps[one].Ranges() && isKind(one)) one = steps[one].parent;
        if (steps[one].Ranges()) return step;
    }
    return kNone;
}

/// Whether it belongs to the object around it though it may be missing there: a field, or a group that has to be there,
/// as a column of a line that ends before it. An optional group is an object of its own.
bool SeriesPlan::IsPart(uint16_t step) const {
    const TypeRecord& type = map_.file.Types()[rule_.steps[step].type];
    if (!type.IsGroup()) return true;
    const auto components = map_.file.ComponentsOf(map_.file.Types()[rule_.steps[rule_.steps[step].parent].type]);
    const auto component = std::ranges::find(components, rule_.steps[step].type, &ComponentRecord::type);
    return component != components.end() && component->minimum != 0;
}

/// The step on whose objects a function goes that selects or searches: what it names, or where that is a part of an
/// object, those objects. A part that is missing is a missing value, not a missing member.
uint16_t SeriesPlan::MemberOf(const RuleNode& source, uint16_t series) const {
    const auto isMoved = [&](uint16_t step) { return step != kNone && rule_.steps[step].series == series; };
    if (!isMoved(source.step)) return kNone;
    const uint16_t whole = IsPart(source.step) ? NeededAbove(source.step) : kNone;
    return isMoved(whole) ? whole : source.step;
}

/// Whether it is the other series, or one inside that is never left out.
bool SeriesPlan::IsOf(uint16_t series, uint16_t other) const {
    while (series != other && series != 0 && rule_.series[rule_.series[series].parent].inner == series)
        series = rule_.series[series].parent;
    return series == other;
}

/// What the operand of a function is about: the innermost objects that it names. Empty when there is a value without
/// any of them.
std::vector<uint16_t> SeriesPlan::NeededFor(uint16_t series) const {
    const std::vector<RuleStep>& steps = rule_.steps;
    struct Named {
        uint16_t step, member;
        bool asksPresence;
    };
    std::vector<Named> named;
    for (const NamedPath& name : parts_.names)
        if (IsOf(name.series, series))
            named.push_back({name.node->step, RangeAbove(steps, name.node->step), name.asksPresence});
    for (uint16_t inside = series; inside != 0; inside = rule_.series[inside].inner)
        for (const RuleSeries::Lead& lead : rule_.series[inside].leads)
            if (const uint16_t step = lead.function->step; step != kNone)
                named.push_back({step, RangeAbove(steps, step), false});

    std::vector<uint16_t> needed;
    for (const Named& one : named) {
        const auto isFurtherIn = [&](const Named& other) {
            return other.member != one.member && HangsOn(steps, other.member, one.member);
        };
        uint16_t step = NeededAbove(one.step);
        const bool moves = step != kNone && IsOf(steps[step].series, series);
        if (!moves || std::ranges::any_of(named, isFurtherIn)) continue;
        if (one.asksPresence && step == one.step) step = NeededAbove(steps[step].parent);
        if (step == kNone) return {};
        needed.push_back(step);
    }
    if (!needed.empty()) return needed;
    for (const Named& one : named) {  // of what occurs once, the object itself
        if (one.asksPresence || steps[one.step].relation == Relation::Card) return {};
        needed.push_back(one.step);
    }
    return needed;
}

void SeriesPlan::FindNeeded(uint16_t index) {
    RuleSeries& series = rule_.series[index];
    const SeriesFunction& function = parts_.series[index];
    if (!function.source) return;
    if (!function.isFold || function.source->isList) {
        const uint16_t member = MemberOf(function.source->Source(), index);
        if (member != kNone) series.needed = {member};
        return;
    }
    series.needed = NeededFor(index);
    if (!series.leads.empty()) return;
    for (RuleSeries::Member& member : series.members)
        member.isNeeded = std::ranges::find(series.needed, member.step) != series.needed.end();
    for (size_t i = 0; i < series.members.size(); ++i) {
        RuleSeries::Member& member = series.members[i];
        const auto inside = std::span(series.members).subspan(i + 1, member.end - i - 1);
        member.mayBeEmpty =
            rule_.steps[member.step].Ranges() && std::ranges::any_of(inside, &RuleSeries::Member::isNeeded);
        series.passesOver |= member.mayBeEmpty;
    }
}

}  // namespace

void FillSeries(Rule& rule, const RuleParts& parts, const LoadedMap& map) {
    SeriesPlan(rule, parts, map).Fill();
}

}  // namespace weft::engine
