/*
 * Keeps the table of runs and the resources they use, either in this process's own memory or in
 * memory that several processes share. Open reads the settings, makes or finds the table and
 * starts a worker; AddRun and AddPending enter work, Remove takes it out, and Close undoes it all.
 * The rules object decides who may run, while this code adds what surrounds it: locking, growing,
 * sleeping and waking. In the shared case a small guard holds the lock, the journal and the number
 * of the current table, so that the table can move while others have it open. Where both are
 * needed, the list of processes is taken before the table's lock, and the table's lock before
 * wakeLock_.
 */
#include "resources/tally/open_table.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "formats/adapters.h"
#include "host/bytes.h"
#include "host/clock.h"
#include "host/process.h"
#include "host/settings.h"

namespace weft::tally {
namespace {

constexpr uint32_t kMegabyte = 1024 * 1024;
constexpr uint32_t kGrowth = 10 * kMegabyte;
constexpr uint32_t kMostMegabytes = 1024;
// Places would divide this into 53 entries, 43 resources and 3 waiting threads. AddRun and
// AddPending enter nothing while the table is disabled, so it need not hold more.
constexpr uint32_t kDisabledSize = 10'240;
constexpr int32_t kCountOfWaiting = 3;

// The guard's name depends on one number alone, while a table's name has both: guard 7 is
// weft-tally-7 and its table 9 is weft-tally-7-9. A table that moves gets a new second number
// under the same guard.
std::string GuardName(int64_t guard) {
    return FormatTemplate("weft-tally-%d", guard);
}
std::string TableName(int64_t guard, int64_t table) {
    return FormatTemplate("weft-tally-%d-%d", guard, table);
}

uint32_t Now() {
    return static_cast<uint32_t>(SecondsSince1970());
}

/// Makes a table's memory under the first number, from this one up, that no other user has taken.
SharedMemory MakeTable(int64_t guard, int64_t& number, uint32_t size, const std::function<void(void*)>& fill) {
    // The number is the caller's own variable and ends as the one that was used, so the caller
    // must store it where others look for the table.
    for (;; ++number) {
        // What a table of that name held before belongs to nobody.
        SharedMemory::Remove(TableName(guard, number));
        SharedMemory memory(TableName(guard, number), size, fill);
        // Only a name that is denied to us leads to the next number. Any other error goes back
        // with the memory, which the caller has to test.
        if (memory.Error() != std::errc::permission_denied) return memory;
    }
}

}  // namespace

// ------------------------------------------------------------------------------------------------- Opening and closing

bool OpenTable::Open(const char* path, bool isKeeper, bool isShared, uint32_t megabytes) {
    const std::string_view given = TextView(path);
    // An ini file that cannot be loaded counts as an empty one, so that each setting falls back to
    // its usual value.
    const IniFile ini =
        IniFile::Load(given.empty() ? JoinPath(HomeFolder(), "vrx.ini") : std::string(given)).value_or(IniFile());
    const auto number = [&](const char* name, int64_t otherwise) {
        return ini.GetNumber("Resource Manager", name, otherwise);
    };
    constexpr int64_t kUsualMegabytes = 10, kUsualInterval = 10;
    // A size from the caller goes before the one in the ini file; 0 means that the caller has
    // none.
    int64_t wanted = megabytes ? megabytes : number("TableSize", kUsualMegabytes);
    if (wanted < 1) {
        Trace(TallyEvent::BadTableSize, wanted);
        wanted = kUsualMegabytes;
    }
    // Cut to 1024 before the multiplication: the product is then at most 2^30 and fits 32 bits,
    // even when 5000 was asked for.
    settings_.size = static_cast<uint32_t>(std::min<int64_t>(wanted, kMostMegabytes)) * kMegabyte;
    settings_.isDisabled = number("Disable", 0) != 0;
    // Disabling wins over sharing, even when the caller asks for a shared table.
    settings_.isShared = !settings_.isDisabled && (isShared || number("CentralMgmt", 0) != 0);
    const int64_t interval = number("CMInterval", kUsualInterval);
    settings_.interval = std::chrono::milliseconds(interval > 0 ? interval : kUsualInterval);

    if (settings_.isShared) {
        if (!OpenShared(isKeeper)) return false;
    } else {
        Trace(TallyEvent::HasOwnTable);
        if (settings_.isDisabled) settings_.size = kDisabledSize;
        ownMemory_.resize(settings_.size);
        ownJournal_ = std::make_unique<Journal>();
        journal_ = ownJournal_.get();
        Table::Format(ownMemory_.data(), settings_.size, Now());
        table_ = Table(ownMemory_.data(), journal_);
        // Counts this process itself, as OpenShared does for a shared table.
        ++table_.Head().processes;
        TellSize();
    }
    std::error_code error;
    // Started last, because the worker reads guard_ and the table, which must be in place by then.
    worker_ = Thread::Start([this] { return Work(), 0; }, {}, &error);
    if (error) Trace(TallyEvent::HasNoWorker, error.value());
    return !error;
}

bool OpenTable::OpenShared(bool isKeeper) {
    constexpr int64_t kGuardBit = 0x4000000, kTableBit = 0x2000000;
    folder_ = ProcessList::Folder();
    const ProcessList list(folder_);
    if (!list.IsLocked()) Trace(TallyEvent::ListStaysLocked, folder_);
    ProcessFile file = list.Read().value_or(ProcessFile());
    // No guard number means that nobody has a shared table yet; a list that cannot be read is
    // treated the same way.
    const bool isFirst = !file.guard;
    // The numbers come from the process id with one high bit each, which keeps the two apart:
    // process 0x4D2 asks for guard 0x40004D2 and table 0x20004D2.
    if (isFirst) file = {ProcessId() | kGuardBit, ProcessId() | kTableBit, {}};
    Trace(isFirst ? TallyEvent::MakesSharedTable : TallyEvent::FindsSharedTable, file.guard, file.table);
    // ProcessStart has no value for a process that is gone, so this drops those that died without
    // closing.
    std::erase_if(file.processes, [](uint32_t process) { return !ProcessStart(process); });
    file.processes.push_back(ProcessId());
    if (!list.Write(file)) {
        Trace(TallyEvent::ListCannotBeWritten, folder_);
        return false;
    }
    // The table is made while the guard is being filled, so it exists before the guard names it.
    // MakeTable may raise file.table, which is why the guard takes the number only afterwards. The
    // handle it returns is dropped; MapTable attaches to the table by name later.
    const auto openGuard = [&] {
        guardMemory_ = SharedMemory(GuardName(file.guard), sizeof(Guard), [&](void* memory) {
            MakeTable(file.guard, file.table, settings_.size,
                      [&](void* data) { Table::Format(data, settings_.size, Now()); });
            (new (memory) Guard)->table = file.table;
        });
        return guardMemory_.Error() != std::errc::permission_denied;
    };
    // The numbers as they were written to the list. The guard's number goes up while its name is
    // denied to us, and the table's may go up too; if either differs in the end, the list is
    // written again so that later processes find the right guard.
    const ProcessFile wanted = file;
    while (!openGuard()) ++file.guard;
    guardNumber_ = file.guard;
    const bool hasMoved = file.guard != wanted.guard || file.table != wanted.table;
    if (hasMoved) list.Write(file);
    if (!guardMemory_) {
        Trace(TallyEvent::GuardCannotBeHad, guardMemory_.Error().message());
        return false;
    }
    // Either the list named a guard that no longer existed, or a guard was left over that no list
    // named. Both are only traced, and opening goes on.
    if (guardMemory_.IsNew() != isFirst) Trace(TallyEvent::GuardIsUnexpected, guardMemory_.IsNew(), isFirst);
    Trace(TallyEvent::SharedTableIsOpen, file.guard, file.table);
    // From here on a set guard_ is what marks the table as shared for Lock, Grow, Work and Close.
    // It points into guardMemory_, and the journal lies within the guard.
    guard_ = guardMemory_.As<Guard>();
    journal_ = &guard_->journal;
    {
        // The first lock also attaches the table, since MapTable finds none mapped yet.
        const Locked locked(*this);
        if (!locked) {
            Trace(TallyEvent::CannotBeEntered);
            // Only a guard that this process has just made may go; an older one may still serve
            // others.
            if (guardMemory_.IsNew()) SharedMemory::Remove(GuardName(guardNumber_));
            return false;
        }
        // First, because it empties the places of dead processes, one of which may be needed just
        // below.
        CheckProcesses();
        const auto free = std::find_if(guard_->processes.begin(), guard_->processes.end(),
                                       [](const Guard::Process& process) { return process.id == 0; });
        // The start time is stored beside the id so that CheckProcesses can tell this process from
        // a later one that is given the same id.
        if (free != guard_->processes.end()) *free = {ProcessId(), isKeeper, ProcessStart(ProcessId()).value_or(0)};
        ++table_.Head().processes;
        if (isKeeper) ++table_.Head().keepers;
        TellSize();
        // A table that was found keeps its size; the setting only counts for whoever makes it.
        if (table_.Head().size != settings_.size) Trace(TallyEvent::HasOtherSize, settings_.size, table_.Head().size);
    }
    return true;
}

void OpenTable::Stop() {
    {
        // Under wakeLock_, so that no thread in WaitFor can test the flag, miss the change and
        // then sleep on until its next look.
        const std::lock_guard guard(wakeLock_);
        isClosing_ = true;
        woken_.notify_all();
    }
    stop_.Set();
    worker_.Join();
}

void OpenTable::Close() {
    Trace(TallyEvent::Closes);
    Stop();
    // Traced only for a table of our own: in a shared one the counts would include the work of
    // other processes.
    if (!guard_) {
        const Locked locked(*this);
        Trace(TallyEvent::RunsWaitAtEnd, waiting_.load());
        Trace(TallyEvent::ThreadsWaitAtEnd, table_.Head().waitingUsed);
        Trace(TallyEvent::EntriesAtEnd, table_.Head().entriesUsed);
        Trace(TallyEvent::ResourcesAtEnd, table_.Head().resourcesUsed);
    }
    while (waiting_) Sleep(std::chrono::milliseconds(1));
    // Only once waiting_ is 0, because threads in WaitFor still look at their entries until then.
    RemoveProcess(ProcessId());
    if (guard_) {
        // The list is taken before Forget locks the table, the same order as in OpenShared; the
        // other way round, two processes could wait for each other.
        const ProcessList list(folder_);
        ProcessFile file = list.Read().value_or(ProcessFile());
        std::erase_if(file.processes, [](uint32_t id) { return id == ProcessId() || !ProcessStart(id); });
        Forget(ProcessId());
        list.Write(file);
        // Whoever leaves last removes the memory. The table goes first, since its number is read
        // from the guard.
        if (file.processes.empty()) {
            SharedMemory::Remove(TableName(guardNumber_, guard_->table));
            SharedMemory::Remove(GuardName(guardNumber_));
            Trace(TallyEvent::SharedTableIsRemoved);
        }
    }
    Trace(TallyEvent::IsClosed);
}

// ------------------------------------------------------------------------------------------------------------ The lock

bool OpenTable::Lock() {
    // A table of our own is seen by no other process, so there is neither a shared lock to take
    // nor a move to follow.
    if (!guard_) return true;
    const SharedLock::Guarded state = guard_->lock.Lock();
    if (state == SharedLock::Guarded::Lost || !MapTable()) {
        // A lost lock is not held and must not be released; when only the mapping failed it is
        // held, and would shut everyone out if it were kept.
        if (state != SharedLock::Guarded::Lost) guard_->lock.Unlock();
        Trace(TallyEvent::CannotLock);
        return false;
    }
    // The last holder died during a change. The journal is undone first, as CheckProcesses walks
    // the chains and needs them whole; it then clears away what the dead process left. The undoing
    // needs the current table, which MapTable has attached by now.
    if (state == SharedLock::Guarded::MaybeHalfChanged) {
        journal_->Undo(table_.Data());
        guard_->lock.Mended();
        CheckProcesses();
    }
    return true;
}

/// The table may have moved since this process used it last.
bool OpenTable::MapTable() {
    // The number in the guard decides: Grow changes it, and each process notices at its next lock.
    if (tableMemory_ && tableNumber_ == guard_->table) return true;
    SharedMemory memory = SharedMemory::Find(TableName(guardNumber_, guard_->table), sizeof(Header));
    if (!memory) {
        Trace(TallyEvent::CannotAttach, memory.Error().value());
        return false;
    }
    // Replaced only after the new memory was found, so a failure leaves the old mapping as it was.
    // The table object points into that memory and has to be made anew with it.
    tableMemory_ = std::move(memory);
    tableNumber_ = guard_->table;
    table_ = Table(tableMemory_.Data(), journal_);
    return true;
}

/// To larger memory. Whoever dies before the new number stands leaves the old table.
bool OpenTable::Grow() {
    const uint32_t size = table_.Head().size + kGrowth;
    // The limit allows one step beyond 1024 megabytes: a table of 1024 still grows to 1034, but
    // one of 1034 would become 1044 and stays as it is.
    if (size / kMegabyte > kMostMegabytes + kGrowth / kMegabyte) {
        Trace(TallyEvent::HasMostMemory, table_.Head().size);
        return false;
    }
    Trace(TallyEvent::Grows, size);
    if (!guard_) {
        std::vector<char> memory(size);
        // Copied before the old vector is replaced, since the table still points into it.
        // References into the table from before a Grow no longer hold.
        table_.CopyTo(memory.data(), size, Now());
        ownMemory_ = std::move(memory);
        table_ = Table(ownMemory_.data(), journal_);
        return true;
    }
    int64_t next = tableNumber_ + 1;
    const SharedMemory memory =
        MakeTable(guardNumber_, next, size, [&](void* data) { table_.CopyTo(data, size, Now()); });
    if (!memory) {
        Trace(TallyEvent::CannotGrow, memory.Error().value());
        return false;
    }
    // This is the moment of the move. Until here the others find the old table, complete; from
    // here on MapTable leads them to the new one, which is already filled. Only then does the old
    // name go.
    const int64_t before = std::exchange(guard_->table, next);
    SharedMemory::Remove(TableName(guardNumber_, before));
    // The list may not be written while the table is locked, so this leaves it to the worker or to
    // Move.
    isListOld_ = true;
    return MapTable();
}

int32_t OpenTable::Move() {
    {
        // The inner block ends the lock before UpdateList, which must not run with it held.
        const Locked locked(*this);
        if (!locked || !Grow()) return -1;
    }
    if (guard_) UpdateList();
    return 1;
}

/// Never with the table locked: whoever starts takes the list first.
void OpenTable::UpdateList() {
    const ProcessList list(folder_);
    // Cleared before the list is read: a move that happens meanwhile sets it again and is written
    // in the worker's next round.
    isListOld_ = false;
    std::optional<ProcessFile> file = list.Read();
    if (!file) return;
    file->table = guard_->table;
    std::erase_if(file->processes, [](uint32_t process) { return !ProcessStart(process); });
    list.Write(*file);
}

// ---------------------------------------------------------------------------------------------------------------- Runs

int32_t OpenTable::AddRun(const Run& run, std::vector<Wanted> wanted) {
    // Not a failure: Remove accepts this value later and reports success.
    if (settings_.isDisabled) return TALLY_NOTHING_TRACKED;
    Entered entered;
    {
        const Locked locked(*this);
        if (!locked) return TALLY_FAILED;
        // Rules are fetched anew in each round because Grow replaces the table. The loop ends when
        // the run fits or no more memory is to be had.
        do entered = Rules().Enter(run, wanted);
        while (entered.result == EnterResult::Full && Grow());
        // Counted while the lock is still held. The lock then has to go before WaitFor, since
        // whoever frees this run needs it.
        if (entered.result == EnterResult::Waits) ++waiting_;
    }
    switch (entered.result) {
        case EnterResult::Runs:
            return entered.first;
        case EnterResult::NothingTracked:
            return TALLY_NOTHING_TRACKED;
        case EnterResult::Waits:
            return WaitFor(entered.first, run.id.instance) ? entered.first : TALLY_FAILED;
        case EnterResult::Refused:
            ++refused_;
            Trace(TallyEvent::RunIsRefused, run.id.instance);
            break;
        case EnterResult::Full:
            Trace(TallyEvent::TableIsFull);
            break;
    }
    Trace(TallyEvent::RunIsNotEntered, run.component);
    return TALLY_FAILED;
}

bool OpenTable::WaitFor(int32_t first, int32_t instance) {
    // Under the lock: the last count that is told is the one that holds.
    const auto tell = [&](uint32_t fewer) {
        // The callback hears the new count before waiting_ itself changes. With two waiting and
        // one going on, it is told 1, and then waiting_ becomes 1. Close waits for waiting_ to
        // reach 0, so it does not go on while the last callback is still running.
        const std::lock_guard guard(callbackLock_);
        if (callbacks_.onCount) callbacks_.onCount(kCountOfWaiting, static_cast<int32_t>(waiting_ - fewer));
        waiting_ -= fewer;
    };
    Trace(TallyEvent::RunWaits, ThreadId());
    tell(0);
    // A process that frees the run may die before it wakes us: look now and then.
    constexpr std::chrono::milliseconds kLook(500);
    bool mayRun = false, isClosing = false;
    while (!mayRun && !isClosing) {
        {
            std::unique_lock guard(wakeLock_);
            // Wake leaves the thread's id in the set, so a wake that comes before this wait is not
            // lost. The id is erased afterwards, or the next wait would end at once.
            woken_.wait_for(guard, kLook, [&] { return isClosing_ || wokenThreads_.contains(ThreadId()); });
            wokenThreads_.erase(ThreadId());
            isClosing = isClosing_;
        }
        // Taken only after wakeLock_ is free: Wake takes wakeLock_ with the table locked, and the
        // opposite order here could block both.
        const Locked locked(*this);
        // While this thread slept its entry may have been freed and given to another run, so kind,
        // process and instance must all still match.
        if (!locked || !Rules().IsInUse(first, Kind::Running, ProcessId()) || table_.At(first).instance != instance)
            isClosing = true;  // somebody removed this process from the table
        // The entry decides, not the waking: after a wake without cause or a mere timeout, the
        // loop goes round again.
        mayRun = !isClosing && !table_.At(first).waits;
    }
    Trace(mayRun ? TallyEvent::RunGoesOn : TallyEvent::RunNoLongerWaits, ThreadId());
    tell(1);
    return mayRun;
}

int32_t OpenTable::AddPending(const Run& run, const Wanted& wanted) {
    if (settings_.isDisabled) return TALLY_NOTHING_TRACKED;
    const Locked locked(*this);
    if (!locked) return TALLY_FAILED;
    std::optional<int32_t> entry;
    // Grows as AddRun does, but never waits: a pending entry comes back at once, or a failure when
    // the table cannot grow.
    do entry = Rules().EnterPending(run, wanted);
    while (!entry && Grow());
    return entry.value_or(TALLY_FAILED);
}

int32_t OpenTable::Remove(int32_t entry, Kind kind, uint32_t process) {
    if (entry == TALLY_NOTHING_TRACKED) return 1;
    const Locked locked(*this);
    // An entry that is no longer in use, or that is of another kind or process, is left alone and
    // gives 0.
    if (!locked || !Rules().IsInUse(entry, kind, process)) return 0;
    std::vector<Woken> woken;
    Rules().Leave(entry, woken);
    Wake(woken);
    return 1;
}

void OpenTable::RemoveProcess(uint32_t process) {
    const Locked locked(*this);
    if (!locked) return;
    std::vector<Woken> woken;
    Rules().LeaveAll(process, woken);
    // Threads of the process that is leaving need no waking, and a record for them would only take
    // up room.
    std::erase_if(woken, [&](const Woken& one) { return one.process == process; });
    Wake(woken);
}

/// With the table locked.
void OpenTable::Wake(const std::vector<Woken>& woken) {
    for (const Woken& one : woken) {
        // Threads of this process are reached directly. For another process a record goes into the
        // table, and that process's worker finds it on one of its rounds.
        if (one.process == ProcessId()) {
            const std::lock_guard guard(wakeLock_);
            wokenThreads_.insert(one.thread);
            woken_.notify_all();
            continue;
        }
        Trace(TallyEvent::WakesOtherProcess, one.process, one.thread);
        const int32_t index = table_.TakeWaiting();
        if (index == kNone) {
            Trace(TallyEvent::CannotWakeAtOnce);  // that thread looks by itself soon
        } else {
            table_.Set(table_.WaitingAt(index).process, one.process);
            table_.Set(table_.WaitingAt(index).thread, one.thread);
        }
        // Kept record by record, so that an undo after a death does not take back those already
        // complete.
        journal_->Keep();
    }
}

// ---------------------------------------------------------------------------------------------------------- The worker

void OpenTable::Work() {
    // Dead processes are looked for every 20 seconds, but every second while a run of this process
    // waits, since a dead one may be what holds it up.
    constexpr int64_t kCheck = 20 * kNanosecondsPerSecond, kCheckWhileWaiting = kNanosecondsPerSecond;
    int64_t checked = 0;
    do {
        // Within this loop, continue leads to the condition at the end, so each skipped round
        // still pauses and still notices Stop.
        if (!guard_) continue;
        if (isListOld_) UpdateList();
        const int64_t now = SteadyNanoseconds();
        const bool mustCheck = now - checked > (waiting_ ? kCheckWhileWaiting : kCheck);
        {
            // A cheap look without the shared lock, which spares the other processes on most
            // rounds. The number is compared first, because the count of waiting threads means
            // something only in the current table.
            const std::lock_guard guard(own_);
            if (!mustCheck && tableNumber_ == guard_->table && !table_.Head().waitingUsed) continue;
        }
        const Locked locked(*this);
        if (!locked) continue;
        for (int32_t index = table_.Head().waiting.first; index != kNone;) {
            // A copy, because its next is still needed after the record has been freed.
            const WaitingThread waiting = table_.WaitingAt(index);
            if (waiting.process == ProcessId()) {
                Trace(TallyEvent::IsWokenByOther, waiting.process, waiting.thread);
                table_.FreeWaiting(index);
                journal_->Keep();
                Wake({{waiting.process, waiting.thread}});
            }
            index = waiting.next;
        }
        if (mustCheck) CheckProcesses();
        // Set only after the check was made: when the lock could not be had, the next round tries
        // again.
        if (mustCheck) checked = now;
    } while (!stop_.WaitFor(settings_.interval));
}

/// With the table locked: one process less has it open.
void OpenTable::Leave(Guard::Process& process) {
    Header& head = table_.Head();
    --head.processes;
    // Tested first, as the count is unsigned and would wrap round below 0.
    if (process.isKeeper && head.keepers != 0) --head.keepers;
    head.listStamp = Now();
    // An id of 0 marks the place as free for the next process that opens the table.
    process.id = 0;
}

/// With the table locked: what belongs to dead processes goes.
void OpenTable::CheckProcesses() {
    for (Guard::Process& process : guard_->processes) {
        // A dead process has no start time and a reused id has a different one; neither equals the
        // stored time, so both count as dead.
        if (!process.id || ProcessStart(process.id) == process.start) continue;
        std::vector<Woken> woken;
        Rules().LeaveAll(process.id, woken);
        for (int32_t index = table_.Head().waiting.first; index != kNone;) {
            // Read before the record is freed, since freeing changes its links.
            const int32_t next = table_.WaitingAt(index).next;
            if (table_.WaitingAt(index).process == process.id) table_.FreeWaiting(index);
            journal_->Keep();
            index = next;
        }
        std::erase_if(woken, [&](const Woken& one) { return one.process == process.id; });
        Wake(woken);
        // Last, after the entries and records are gone: if this process dies midway, the place
        // still names the dead one and a later check finishes the work.
        Leave(process);
        isListOld_ = true;
    }
}

/// A process that closes the table.
void OpenTable::Forget(uint32_t id) {
    const Locked locked(*this);
    if (!locked) return;
    // The entries have already gone in RemoveProcess; what is left is the place in the guard and
    // the counts.
    for (Guard::Process& process : guard_->processes) {
        if (process.id != id) continue;
        Leave(process);
        Trace(TallyEvent::ProcessLeaves, table_.Head().processes);
    }
}

// ------------------------------------------------------------------------------------------------- For those who watch

void OpenTable::SetCallbacks(const TallyCallbacks* callbacks) {
    // The same lock under which WaitFor tells its counts, so none is still being told to the old
    // callbacks once this returns. A null pointer or a structure of another size clears them all.
    const std::lock_guard guard(callbackLock_);
    callbacks_ = callbacks && callbacks->dwSize == sizeof(TallyCallbacks) ? *callbacks : TallyCallbacks();
}

Block OpenTable::Details(uint32_t process) {
    constexpr uint32_t kType = 8;
    constexpr size_t kAdapterSize = 11, kNameSize = 264;
    enum : uint8_t { kReads = 2, kReadsAndWrites = 3, kWrites = 4, kReadsAlone = 23 };
    std::string records;
    uint32_t count = 0;
    const Locked locked(*this);
    // An empty block means that the table could not be locked; when nothing waits, the block still
    // has its header, with a count of 0.
    if (!locked) return {};
    for (int32_t index = table_.Head().entries.first; index != kNone; index = table_.At(index).next) {
        const Entry& entry = table_.At(index);
        // Only entries of the given process that wait, and for which a blocker is found, make a
        // record.
        const int32_t blocker = entry.waits && entry.process == process ? Rules().BlockerOf(index) : kNone;
        if (blocker == kNone) continue;
        const Entry& holder = table_.At(blocker);
        // First the waiting side, its component, instance and direction as two opposite flags,
        // then the component and instance of the one that blocks it.
        for (const uint32_t number :
             {uint32_t{entry.component}, static_cast<uint32_t>(entry.instance), uint32_t{entry.isInput},
              uint32_t{!entry.isInput}, uint32_t{holder.component}, static_cast<uint32_t>(holder.instance)})
            AppendBe(records, number);
        const bool isWritten = entry.use == Use::Write;
        records += static_cast<char>(!entry.isInput           ? kWrites
                                     : isWritten              ? kReadsAndWrites
                                     : entry.use == Use::Read ? kReads
                                                              : kReadsAlone);
        // Cleared and of fixed width, so each record has the same length: 24 bytes of numbers, 1
        // for the use and 275 of texts, 300 in all.
        std::array<char, kAdapterSize + kNameSize> texts = {};
        CopyText(texts.data(), kAdapterSize, GetAdptString(entry.adapter, AdapterText::ShortName));
        CopyText(texts.data() + kAdapterSize, kNameSize, table_.NameOf(table_.ResourceAt(entry.resource)));
        records.append(texts.data(), texts.size());
        ++count;
    }
    std::string block;
    constexpr uint32_t kHeaderSize = 16;
    // Put in front at the end, as size and count are known only now. The size includes the header:
    // two records give 16 + 600 = 616.
    for (const uint32_t number : {static_cast<uint32_t>(kHeaderSize + records.size()), kType, count, uint32_t{0}})
        AppendBe(block, number);
    block += records;
    return Block::CopyOf(block.data(), block.size());
}

bool OpenTable::Dump(TallyDump& dump, bool locks) {
    const auto copy = [&] {
        // The pointers below lead into this copy, not into the table, so they hold after the table
        // changes or moves. The block gives up its memory at the end, and it then belongs to
        // whoever holds the dump.
        Block block = Block::CopyOf(table_.Data(), table_.Head().size);
        const Places& places = table_.Layout();
        const char* data = block.As<char>();
        dump = {.copy = data,
                .header = data,
                .marker = data + offsetof(Header, marker),
                .entries = data + places.entries,
                .resources = data + places.resources,
                .waiting = data + places.waiting,
                .names = data + places.names};
        (void)block.Release();
        return true;
    };
    if (!locks) {
        // Keeps off only this process's own threads. Another process may write to a shared table
        // during the copy, and the table is the one mapped last, even if it has moved since.
        const std::lock_guard guard(own_);
        return copy();
    }
    const Locked locked(*this);
    return locked && copy();
}

}  // namespace weft::tally
