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

/// Such as "Row:Staff".
std::string NameOf(const RuleFrame& frame, uint16_t step) {
    const CompiledMap& map = frame.run.map.file;
    std::string name;
    for (; step != RuleStep::kNone; step = frame.Step(step).parent) {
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
    const std::vector<uint16_t> steps = frame.CurrentRule().OuterSteps(series), own = frame.CurrentRule().OuterSteps(0);
    std::string text = "the rule of " + std::string(map.TypeName(frame.type));
    std::string others;
    if (series != 0 && !own.empty()) others = NameOf(frame, own[0]);
    if (others.empty() && steps.size() > 1) others = NameOf(frame, steps[1]);
    if (const Scope* const scope = frame.CurrentScope()) {
        text += " in map " + std::string(map.MapName(scope->map));
        const MapRecord& called = map.Maps()[scope->map];
        if (others.empty() && scope->depth != 0 && called.inputCount != 0)
            others = map.TypeName(map.Cards()[called.Inputs()[0]].type);
    }
    text += " goes through all of " + NameOf(frame, steps[0]) + " again";
    return others.empty() ? text : text + " for each " + others;
}

}  // namespace

void LongWalks::Add(const RuleFrame& frame, uint16_t series, uint64_t members) {
    const std::lock_guard guard(lock_);
    uint64_t& all = members_[{frame.CurrentRule().id, series}];
    if (all >= Many()) return;
    all += members;
    const bool isTold = all < Many() || TellDelay(Describe(frame, series) +
                                                  ": \"Large files\" in the guide shows forms that are quick");
    if (!isTold) all -= members;  // somebody may hear it next time
}

}  // namespace weft::engine
