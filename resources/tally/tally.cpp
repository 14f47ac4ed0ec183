#include "resources/tally/tally.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <set>

#include "formats/adapters.h"
#include "host/blocks.h"
#include "host/bytes.h"
#include "host/clock.h"
#include "host/process.h"
#include "host/settings.h"
#include "host/shared_memory.h"
#include "host/threads.h"
#include "resources/tally/process_list.h"
#include "resources/tally/runs.h"

using namespace weft;
using namespace weft::tally;

namespace {

constexpr uint32_t kMegabyte = 1024 * 1024;
constexpr uint32_t kGrowth = 10 * kMegabyte;
constexpr uint32_t kMostMegabytes = 1024;
constexpr uint32_t kDisabledSize = 10'240;
constexpr int32_t kNoInstance = -1;

/// What guards a shared table. Its memory has a name of its own and stays while the table moves.
struct Guard {
    SharedLock lock;
    int64_t table = 0;  ///< the number that the table's memory is named by now
    struct Process {
        uint32_t id;
        uint32_t isKeeper;
        uint64_t start;
    };
    std::array<Process, 500> processes = {};
    Journal journal;
};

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
    for (;; ++number) {
        // What a table of that name held before belongs to nobody.
        SharedMemory::Remove(TableName(guard, number));
        SharedMemory memory(TableName(guard, number), size, fill);
        if (memory.Error() != std::errc::permission_denied) return memory;
    }
}

struct Settings {
    uint32_t size = 0;
    bool isDisabled = false, isShared = false;
    std::chrono::milliseconds interval{10};
};

/// What a status record of the Launcher gets, by byte offset.
constexpr size_t kStatWaiting = 44, kStatRefused = 116;
constexpr int32_t kCountOfWaiting = 3;

}  // namespace

/// The table as this process has it open.
struct TallyTable {
    TallyTable(TraceCallback traceCallback) : trace_(traceCallback) {}
    ~TallyTable() { Stop(); }

    bool Open(const char* settings, bool isKeeper, bool isShared, uint32_t megabytes);
    void Close();

    int32_t AddRun(const Run& run, std::vector<Wanted> wanted);
    int32_t AddPending(const Run& run, const Wanted& wanted);
    int32_t Remove(int32_t entry, Kind kind, uint32_t process);
    void RemoveProcess(uint32_t process);
    Block Details(uint32_t process);
    bool Dump(TallyDump& dump, bool locks);
    int32_t Move();

    bool IsDisabled() const { return settings_.isDisabled; }
    void SetCallbacks(const TallyCallbacks* callbacks);
    uint32_t Waiting() const { return waiting_; }
    uint32_t Refused() const { return refused_; }

    template <class... Values>
    void Trace(const ToldEvent<TallyEvent>& told, const Values&... values) {
        Tell(told.event, kNoInstance, static_cast<int32_t>(told.where.line()), {TemplateValue(values)...});
    }

  private:
    /// The table, for one thread of one process at a time.
    class Locked {
      public:
        explicit Locked(TallyTable& tally) : tally_(tally), own_(tally.own_) { isHeld_ = tally.Lock(); }
        ~Locked() {
            if (isHeld_ && tally_.guard_) tally_.guard_->lock.Unlock();
        }
        explicit operator bool() const { return isHeld_; }

      private:
        TallyTable& tally_;
        std::lock_guard<std::mutex> own_;
        bool isHeld_;
    };

    bool OpenShared(bool isKeeper);
    bool Lock();
    bool MapTable();
    bool Grow();
    void UpdateList();
    Runs Rules() { return {table_, *journal_, runTrace_}; }

    void Tell(TallyEvent event, int32_t instance, int32_t line, std::initializer_list<TemplateValue> values) const {
        const TraceForm& form = kTallyForms[static_cast<size_t>(event)];
        if (trace_) trace_(form.number, FillTemplate(form.values, values).c_str(), instance, "resmgr", line);
    }
    void TellSize() {
        const Header& head = table_.Head();
        Trace(TallyEvent::TableIsMade, head.entryCount, head.resourceCount, head.size);
    }
    void Wake(const std::vector<Woken>& woken);
    bool WaitFor(int32_t first, int32_t instance);
    void Work();
    void Stop();
    void CheckProcesses();
    void Leave(Guard::Process& process);
    void Forget(uint32_t process);

