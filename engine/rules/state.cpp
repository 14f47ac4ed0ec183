#include "engine/rules/state.h"

namespace weft::engine {
namespace {

DateRules RulesForDates(const Run& run, int currentYear) {
    constexpr int kCentury = 100;
    DateRules rules;
    rules.currentYear = currentYear;
    rules.slidingCentury = run.settings.century != 0;
    rules.baseCentury = static_cast<uint8_t>(run.settings.century / kCentury);
    rules.pivot = static_cast<uint8_t>(run.settings.century % kCentury);
    rules.refuseYearZero = run.map.file.Header().flags.Has(MapFlag::StrictData);
    return rules;
}

}  // namespace

RuleState::RuleState(Run& stateRun)
    : run(stateRun), plan(*stateRun.map.rules), now(LocalNow()), dates(RulesForDates(stateRun, now.year)) {}

RuleState::RuleState(Run& stateRun, const RuleState& like)
    : run(stateRun), plan(like.plan), now(like.now), dates(like.dates), shared(like.shared) {}

std::unique_ptr<RuleFrame> RuleState::TakeFrame() {
    if (stock_.empty()) return std::make_unique<RuleFrame>(run, *this);
    std::unique_ptr<RuleFrame> frame = std::move(stock_.back());
    stock_.pop_back();
    return frame;
}

LastingValue* RuleState::FindLasting(const RuleFrame& frame, const RuleNode& call) {
    if (call.around == RuleStep::kNone || frame.component || !run.TakesIndexes()) return nullptr;
    const Place& whole = frame.At(call.around);
    // A card that is still being built may lose objects again.
    if (!whole.object || !whole.card->root || !IsLasting(whole.card)) return nullptr;
    LastingValue& last = lasting_[call.site];
    if (last.card != whole.card || last.whole != whole.object) {
        last.card = whole.card;
        last.whole = whole.object;
        last.times = 0;
    }
    if (!last.IsKept()) ++last.times;
    return &last;
}

void RuleState::AskCaller() {
    stepsUntilCall_ = kStepsBetweenCalls;
    run.CallStatus();
}

}  // namespace weft::engine
