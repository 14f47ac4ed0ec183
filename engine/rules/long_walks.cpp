#include "engine/rules/long_walks.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "engine/rules/frame.h"
#include "host/remarks.h"

namespace weft::engine {
namespace {

/// Some minutes' work. WEFT_LONG_WALK says another number for trials.
uint64_t Many() {
    static const char* const text = std::getenv("WEFT_LONG_WALK");
    return text ? std::strtoull(text, nullptr, 10) : 1'000'000'000;
}

/// The first objects of which the series has several, such as "Row:Staff"; empty without any.
std::string NameOf(const RuleFrame& frame, const RuleSeries::Members& members) {
    const CompiledMap& map = frame.run.map.file;
    const auto ranges = [&](const RuleSeries::Member& member) { return frame.Step(member.step).Ranges(); };
    const auto first = std::ranges::find_if(members, ranges);
    std::string name;
    for (uint16_t step = first == members.end() ? RuleStep::kNone : first->step; step != RuleStep::kNone;
         step = frame.Step(step).parent) {
        const RuleStep& part = frame.Step(step);
        if (part.relation != Relation::Card) {
            name += std::string(map.TypeName(part.type)) + ':';
        } else if (const Scope* const scope = frame.CurrentScope()) {
            const MapRecord& own = map.Maps()[scope->map];
            name += map.CardName((part.isInput ? own.Inputs() : own.Outputs())[part.position]);
        }
    }
    return name;
}

/// "the rule of Pay in map One goes through all of Row:Staff again for each Row".
std::string Describe(const RuleFrame& frame, uint16_t series) {
    const CompiledMap& map = frame.run.map.file;
    const Rule& rule = frame.CurrentRule();
    std::string text = "the rule of " + std::string(map.TypeName(frame.type));
    std::string others = NameOf(frame, rule.series[0].members);
    if (const Scope* const scope = frame.CurrentScope()) {
        text += " in map " + std::string(map.MapName(scope->map));
        const MapRecord& own = map.Maps()[scope->map];
        if (others.empty() && scope->depth != 0 && own.inputCount != 0)
            others = map.TypeName(map.Cards()[own.Inputs()[0]].type);
    }
    text += " goes through all of " + NameOf(frame, rule.series[series].members) + " again";
    return others.empty() ? text : text + " for each " + others;
}

}  // namespace

void LongWalks::Add(const RuleFrame& frame, uint16_t series, uint64_t members) {
    const std::lock_guard guard(lock_);
    uint64_t& all = members_[{frame.CurrentRule().id, series}];
    if (all >= Many() || series == 0) return;
    all += members;
    const bool isTold = all < Many() || TellDelay(Describe(frame, series) +
                                                  ": \"Large files\" in the guide shows forms that are quick");
    if (!isTold) all -= members;  // somebody may hear it next time
}

}  // namespace weft::engine