    const TraceCallback trace_;
    const RunTrace runTrace_ = [this](TallyEvent event, int32_t instance, std::initializer_list<TemplateValue> values) {
        Tell(event, instance, 0, values);
    };
    Settings settings_;
    std::string folder_;
    std::atomic<bool> isListOld_ = false;  ///< the table moved, or processes died

    std::mutex own_;  ///< taken before the shared lock
    SharedMemory guardMemory_, tableMemory_;
    Guard* guard_ = nullptr;  ///< null when the table is this process's own
    int64_t guardNumber_ = 0, tableNumber_ = 0;
    std::vector<char> ownMemory_;
    std::unique_ptr<Journal> ownJournal_;
    Journal* journal_ = nullptr;
    Table table_;

    std::mutex callbackLock_;
    TallyCallbacks callbacks_ = {};
    std::atomic<uint32_t> waiting_ = 0, refused_ = 0;

    std::mutex wakeLock_;
    std::condition_variable woken_;
    std::set<uint32_t> wokenThreads_;  ///< also those that do not sleep yet
    bool isClosing_ = false;
    Event stop_;
    Thread worker_;
};

// ------------------------------------------------------------------------------------------------- Opening and closing

bool TallyTable::Open(const char* path, bool isKeeper, bool isShared, uint32_t megabytes) {
    const std::string_view given = TextView(path);
    const IniFile ini =
        IniFile::Load(given.empty() ? JoinPath(HomeFolder(), "vrx.ini") : std::string(given)).value_or(IniFile());
    const auto number = [&](const char* name, int64_t otherwise) {
        return ini.GetNumber("Resource Manager", name, otherwise);
    };
    constexpr int64_t kUsualMegabytes = 10, kUsualInterval = 10;
    int64_t wanted = megabytes ? megabytes : number("TableSize", kUsualMegabytes);
    if (wanted < 1) {
        Trace(TallyEvent::BadTableSize, wanted);
        wanted = kUsualMegabytes;
    }
    settings_.size = static_cast<uint32_t>(std::min<int64_t>(wanted, kMostMegabytes)) * kMegabyte;
    settings_.isDisabled = number("Disable", 0) != 0;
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
        ++table_.Head().processes;
        TellSize();
    }
    std::error_code error;
    worker_ = Thread::Start([this] { return Work(), 0; }, {}, &error);
    if (error) Trace(TallyEvent::HasNoWorker, error.value());
    return !error;
}

bool TallyTable::OpenShared(bool isKeeper) {
    constexpr int64_t kGuardBit = 0x4000000, kTableBit = 0x2000000;
    folder_ = ProcessList::Folder();
    const ProcessList list(folder_);
    if (!list.IsLocked()) Trace(TallyEvent::ListStaysLocked, folder_);
    ProcessFile file = list.Read().value_or(ProcessFile());
    const bool isFirst = !file.guard;
    if (isFirst) file = {ProcessId() | kGuardBit, ProcessId() | kTableBit, {}};
    Trace(isFirst ? TallyEvent::MakesSharedTable : TallyEvent::FindsSharedTable, file.guard, file.table);
    std::erase_if(file.processes, [](uint32_t process) { return !ProcessStart(process); });
    file.processes.push_back(ProcessId());
    if (!list.Write(file)) {
        Trace(TallyEvent::ListCannotBeWritten, folder_);
        return false;
    }
    const auto openGuard = [&] {
        guardMemory_ = SharedMemory(GuardName(file.guard), sizeof(Guard), [&](void* memory) {
            MakeTable(file.guard, file.table, settings_.size,
                      [&](void* data) { Table::Format(data, settings_.size, Now()); });
            (new (memory) Guard)->table = file.table;
        });
        return guardMemory_.Error() != std::errc::permission_denied;
    };
    const ProcessFile wanted = file;
    while (!openGuard()) ++file.guard;
    guardNumber_ = file.guard;
    const bool hasMoved = file.guard != wanted.guard || file.table != wanted.table;
    if (hasMoved) list.Write(file);
    if (!guardMemory_) {
        Trace(TallyEvent::GuardCannotBeHad, guardMemory_.Error().message());
        return false;
    }
    if (guardMemory_.IsNew() != isFirst) Trace(TallyEvent::GuardIsUnexpected, guardMemory_.IsNew(), isFirst);
    Trace(TallyEvent::SharedTableIsOpen, file.guard, file.table);
    guard_ = guardMemory_.As<Guard>();
    journal_ = &guard_->journal;
    {
        const Locked locked(*this);
        if (!locked) {
            Trace(TallyEvent::CannotBeEntered);
            if (guardMemory_.IsNew()) SharedMemory::Remove(GuardName(guardNumber_));
            return false;
        }
        CheckProcesses();
        const auto free = std::find_if(guard_->processes.begin(), guard_->processes.end(),
                                       [](const Guard::Process& process) { return process.id == 0; });
        if (free != guard_->processes.end()) *free = {ProcessId(), isKeeper, ProcessStart(ProcessId()).value_or(0)};
        ++table_.Head().processes;
        if (isKeeper) ++table_.Head().keepers;
        TellSize();
        if (table_.Head().size != settings_.size) Trace(TallyEvent::HasOtherSize, settings_.size, table_.Head().size);
    }
    return true;
}

