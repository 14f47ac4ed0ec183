#include "launcher/statistics.h"

#include <algorithm>

#include "host/clock.h"
#include "launcher/watch.h"

namespace weft::launcher {
namespace {

template <class Record>
void Keep(std::deque<Record>& records, Record record, size_t most) {
    records.push_back(std::move(record));
    if (records.size() > most) records.pop_front();
}

}  // namespace

Statistics::Statistics() {
    figures_.started = SecondsSince1970();
}

void Statistics::Observe(StatusObserver* observer) {
    const std::lock_guard guard(lock_);
    observer_ = observer;
}

void Statistics::Watches(size_t count) {
    const std::lock_guard guard(lock_);
    figures_.watches = static_cast<uint32_t>(count);
}

void Statistics::StateIs(State state, int32_t failure) {
    const std::lock_guard guard(lock_);
    figures_.state = state;
    figures_.failure = failure;
    if (observer_) observer_->StateIs(state);
}

State Statistics::CurrentState() const {
    const std::lock_guard guard(lock_);
    return figures_.state;
}

void Statistics::RunsWait(int64_t change) {
    if (change == 0) return;
    const std::lock_guard guard(lock_);
    figures_.waiting = static_cast<uint32_t>(figures_.waiting + change);
    figures_.mostWaiting = std::max(figures_.mostWaiting, figures_.waiting);
    if (observer_) observer_->CountIs(StatusObserver::WaitingRuns, figures_.waiting);
}

void Statistics::WaitForResources(uint32_t count) {
    const std::lock_guard guard(lock_);
    figures_.waitingForResources = count;
    if (observer_) observer_->CountIs(StatusObserver::WaitingForResources, count);
}

void Statistics::WaitForConnections(uint32_t count) {
    const std::lock_guard guard(lock_);
    if (observer_) observer_->CountIs(StatusObserver::WaitingForConnection, count);
}

void Statistics::Forward(std::string_view block) {
    const std::lock_guard guard(lock_);
    if (observer_) observer_->Forward(block);
}

void Statistics::RunBegins(const RunRecord& run) {
    const std::lock_guard guard(lock_);
    ++figures_.begun;
    ++figures_.running;
    running_.emplace(run.instance, RunningMap{run});
    if (observer_) observer_->RunBegins(run);
}

void Statistics::RunIsAt(int32_t instance, int32_t phase, uint16_t card, std::string_view called) {
    const std::lock_guard guard(lock_);
    const auto place = running_.find(instance);
    if (place == running_.end()) return;
    place->second.phase = phase;
    place->second.card = card;
    place->second.called = called;
}

void Statistics::RunEnds(const RunRecord& run, bool isTriedAgain) {
    const std::lock_guard guard(lock_);
    running_.erase(run.instance);
    --figures_.running;
    (run.succeeded ? figures_.succeededTime : figures_.failedTime) += run.elapsed;
    if (isTriedAgain) --figures_.begun;
    if (!run.succeeded && !isTriedAgain) {
        const uint16_t card = run.FailedCard();
        const FailureRecord failure = {run.watch->Index(),
                                       run.instance,
                                       run.started,
                                       static_cast<uint16_t>(run.code),
                                       card,
                                       card != 0 ? run.ends[card - size_t{1}].nStatus : 0};
        ++figures_.failed;
        Keep(failures_, failure, kKept);
        if (observer_) observer_->RunFailed(failure);
    }
    if (observer_) observer_->RunEnds(run);
}

void Statistics::FunctionFailed(FunctionFailure failure) {
    const std::lock_guard guard(lock_);
    ++figures_.functionFailures;
    Keep(functionFailures_, std::move(failure), kKept);
}

Figures Statistics::Now() const {
    const std::lock_guard guard(lock_);
    return figures_;
}

std::vector<FailureRecord> Statistics::Failures() const {
    const std::lock_guard guard(lock_);
    return {failures_.begin(), failures_.end()};
}

std::vector<FunctionFailure> Statistics::FunctionFailures() const {
    const std::lock_guard guard(lock_);
    return {functionFailures_.begin(), functionFailures_.end()};
}

std::vector<RunningMap> Statistics::RunningMaps() const {
    const std::lock_guard guard(lock_);
    std::vector<RunningMap> maps;
    for (const auto& [instance, map] : running_) maps.push_back(map);
    return maps;
}

}  // namespace weft::launcher
