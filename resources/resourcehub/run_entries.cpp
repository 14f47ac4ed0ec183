/*
 * Decides which runs may go on side by side, judged by the resources that they read, write or
 * delete. AddRunEntry turns cards and files into uses and enters them as a task in RunEntries. A
 * task that clashes with a running one, or with a waiting one ahead of it, has to wait; when a
 * task leaves, Dispatch tests the waiting ones again. Waits that would close a circle or exceed
 * the limit are refused. Pending entries sit among the tasks but block nobody until a run takes
 * them over. The tasks and counters are shared between threads and guarded by one lock.
 */
#include "resources/resourcehub/run_entries.h"

#include <algorithm>

#include "formats/adapters.h"
#include "host/files.h"
#include "host/process.h"
#include "resources/resourcehub/hub.h"

namespace weft::resources {
namespace {

constexpr const char* kModule = "quilrmgr";

/// Whether a use must wait for one of a task that runs, or that waits and comes first.
bool MustWait(UseMode wanted, UseMode other, bool otherRuns) {
    if (wanted == UseMode::Pending || other == UseMode::Pending) return false;
    // Beside a running task only reading goes with reading.
    if (otherRuns) return wanted != UseMode::Read || other != UseMode::Read;
    // Against a task that merely waits ahead, a delete gives way to any use, a write only to a
    // delete, and a read to nothing. A reader thus overtakes a writer that is still waiting.
    return wanted == UseMode::Delete || (wanted == UseMode::Write && other == UseMode::Delete);
}

// Meant for uses that MustWait has found to clash. A read that gets this far therefore faces a
// write, as reads do not clash and deletes are answered above.
Conflict ReasonOf(UseMode wanted, UseMode other) {
    if (wanted == UseMode::Delete) return Conflict::CannotDelete;
    if (other == UseMode::Delete) return Conflict::IsDeleted;
    return wanted == UseMode::Read ? Conflict::IsWritten : Conflict::IsUsed;
}

}  // namespace

// Finds the first task that keeps this one from running; there may be more. Nothing found means
// that it can run. The id must be a known one, since `at` throws otherwise.
std::optional<RunWait> RunEntries::WaitOf(uint32_t id) const {
    const Task& task = tasks_.at(id);
    for (const auto& [otherId, other] : tasks_) {
        // Tasks of one instance do not block each other, even on the same resource.
        if (otherId == id || other.isPending || other.instance == task.instance) continue;
        // The higher priority comes first, then the lower id. Task 7 with priority 2 is ahead of
        // task 5 with priority 1; with equal priorities 5 is ahead of 7.
        const bool isAhead = other.priority > task.priority || (other.priority == task.priority && otherId < id);
        // A running task counts whatever its rank; a waiting one only if it is ahead.
        if (!other.isRunning && !isAhead) continue;
        for (const ResourceUse& use : task.uses)
            for (const ResourceUse& held : other.uses)
                if (use.name == held.name && MustWait(use.mode, held.mode, other.isRunning))
                    return RunWait{id, otherId, task.instance, other.instance, use, ReasonOf(use.mode, held.mode)};
    }
    return std::nullopt;
}

/// Whether runs of the instance wait, over others perhaps, for one of `by`.
bool RunEntries::IsWaitedFor(int32_t instance, int32_t by, std::vector<int32_t>& seen) const {
    if (instance == by) return true;
    // An instance already looked at adds nothing new, and without this test a circle among other
    // instances would recurse without end.
    if (std::ranges::find(seen, instance) != seen.end()) return false;
    seen.push_back(instance);
    return std::ranges::any_of(tasks_, [&](const auto& entry) {
        const auto& [id, task] = entry;
        // Only tasks that wait lead further; running and pending ones wait for nobody.
        if (task.instance != instance || task.isRunning || task.isPending) return false;
        const uint32_t blocker = BlockerOf(id);
        return blocker != 0 && IsWaitedFor(tasks_.at(blocker).instance, by, seen);
    });
}

// Takes no lock itself, unlike Leave and EnterPending, so the lock must already be held. Entered
// does not mean running: a task that is blocked is entered too, with isRunning still false.
RunEntries::Answer RunEntries::Add(int32_t instance, uint8_t priority, std::vector<ResourceUse> uses) {
    if (isClosing_) return {Result::Closing};
    // All uses are checked before anything changes, so a refusal leaves the entries as they were.
    // A use that names a pending entry needs one that exists, is still pending and holds the same
    // resource.
    for (const ResourceUse& use : uses) {
        if (use.pending == 0) continue;
        const auto pending = tasks_.find(use.pending);
        const auto isSame = [&](const ResourceUse& held) { return held.name == use.name; };
        if (pending == tasks_.end() || !pending->second.isPending ||
            std::ranges::none_of(pending->second.uses, isSame)) {
            return {Result::NotPending};
        }
    }
    const uint32_t id = ++lastId_;
    // The task must be among the others before its blocker is sought, because the search looks it
    // up by id.
    const Task& task = tasks_[id] = {instance, priority, std::move(uses)};
    if (const uint32_t blocker = BlockerOf(id)) {
        std::vector<int32_t> seen;
        // Example: instance 1 wants what instance 2 holds, while another task of instance 2
        // already waits for instance 1. Neither could ever go on, so the newcomer is refused.
        const bool isCircle = IsWaitedFor(tasks_.at(blocker).instance, instance, seen);
        if (isCircle || waiting_ >= mostWaiting_) {
            tasks_.erase(id);
            ++refused_;
            return {isCircle ? Result::Deadlock : Result::TooManyWait};
        }
    } else {
        tasks_[id].isRunning = true;
    }
    // The pending entries that this run takes over go only now; after a refusal above they are
    // still there.
    for (const ResourceUse& use : task.uses) tasks_.erase(use.pending);
    return {Result::Entered, id};
}

// Does not wait and clashes with nothing, as the modes given are replaced by Pending. Answers 0
// once closing has begun.
uint32_t RunEntries::EnterPending(int32_t instance, uint8_t priority, std::vector<ResourceUse> uses) {
    const std::lock_guard guard(lock_);
    if (isClosing_) return 0;
    for (ResourceUse& use : uses) use.mode = UseMode::Pending;
    tasks_[++lastId_] = {instance, priority, std::move(uses), false, true};
    return lastId_;
}

// False for an unknown task. Otherwise the place it leaves is given to waiting tasks under the
// same lock, before a newcomer can get in between.
bool RunEntries::Leave(uint32_t task) {
    const std::lock_guard guard(lock_);
    if (tasks_.erase(task) == 0) return false;
    Dispatch();
    return true;
}

void RunEntries::Dispatch() {
    std::vector<uint32_t> waiting;
    for (const auto& [id, task] : tasks_)
        if (!task.isRunning && !task.isPending) waiting.push_back(id);
    // Highest priority first; the stable sort keeps the order of the entries among equals.
    std::ranges::stable_sort(waiting, std::greater(), [&](uint32_t id) { return tasks_.at(id).priority; });
    // Set one by one, so that later tests see earlier results: of two waiting writers of one file
    // the first starts to run, and the second then finds it running and stays.
    for (const uint32_t id : waiting) tasks_.at(id).isRunning = BlockerOf(id) == 0;
    // Waiters share this condition, so all are woken and must look at their own task.
    changed_.notify_all();
}

// Running tasks stay entered and can still leave; Add and EnterPending refuse newcomers from here
// on.
void RunEntries::Close() {
    const std::lock_guard guard(lock_);
    isClosing_ = true;
    changed_.notify_all();
}

uint32_t RunEntries::Waiting() const {
    const std::lock_guard guard(lock_);
    return waiting_;
}
uint32_t RunEntries::Refused() const {
    const std::lock_guard guard(lock_);
    return refused_;
}

std::vector<RunWait> RunEntries::Waits() const {
    const std::lock_guard guard(lock_);
    std::vector<RunWait> waits;
    for (const auto& [id, task] : tasks_) {
        if (task.isRunning || task.isPending) continue;
        if (std::optional<RunWait> wait = WaitOf(id)) waits.push_back(std::move(*wait));
    }
    return waits;
}

// ------------------------------------------------------------------------------------------------------------ Exported

namespace {

/// Empty when the card has no resource that others could disturb.
std::string ResourceOf(const CARDINFO& card) {
    const bool isInput = (card.byFlag & CARD_INPUT) != 0;
    const std::string_view text = TextView(card.szFileName);
    // Uses are compared by name as text, so a relative path is first made absolute. Otherwise two
    // spellings of one file would not clash.
    if (card.wIOType == CARD_ADAPTER_FILE) {
        const PathArg path = AbsolutePath(text, CurrentFolder());
        return ResolvePath(isInput ? path : Exactly(path));
    }
    if (card.wIOType < CARD_ADAPTER_FIRST_BY_NUMBER) return {};
    const AdapterAbility ability = isInput ? AdapterAbility::SharesSource : AdapterAbility::SharesTarget;
    // An adapter's resource is its command, and only if the adapter has the ability for the
    // direction of this card; else it takes no part in the waiting.
    return AdptTestCondition(card.wIOType, ability) ? GetAdptMaskedCmd(text) : std::string();
}

/// One use a resource: the strongest.
void AddUse(std::vector<ResourceUse>& uses, ResourceUse use) {
    if (use.name.empty()) return;
    const auto known = std::ranges::find(uses, use.name, &ResourceUse::name);
    if (known == uses.end()) {
        uses.push_back(std::move(use));
    } else {
        // Relies on UseMode being declared from weak to strong. A file that one card reads and
        // another writes ends up as a single write.
        known->mode = std::max(known->mode, use.mode);
        if (use.pending) known->pending = use.pending;
    }
}

std::vector<ResourceUse> UsesOf(const CARDINFO* cards, uint32_t count, const uint32_t* pending,
                                const uint8_t* deletes) {
    std::vector<ResourceUse> uses;
    for (uint32_t i = 0; cards && i < count; ++i) {
        // An input that is also written counts as a write.
        const bool isRead = cards[i].byFlag & CARD_INPUT && !(cards[i].byFlag & CARD_ALSO_WRITTEN);
        // A delete outweighs the card's direction.
        const UseMode mode = deletes && deletes[i] ? UseMode::Delete : isRead ? UseMode::Read : UseMode::Write;
        // Only cards that merely read can take over a pending entry; for the others the number is
        // ignored.
        AddUse(uses, {ResourceOf(cards[i]), mode, pending && isRead ? pending[i] : 0, cards[i].wIOType});
    }
    return uses;
}

// A use whose pending entry was not found gets the general text at the end.
const char* ErrorOf(RunEntries::Result result) {
    switch (result) {
        case RunEntries::Result::Deadlock:
            return "**ERROR: ARE: Abort (deadlock detected)";
        case RunEntries::Result::TooManyWait:
            return "**ERROR: ARE: Abort (too many resource pendings)";
        case RunEntries::Result::Closing:
            return "**ERROR: ARE:  RMTF_SHUTDOWN (shutdown?)";
        case RunEntries::Result::NotPending:
        case RunEntries::Result::Entered:
            break;
    }
    return "**ERROR: ARE: Abort (internal?)";
}

/// Who waits for whom, for those who look after a service that stands still.
void TraceWaits(const RMTable* table, const RunEntries& entries, int32_t message, std::string_view why,
                int32_t instance) {
    // Opens its own visit, because AddRunEntry has given up its own by then. If the table lets
    // nobody in, nothing is traced.
    const Visit visit(table);
    if (!visit) return;
    visit->Trace({kModule, message}, "%s (instance %8.8x)", why, instance);
    for (const RunWait& wait : entries.Waits()) {
        visit->Trace({kModule, message}, "Task %4.4x instance %8.8x waits for %s of task %4.4x instance %8.8x",
                     wait.task, wait.instance, wait.use.name, wait.holder, wait.holderInstance);
    }
}

}  // namespace
}  // namespace weft::resources