void TallyTable::Stop() {
    {
        const std::lock_guard guard(wakeLock_);
        isClosing_ = true;
        woken_.notify_all();
    }
    stop_.Set();
    worker_.Join();
}

void TallyTable::Close() {
    Trace(TallyEvent::Closes);
    Stop();
    if (!guard_) {
        const Locked locked(*this);
        Trace(TallyEvent::RunsWaitAtEnd, waiting_.load());
        Trace(TallyEvent::ThreadsWaitAtEnd, table_.Head().waitingUsed);
        Trace(TallyEvent::EntriesAtEnd, table_.Head().entriesUsed);
        Trace(TallyEvent::ResourcesAtEnd, table_.Head().resourcesUsed);
    }
    while (waiting_) Sleep(std::chrono::milliseconds(1));
    RemoveProcess(ProcessId());
    if (guard_) {
        const ProcessList list(folder_);
        ProcessFile file = list.Read().value_or(ProcessFile());
        std::erase_if(file.processes, [](uint32_t id) { return id == ProcessId() || !ProcessStart(id); });
        Forget(ProcessId());
        list.Write(file);
        if (file.processes.empty()) {
            SharedMemory::Remove(TableName(guardNumber_, guard_->table));
            SharedMemory::Remove(GuardName(guardNumber_));
            Trace(TallyEvent::SharedTableIsRemoved);
        }
    }
    Trace(TallyEvent::IsClosed);
}

// ------------------------------------------------------------------------------------------------------------ The lock

bool TallyTable::Lock() {
    if (!guard_) return true;
    const SharedLock::Guarded state = guard_->lock.Lock();
    if (state == SharedLock::Guarded::Lost || !MapTable()) {
        if (state != SharedLock::Guarded::Lost) guard_->lock.Unlock();
        Trace(TallyEvent::CannotLock);
        return false;
    }
    if (state == SharedLock::Guarded::MaybeHalfChanged) {
        journal_->Undo(table_.Data());
        guard_->lock.Mended();
        CheckProcesses();
    }
    return true;
}

/// The table may have moved since this process used it last.
bool TallyTable::MapTable() {
    if (tableMemory_ && tableNumber_ == guard_->table) return true;
    SharedMemory memory = SharedMemory::Find(TableName(guardNumber_, guard_->table), sizeof(Header));
    if (!memory) {
        Trace(TallyEvent::CannotAttach, memory.Error().value());
        return false;
    }
    tableMemory_ = std::move(memory);
    tableNumber_ = guard_->table;
    table_ = Table(tableMemory_.Data(), journal_);
    return true;
}

