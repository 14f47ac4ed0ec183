#include "launcher/waiting_runs.h"

#include <algorithm>
#include <utility>

#include "formats/adapters.h"
#include "formats/schedule.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/texts.h"
#include "launcher/trace.h"
#include "launcher/wildcards.h"

namespace weft::launcher {
namespace {

constexpr std::string_view kExpired = "(expired)";
/// Seconds by which a clock may be set without a word about it.
constexpr int64_t kSmallStep = 60;
/// Seconds that may have passed since the time was told before.
constexpr int64_t kLongestLook = 2;

/// The due time behind `due`. A long pause, or a clock that was set, may lie in between: what was missed by more than a
/// minute is not made up for.
std::optional<int64_t> FollowingTime(const WatchSchedule& schedule, int64_t due, Moment now) {
    const std::optional<int64_t> next = NextDueTime(schedule, due);
    return next && *next + kSmallStep < now ? DueTimeFrom(schedule, static_cast<int64_t>(now)) : next;
}

}  // namespace

bool WaitingRun::IsComplete() const {
    return std::ranges::none_of(inputs, &WaitingInput::isMissing);
}

bool WaitingRun::HasFetched() const {
    return std::ranges::any_of(inputs, &WaitingInput::isFetched);
}

WaitingRuns::WaitingRuns(const WatchDefinition& watch, Moment now) : watch_(watch), latest_(now) {
    const WatchSchedule& schedule = watch.schedule;
    const auto triggers = std::ranges::count(watch.cards, true, &WatchedCard::triggers);
    const bool hasSchedule = schedule.interval != 0 || schedule.OnlyOnce();
    hasOneTrigger_ = triggers + hasSchedule == 1;
    if (triggers != 0) mode_ = schedule.AllOrNone() ? TriggerMode::AllOrNone : TriggerMode::AnyInput;
    SetDue(FirstDueTime(schedule, static_cast<int64_t>(now)));
}

/// So people see when a map runs next.
void WaitingRuns::SetDue(std::optional<int64_t> time) {
    due_ = time;
    if (!due_ || !IsTraced(LauncherEvent::RunIsDue)) return;
    const WatchSchedule& schedule = watch_.schedule;
    Trace(LauncherEvent::RunIsDue, CalendarText(LocalTime(*due_ * kNanosecondsPerSecond)), watch_.component);
    Trace(LauncherEvent::RunsEach, schedule.unit, schedule.atHour, schedule.atMinute, schedule.atSecond);
}

/// A clock that was wrong may be set back by years. What lies ahead stays about as far ahead as it was.
void WaitingRuns::FollowClock(Moment now) {
    const Moment before = std::exchange(latest_, now);
    if (before - now <= kSmallStep) return;
    // Rather too much: a day less a second would be rounded up, and a daily run left out.
    const Moment back = before - now + kLongestLook;
    const auto moved = [&](Moment time) {
        if (time <= before) return std::min(time, now);
        const std::optional<int64_t> due = DueTimeFrom(watch_.schedule, static_cast<int64_t>(time - back));
        return due ? static_cast<Moment>(*due) : now;
    };
    if (due_) SetDue(static_cast<int64_t>(moved(static_cast<Moment>(*due_))));
    const auto move = [&](WaitingRun& run) {
        run.created -= back;
        run.notBefore = moved(run.notBefore);
    };
    for (const Run& run : incomplete_) move(*run);
    for (const auto& [order, run] : complete_) move(*run);
}

WaitingRuns::Run WaitingRuns::NewRun(Moment now) {
    auto run = std::make_unique<WaitingRun>();
    run->created = now;
    for (const WatchedCard& card : watch_.cards)
        if (card.isInput) run->inputs.push_back({.isMissing = card.triggers});
    if (mode_ == TriggerMode::NoInput || !due_) return run;
    // The schedule is a gate here: a run starts not before the due time that it takes.
    run->notBefore = static_cast<Moment>(*due_);
    if (mode_ == TriggerMode::AnyInput)
        if (const std::optional<int64_t> next = NextDueTime(watch_.schedule, *due_)) SetDue(next);
    return run;
}

std::list<WaitingRuns::Run>::iterator WaitingRuns::FindOpen(const ArrivedInput& event,
                                                            const std::optional<std::string>& wildcard) {
    return std::ranges::find_if(incomplete_, [&](const Run& run) {
        const bool belongs = !wildcard || !run->wildcard || *wildcard == *run->wildcard;
        return run->inputs[event.card].isMissing && belongs;
    });
}

bool WaitingRuns::Add(const ArrivedInput& event, Moment now) {
    FollowClock(now);
    if (isDone_ || event.card >= watch_.InputCount() || !watch_.cards[event.card].triggers) return false;
    if (!arrived_.emplace(event.card, event.text).second) {
        taken_.erase({event.card, std::string(event.text)});  // another file
        return false;
    }

    std::optional<std::string> wildcard(event.wildcard);
    const WatchedCard& card = watch_.cards[event.card];
    if (!wildcard && IsFileAdapter(card.adapter)) wildcard = WildcardText(card.text, event.text);
    auto place = FindOpen(event, wildcard);
    if (place == incomplete_.end()) place = incomplete_.insert(place, NewRun(now));
    WaitingRun& run = **place;
    run.inputs[event.card] = {false, std::string(event.text), event.entry, !IsFileAdapter(card.adapter)};
    if (wildcard && !run.wildcard) run.wildcard = std::move(wildcard);
    FillFromLeft(run);
    if (!run.IsComplete()) return true;

    Run complete = std::move(*place);
    incomplete_.erase(place);
    Complete(std::move(complete), now);
    return true;
}

void WaitingRuns::Leave(const WaitingRun& run) {
    const auto isThere = [](const std::string& file) { return FileExists(Exactly(file)); };
    std::erase_if(left_, [&](const Left& left) { return std::ranges::none_of(left.files, isThere); });
    // A single file needs no others.
    if ((hasOneTrigger_ && run.voids == 0) || run.HasFetched()) return;
    Left& left = left_.emplace_back(Left{.voids = run.voids});
    for (const WaitingInput& input : run.inputs) left.files.push_back(input.text);
    // One of them may have come again already.
    for (auto open = incomplete_.begin(); open != incomplete_.end();) {
        const auto next = std::next(open);
        FillFromLeft(**open);
        if ((*open)->IsComplete()) {
            Complete(std::move(*open), latest_);
            incomplete_.erase(open);
        }
        open = next;
    }
}

/// With the files beside which one of its own lay in a run that is over.
void WaitingRuns::FillFromLeft(WaitingRun& run) {
    const auto sharesFile = [&run](const Left& left) {
        for (size_t i = 0; i < run.inputs.size(); ++i)
            if (!run.inputs[i].text.empty() && run.inputs[i].text == left.files[i]) return true;
        return false;
    };
    const auto left = std::ranges::find_if(left_, sharesFile);
    if (left == left_.end()) return;
    run.voids = left->voids;
    for (size_t i = 0; i < run.inputs.size(); ++i) {
        if (!run.inputs[i].isMissing || !FileExists(Exactly(left->files[i]))) continue;
        run.inputs[i] = {.text = left->files[i]};
        arrived_.emplace(static_cast<uint16_t>(i), left->files[i]);
    }
    left_.erase(left);
}

void WaitingRuns::Complete(Run run, Moment now) {
    constexpr Moment kMillisecond = 0.001;
    if (watch_.startDelay != 0) run->notBefore = std::max(run->notBefore, now) + watch_.startDelay * kMillisecond;
    Order order{{}, ++count_};
    for (size_t i = 0; !hasOneTrigger_ && order.name.empty() && i < run->inputs.size(); ++i)
        if (watch_.cards[i].triggers) order.name = run->inputs[i].text;
    complete_.emplace(std::move(order), std::move(run));
    // All that come before the due time of "all or none" still count.
    if (watch_.schedule.OnlyOnce() && mode_ != TriggerMode::AllOrNone) isDone_ = true;
}

void WaitingRuns::Tick(Moment now, bool isBusy) {
    FollowClock(now);
    isBusy |= watch_.startDelay != 0 && !complete_.empty();
    const uint32_t expiry = watch_.ExpirySeconds();
    while (!isDone_ && expiry != 0 && !incomplete_.empty() && incomplete_.front()->created + expiry < now) {
        Run run = std::move(incomplete_.front());
        incomplete_.pop_front();
        for (WaitingInput& input : run->inputs)
            if (input.isMissing) input = {false, std::string(kExpired)};
        Complete(std::move(run), now);
    }
    if (mode_ == TriggerMode::AnyInput) return;
    while (due_ && *due_ <= now) {
        const std::optional<int64_t> next = FollowingTime(watch_.schedule, *due_, now);
        if (mode_ == TriggerMode::AllOrNone) {
            if (!next) return;  // the gate stays open
            SetDue(next);
            continue;
        }
        if (!isBusy || !watch_.schedule.skipsIfBusy) Complete(NewRun(now), now);
        SetDue(watch_.schedule.OnlyOnce() ? std::nullopt : next);
        return;  // one run a round; a time that was missed comes with the next
    }
}

std::unique_ptr<WaitingRun> WaitingRuns::TakeNext(Moment now) {
    for (auto place = complete_.begin(); place != complete_.end(); ++place) {
        if (place->second->notBefore <= now) {
            Run run = std::move(place->second);
            complete_.erase(place);
            if (watch_.schedule.OnlyOnce()) isDone_ = true;
            return run;
        }
        if (hasOneTrigger_) break;  // nobody overtakes
    }
    return nullptr;
}

std::unique_ptr<WaitingRun> WaitingRuns::TakeFetched() {
    const auto place = std::ranges::find_if(complete_, [](const auto& entry) { return entry.second->HasFetched(); });
    if (place == complete_.end()) return nullptr;
    Run run = std::move(place->second);
    complete_.erase(place);
    return run;
}

size_t WaitingRuns::Fetched() const {
    return static_cast<size_t>(
        std::ranges::count_if(complete_, [](const auto& entry) { return entry.second->HasFetched(); }));
}

void WaitingRuns::Begins(const WaitingRun& run) {
    for (size_t i = 0; i < run.inputs.size(); ++i) {
        arrived_.erase({static_cast<uint16_t>(i), run.inputs[i].text});
        taken_.erase({static_cast<uint16_t>(i), run.inputs[i].text});
    }
}

void WaitingRuns::Take(uint16_t card, const std::string& text) {
    if (hasOneTrigger_ && arrived_.contains({card, text})) taken_.emplace(card, text);
}

bool WaitingRuns::BeginsInVain(const WaitingRun& run) {
    bool isTaken = false;
    for (size_t i = 0; i < run.inputs.size(); ++i)
        isTaken |= taken_.contains({static_cast<uint16_t>(i), run.inputs[i].text});
    if (isTaken) Begins(run);
    return isTaken;
}

std::optional<Moment> WaitingRuns::NextTime(Moment now) const {
    std::optional<Moment> next;
    const auto consider = [&](Moment time) {
        if (time > now && (!next || time < *next)) next = time;
    };
    if (due_ && mode_ != TriggerMode::AnyInput) consider(std::max(static_cast<Moment>(*due_), now + 1));
    if (const uint32_t expiry = watch_.ExpirySeconds(); expiry != 0 && !incomplete_.empty())
        consider(incomplete_.front()->created + expiry + 1);
    for (const auto& [order, run] : complete_) {
        consider(run->notBefore);
        if (hasOneTrigger_) break;  // nobody overtakes
    }
    return next;
}

}  // namespace weft::launcher