using namespace weft;
using namespace weft::resources;

// Enters a run and answers its task number, which the caller later gives to RemoveRunEntry. On a
// refusal the reason is set as the last error.
uint32_t AddRunEntry(RMTable* table, uint8_t priority, const CARDINFO* cards, uint32_t cardCount, const char* auditFile,
                     const char* workFile, int32_t instance, const uint32_t* pending, const uint8_t* deletes) {
    // Shared ownership keeps the entries alive during the wait, although the visit to the table
    // has ended.
    std::shared_ptr<RunEntries> entries;
    RMCallbacks callbacks{};
    {
        // A run that waits does not keep the table open.
        const Visit visit(table);
        if (!visit) return 0;
        entries = visit->runs;
        callbacks = visit->Callbacks();
    }
    std::vector<ResourceUse> uses = UsesOf(cards, cardCount, pending, deletes);
    // Audit and work files count as written, so two runs of different instances that share one do
    // not run together. Null or empty names are skipped.
    for (const char* file : {auditFile, workFile})
        if (file && *file) AddUse(uses, {ResolvePath(Exactly(AbsolutePath(file, CurrentFolder()))), UseMode::Write});
    const RunEntries::Answer answer = entries->Enter(instance, priority, std::move(uses), [&](uint32_t waiting) {
        if (callbacks.onCount) callbacks.onCount(RM_COUNT_WAITING_RUNS, static_cast<int32_t>(waiting));
        TraceWaits(table, *entries, 524, std::to_string(waiting) + " wait", instance);
    });
    if (answer.result == RunEntries::Result::Entered) return answer.task;
    if (answer.result == RunEntries::Result::Deadlock) TraceWaits(table, *entries, 4529, "Deadlock detected", instance);
    if (answer.result == RunEntries::Result::TooManyWait)
        TraceWaits(table, *entries, 4529, "Too many runs wait", instance);
    if (answer.result == RunEntries::Result::Closing) {
        // The table is closing, so the trace asks for the admission that is meant for that time.
        const Visit visit(Visit::Admission::WhileClosing);
        if (visit) visit->Trace({kModule, 2513}, "instance %8.8x", instance);
    }
    SetLastError(ErrorOf(answer.result));
    return answer.task;
}

// Answers 0 when the table cannot be visited or is closing. Neither pending numbers nor deletes
// are passed, since EnterPending overwrites the modes anyway.
uint32_t AddPendingEntry(RMTable* table, uint8_t priority, const CARDINFO* cards, uint32_t cardCount,
                         int32_t instance) {
    const Visit visit(table);
    return visit ? visit->runs->EnterPending(instance, priority, UsesOf(cards, cardCount, nullptr, nullptr)) : 0;
}

void RemoveRunEntry(RMTable* table, uint32_t task) {
    const Visit visit(table);
    // An unknown task sets the last error; a table that cannot be visited leaves it unset.
    if (visit && !visit->runs->Leave(task)) SetLastError("**ERROR: RE: Invalid Task Entry");
}

void RemovePendingEntry(RMTable* table, uint32_t task) {
    // Both kinds of entry share one numbering. A pending entry that a run has already taken over
    // is gone, so removing it afterwards sets the error for an invalid task.
    RemoveRunEntry(table, task);
}