/// To larger memory. Whoever dies before the new number stands leaves the old table.
bool TallyTable::Grow() {
    const uint32_t size = table_.Head().size + kGrowth;
    if (size / kMegabyte > kMostMegabytes + kGrowth / kMegabyte) {
        Trace(TallyEvent::HasMostMemory, table_.Head().size);
        return false;
    }
    Trace(TallyEvent::Grows, size);
    if (!guard_) {
        std::vector<char> memory(size);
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
    const int64_t before = std::exchange(guard_->table, next);
    SharedMemory::Remove(TableName(guardNumber_, before));
    isListOld_ = true;
    return MapTable();
}

int32_t TallyTable::Move() {
    {
        const Locked locked(*this);
        if (!locked || !Grow()) return -1;
    }
    if (guard_) UpdateList();
    return 1;
}

/// Never with the table locked: whoever starts takes the list first.
void TallyTable::UpdateList() {
    const ProcessList list(folder_);
    isListOld_ = false;
    std::optional<ProcessFile> file = list.Read();
    if (!file) return;
    file->table = guard_->table;
    std::erase_if(file->processes, [](uint32_t process) { return !ProcessStart(process); });
    list.Write(*file);
}

// ---------------------------------------------------------------------------------------------------------------- Runs

int32_t TallyTable::AddRun(const Run& run, std::vector<Wanted> wanted) {
    if (settings_.isDisabled) return TALLY_NOTHING_TRACKED;
    Entered entered;
    {
        const Locked locked(*this);
        if (!locked) return TALLY_FAILED;
        do entered = Rules().Enter(run, wanted);
        while (entered.result == EnterResult::Full && Grow());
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

bool TallyTable::WaitFor(int32_t first, int32_t instance) {
    const auto tell = [&](uint32_t count) {
        void (*onCount)(int32_t, int32_t) = nullptr;
        {
            const std::lock_guard guard(callbackLock_);
            onCount = callbacks_.onCount;
        }
        if (onCount) onCount(kCountOfWaiting, static_cast<int32_t>(count));
    };
    Trace(TallyEvent::RunWaits, ThreadId());
    tell(waiting_);
    // A process that frees the run may die before it wakes us: look now and then.
    constexpr std::chrono::milliseconds kLook(500);
    bool mayRun = false, isClosing = false;
    while (!mayRun && !isClosing) {
        {
            std::unique_lock guard(wakeLock_);
            woken_.wait_for(guard, kLook, [&] { return isClosing_ || wokenThreads_.contains(ThreadId()); });
            wokenThreads_.erase(ThreadId());
            isClosing = isClosing_;
        }
        const Locked locked(*this);
        if (!locked || !Rules().IsInUse(first, Kind::Running, ProcessId()) || table_.At(first).instance != instance)
            isClosing = true;  // somebody removed this process from the table
        mayRun = !isClosing && !table_.At(first).waits;
    }
    Trace(mayRun ? TallyEvent::RunGoesOn : TallyEvent::RunNoLongerWaits, ThreadId());
    tell(waiting_ - 1);
    --waiting_;
    return mayRun;
}

int32_t TallyTable::AddPending(const Run& run, const Wanted& wanted) {
    if (settings_.isDisabled) return TALLY_NOTHING_TRACKED;
    const Locked locked(*this);
    if (!locked) return TALLY_FAILED;
    std::optional<int32_t> entry;
    do entry = Rules().EnterPending(run, wanted);
    while (!entry && Grow());
    return entry.value_or(TALLY_FAILED);
}

int32_t TallyTable::Remove(int32_t entry, Kind kind, uint32_t process) {
    if (entry == TALLY_NOTHING_TRACKED) return 1;
    const Locked locked(*this);
    if (!locked || !Rules().IsInUse(entry, kind, process)) return 0;
    std::vector<Woken> woken;
    Rules().Leave(entry, woken);
    Wake(woken);
    return 1;
}

void TallyTable::RemoveProcess(uint32_t process) {
    const Locked locked(*this);
    if (!locked) return;
    std::vector<Woken> woken;
    Rules().LeaveAll(process, woken);
    std::erase_if(woken, [&](const Woken& one) { return one.process == process; });
    Wake(woken);
}

/// With the table locked.
void TallyTable::Wake(const std::vector<Woken>& woken) {
    for (const Woken& one : woken) {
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
        journal_->Keep();
    }
}

// ---------------------------------------------------------------------------------------------------------- The worker

void TallyTable::Work() {
    constexpr int64_t kCheck = 20 * kNanosecondsPerSecond, kCheckWhileWaiting = kNanosecondsPerSecond;
    int64_t checked = 0;
    do {
        if (!guard_) continue;
        if (isListOld_) UpdateList();
        const int64_t now = SteadyNanoseconds();
        const bool mustCheck = now - checked > (waiting_ ? kCheckWhileWaiting : kCheck);
        {
            const std::lock_guard guard(own_);
            if (!mustCheck && tableNumber_ == guard_->table && !table_.Head().waitingUsed) continue;
        }
        const Locked locked(*this);
        if (!locked) continue;
        for (int32_t index = table_.Head().waiting.first; index != kNone;) {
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
        if (mustCheck) checked = now;
    } while (!stop_.WaitFor(settings_.interval));
}

/// With the table locked: one process less has it open.
void TallyTable::Leave(Guard::Process& process) {
    Header& head = table_.Head();
    --head.processes;
    if (process.isKeeper && head.keepers != 0) --head.keepers;
    head.listStamp = Now();
    process.id = 0;
}

/// With the table locked: what belongs to dead processes goes.
void TallyTable::CheckProcesses() {
    for (Guard::Process& process : guard_->processes) {
        if (!process.id || ProcessStart(process.id) == process.start) continue;
        std::vector<Woken> woken;
        Rules().LeaveAll(process.id, woken);
        for (int32_t index = table_.Head().waiting.first; index != kNone;) {
            const int32_t next = table_.WaitingAt(index).next;
            if (table_.WaitingAt(index).process == process.id) table_.FreeWaiting(index);
            journal_->Keep();
            index = next;
        }
        std::erase_if(woken, [&](const Woken& one) { return one.process == process.id; });
        Wake(woken);
        Leave(process);
        isListOld_ = true;
    }
}

/// A process that closes the table.
void TallyTable::Forget(uint32_t id) {
    const Locked locked(*this);
    if (!locked) return;
    for (Guard::Process& process : guard_->processes) {
        if (process.id != id) continue;
        Leave(process);
        Trace(TallyEvent::ProcessLeaves, table_.Head().processes);
    }
}

// ------------------------------------------------------------------------------------------------- For those who watch

void TallyTable::SetCallbacks(const TallyCallbacks* callbacks) {
    const std::lock_guard guard(callbackLock_);
    callbacks_ = callbacks && callbacks->dwSize == sizeof(TallyCallbacks) ? *callbacks : TallyCallbacks();
}

Block TallyTable::Details(uint32_t process) {
    constexpr uint32_t kType = 8;
    constexpr size_t kAdapterSize = 11, kNameSize = 264;
    enum : uint8_t { kReads = 2, kReadsAndWrites = 3, kWrites = 4, kReadsAlone = 23 };
    std::string records;
    uint32_t count = 0;
    const Locked locked(*this);
    if (!locked) return {};
    for (int32_t index = table_.Head().entries.first; index != kNone; index = table_.At(index).next) {
        const Entry& entry = table_.At(index);
        const int32_t blocker = entry.waits && entry.process == process ? Rules().BlockerOf(index) : kNone;
        if (blocker == kNone) continue;
        const Entry& holder = table_.At(blocker);
        for (const uint32_t number :
             {uint32_t{entry.component}, static_cast<uint32_t>(entry.instance), uint32_t{entry.isInput},
              uint32_t{!entry.isInput}, uint32_t{holder.component}, static_cast<uint32_t>(holder.instance)})
            AppendBe(records, number);
        const bool isWritten = entry.use == Use::Write;
        records += static_cast<char>(!entry.isInput           ? kWrites
                                     : isWritten              ? kReadsAndWrites
                                     : entry.use == Use::Read ? kReads
                                                              : kReadsAlone);
        std::array<char, kAdapterSize + kNameSize> texts = {};
        CopyText(texts.data(), kAdapterSize, GetAdptString(entry.adapter, AdapterText::ShortName));
        CopyText(texts.data() + kAdapterSize, kNameSize, table_.NameOf(table_.ResourceAt(entry.resource)));
        records.append(texts.data(), texts.size());
        ++count;
    }
    std::string block;
    constexpr uint32_t kHeaderSize = 16;
    for (const uint32_t number : {static_cast<uint32_t>(kHeaderSize + records.size()), kType, count, uint32_t{0}})
        AppendBe(block, number);
    block += records;
    return Block::CopyOf(block.data(), block.size());
}

bool TallyTable::Dump(TallyDump& dump, bool locks) {
    const auto copy = [&] {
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
        const std::lock_guard guard(own_);
        return copy();
    }
    const Locked locked(*this);
    return locked && copy();
}

// ------------------------------------------------------------------------------------------------------------- Exports

namespace {

std::mutex openLock;
std::shared_ptr<TallyTable> openTable;

/// Keeps the table while a call uses it; null for any handle but the open one.
std::shared_ptr<TallyTable> Hold(const TallyTable* handle) {
    const std::lock_guard guard(openLock);
    return handle && handle == openTable.get() ? openTable : nullptr;
}

template <class Result, class Call>
Result With(const TallyTable* handle, Result otherwise, Call call) noexcept {
    try {
        const std::shared_ptr<TallyTable> table = Hold(handle);
        return table ? call(*table) : otherwise;
    } catch (const std::exception&) {
        return otherwise;
    }
}

/// Files by their absolute path, others by their command without passwords. Devices serve everyone at once.
std::string ResourceName(uint16_t adapter, const char* text, bool isInput) {
    if (adapter != kAdapterFile) return GetAdptMaskedCmd(TextView(text));
    const PathArg path = AbsolutePath(TextView(text), CurrentFolder());
    const std::string name = ResolvePath(isInput ? path : Exactly(path));
    const std::optional<FileInfo> info = GetFileInfo(Exactly(name));
    return info && info->isDevice ? std::string() : name;
}

bool IsTracked(uint16_t adapter, bool isInput) {
    if (adapter == kAdapterFile) return true;
    return adapter >= CARD_ADAPTER_FIRST_BY_NUMBER &&
           AdptTestCondition(adapter, isInput ? AdapterAbility::SharesSource : AdapterAbility::SharesTarget);
}

std::vector<Wanted> WantedBy(const CARDINFO* cards, uint32_t count, const int32_t* pending) {
    std::vector<Wanted> all;
    uint16_t numbers[2] = {};
    for (uint32_t i = 0; cards && i < count; ++i) {
        const CARDINFO& card = cards[i];
        const bool isInput = (card.byFlag & CARD_INPUT) != 0;
        const uint16_t number = ++numbers[isInput];
        if (!IsTracked(card.wIOType, isInput)) continue;
        Wanted wanted{.name = ResourceName(card.wIOType, card.szFileName, isInput),
                      .adapter = card.wIOType,
                      .card = number,
                      .isInput = isInput,
                      .pending = pending ? pending[i] : kNone};
        const bool isConsumed =
            card.wMapSuccessAction == OnSuccess::Delete || card.wMapSuccessAction == OnSuccess::WithContent;
        if (isInput && isConsumed) wanted.use = Use::Exclusive;
        if (!isInput || (!isConsumed && (card.byFlag & CARD_ALSO_WRITTEN))) wanted.use = Use::Write;
        if (!wanted.name.empty()) all.push_back(std::move(wanted));
    }
    return all;
}

}  // namespace

TallyTable* RMInit(const char* settings, TraceCallback trace, int32_t global, int32_t shared, uint32_t megabytes) {
    try {
        const std::lock_guard guard(openLock);
        if (openTable) return openTable.get();
        auto table = std::make_shared<TallyTable>(trace);
        if (!table->Open(settings, global != 0, shared != 0, megabytes)) return nullptr;
        openTable = std::move(table);
        return openTable.get();
    } catch (const std::exception&) {
        return nullptr;
    }
}

void RMDestroy(TallyTable* handle, uint32_t process) {
    With(handle, 0, [&](TallyTable& table) {
        if (process != ProcessId()) {
            table.RemoveProcess(process);
            return 0;
        }
        std::shared_ptr<TallyTable> closing;
        {
            const std::lock_guard guard(openLock);
            closing = std::exchange(openTable, nullptr);
        }
        if (closing) closing->Close();
        return 0;
    });
}

int32_t RMAddRunEntry(TallyTable* handle, int32_t component, const CARDINFO* cards, uint32_t cardCount,
                      const char* firstFile, const char* secondFile, int32_t instance, uint32_t process, uint8_t tag,
                      uint32_t, const int32_t* pending, const uint8_t*) {
    return With<int32_t>(handle, TALLY_FAILED, [&](TallyTable& table) -> int32_t {
        if (table.IsDisabled()) return TALLY_NOTHING_TRACKED;
        std::vector<Wanted> wanted = WantedBy(cards, cardCount, pending);
        for (const char* file : {firstFile, secondFile}) {
            if (!file || !*file) continue;
            Wanted further{.name = ResourceName(kAdapterFile, file, false), .use = Use::Write};
            if (!further.name.empty()) wanted.push_back(std::move(further));
        }
        return table.AddRun({{instance, process}, static_cast<uint16_t>(component), tag, ThreadId()},
                            std::move(wanted));
    });
}

int32_t RMAddPendingEntry(TallyTable* handle, uint32_t, uint16_t adapter, const char* resource, uint8_t tag, uint32_t,
                          uint32_t process) {
    return With<int32_t>(handle, TALLY_FAILED, [&](TallyTable& table) -> int32_t {
        if (table.IsDisabled() || !IsTracked(adapter, true)) return TALLY_NOTHING_TRACKED;
        Wanted wanted{.name = ResourceName(adapter, resource, true), .adapter = adapter, .isInput = true};
        if (wanted.name.empty()) return TALLY_NOTHING_TRACKED;
        return table.AddPending({{0, process}, 0, tag, 0}, wanted);
    });
}

int32_t RMRemoveRunEntry(TallyTable* handle, int32_t entry, uint32_t process) {
    return With(handle, 0, [&](TallyTable& table) { return table.Remove(entry, Kind::Running, process); });
}

int32_t RMRemovePendingEntry(TallyTable* handle, int32_t entry, uint32_t process) {
    return With(handle, 0, [&](TallyTable& table) { return table.Remove(entry, Kind::Pending, process); });
}

int32_t RM_RMSetCallbacks(TallyTable* handle, const TallyCallbacks* callbacks) {
    return With(handle, 0, [&](TallyTable& table) {
        table.SetCallbacks(callbacks);
        return callbacks ? static_cast<int32_t>(callbacks->dwSize) : 0;
    });
}

void RM_RMGetStats(TallyTable* handle, void* status) {
    With(handle, 0, [&](TallyTable& table) {
        const uint32_t waiting = table.Waiting(), refused = table.Refused();
        if (!status) return 0;
        std::memcpy(static_cast<char*>(status) + kStatWaiting, &waiting, sizeof waiting);
        std::memcpy(static_cast<char*>(status) + kStatRefused, &refused, sizeof refused);
        return 0;
    });
}

void* RM_RMGetDetails(TallyTable* handle, uint32_t process, uint16_t type, int32_t, int32_t* length, int32_t) {
    constexpr uint16_t kWaitingRuns = 8;
    return With<void*>(handle, nullptr, [&](TallyTable& table) -> void* {
        if (type != kWaitingRuns) return nullptr;
        Block block = table.Details(process);
        if (length) *length = static_cast<int32_t>(block.Size());
        return block.Release();
    });
}

void RM_RMFreeDetails(void* block) {
    BlockFree(block);
}

int32_t RMDumpTable(TallyTable* handle, TallyDump* dump, int32_t locks) {
    return With(handle, 0, [&](TallyTable& table) {
        if (dump && dump->copy && table.Dump(*dump, locks != 0)) return 1;
        table.Trace(TallyEvent::CannotBeCopied);
        return 0;
    });
}

int32_t RMFreeTableDump(TallyDump* dump) {
    if (dump) BlockFree(const_cast<void*>(std::exchange(dump->copy, nullptr)));
    return 1;
}

int32_t RMForceTableRealloc(TallyTable* handle) {
    return With(handle, 0, [&](TallyTable& table) { return table.Move(); });
}
