#include "platform/threads.h"

#include <map>

#include "host/immortal.h"
#include "host/per_thread.h"
#include "host/process.h"
#include "platform/base/entry.h"

using namespace weft;
using namespace weft::platform;

// ---------------------------------------------------------------------------------------------------------- Semaphores

struct QPISEM {
    Semaphore semaphore;
};

int qpiSemCreate(QPISEM** semaphore, int maximum, int initial) {
    return Enter(__func__, [&] {
        QPISEM*& made = Require(semaphore);
        if (maximum <= 0 || initial < 0 || initial > maximum) Refuse(QPI_NO_MEMORY);
        made = new QPISEM{{static_cast<uint32_t>(maximum), static_cast<uint32_t>(initial)}};
    });
}

int qpiSemDestroy(QPISEM* semaphore) {
    return Enter(__func__, [&] { std::unique_ptr<QPISEM> owned(&Require(semaphore)); });
}

int qpiSemAcquire(QPISEM* semaphore, int seconds) {
    return Enter(__func__, [&]() -> int {
        Semaphore& wanted = Require(semaphore).semaphore;
        if (seconds > 0 && !wanted.AcquireFor(std::chrono::seconds(seconds))) return QPI_UNKNOWN_ERROR;
        if (seconds <= 0) wanted.Acquire();
        return QPI_SUCCESS;
    });
}

int qpiSemRelease(QPISEM* semaphore) {
    return Enter(__func__, [&] { Require(semaphore).semaphore.Release(); });
}

int qpiSemWaitCount(QPISEM* semaphore, int* count) {
    return Enter(__func__, [&] {
        Semaphore& asked = Require(semaphore).semaphore;
        Require(count) = static_cast<int>(asked.Waiting());
    });
}

// ------------------------------------------------------------------------------------------------------------- Threads

struct QPITHREAD {
    Thread thread;  ///< empty for a thread that was started elsewhere
};

namespace {

using ThreadRecord = std::shared_ptr<QPITHREAD>;

/// The handles that callers hold, so that a stale one is told apart.
class ThreadHandles {
  public:
    QPITHREAD* Add(ThreadRecord record) {
        std::lock_guard guard(lock_);
        return records_.emplace(record.get(), std::move(record)).first->first;
    }
    ThreadRecord Find(QPITHREAD* handle) {
        std::lock_guard guard(lock_);
        auto found = records_.find(handle);
        return found == records_.end() ? nullptr : found->second;
    }
    bool Close(QPITHREAD* handle) {
        std::lock_guard guard(lock_);
        return records_.erase(handle) != 0;
    }

  private:
    std::mutex lock_;
    std::map<QPITHREAD*, ThreadRecord> records_;
};

ThreadHandles& Handles() {
    static Immortal<ThreadHandles> handles;
    return *handles;
}

/// A thread may ask for itself after its handle was closed.
ThreadRecord& Self() {
    return PerThread<ThreadRecord>::Get();
}

using CountChange = std::optional<uint32_t> (Thread::*)();

int ChangeSuspension(QPITHREAD* handle, unsigned* before, CountChange change) {
    ThreadRecord record = Handles().Find(handle);
    std::optional<uint32_t> count = record ? (record->thread.*change)() : std::nullopt;
    if (!count) return -1;
    if (before) *before = *count;
    return 0;
}

}  // namespace

int qpiThreadCreate(QPITHREADPROC entry, void* argument, int flags, const QPITHREADATTR* attributes,
                    QPITHREAD** thread) {
    if (thread) *thread = nullptr;
    if (!entry) return QPI_THREAD_ERROR;
    try {
        auto record = std::make_shared<QPITHREAD>();
        std::error_code error;
        // Starts when the record is complete: the new thread may use its own handle at once.
        record->thread = Thread::Start(
            [=] {
                Self() = record;
                return entry(argument);
            },
            {.stackSize = attributes ? attributes->stackSize : 0, .suspended = true}, &error);
        if (!record->thread) return error.value();
        if (!(flags & QPI_THREAD_DETACHED) && thread) *thread = Handles().Add(record);
        if (!(flags & QPI_THREAD_SUSPENDED)) record->thread.Resume();
        return 0;
    } catch (const std::bad_alloc&) {
        return static_cast<int>(std::errc::not_enough_memory);
    }
}

int qpiThreadSuspend(QPITHREAD* thread, unsigned* before) {
    return ChangeSuspension(thread, before, &Thread::Suspend);
}

int qpiThreadResume(QPITHREAD* thread, unsigned* before) {
    return ChangeSuspension(thread, before, &Thread::Resume);
}

int qpiThreadJoin(QPITHREAD* thread, int flags, unsigned* exitCode) {
    ThreadRecord record = Handles().Find(thread);
    std::optional<uint32_t> code = record ? record->thread.Join() : std::nullopt;
    if (!code) return QPI_THREAD_ERROR;
    if (exitCode) *exitCode = *code;
    if (!(flags & QPI_THREAD_KEEP)) Handles().Close(thread);
    return 0;
}

int qpiThreadDetach(QPITHREAD* thread) {
    return Handles().Close(thread) ? 0 : QPI_THREAD_ERROR;
}

void qpiThreadExit(unsigned exitCode) {
    ExitThread(exitCode);
}

QPITHREAD* qpiThreadSelf() {
    ThreadRecord& self = Self();
    if (!self) self = std::make_shared<QPITHREAD>();
    return self.get();
}

unsigned qpiThreadId() {
    return ThreadId();
}

unsigned qpiProcessId() {
    return ProcessId();
}

void qpiSleep(unsigned milliseconds) {
    Sleep(std::chrono::milliseconds(milliseconds));
}

// --------------------------------------------------------------------------------------------------- Critical sections

namespace {

static_assert(sizeof(CriticalSection) <= sizeof(QPICRITSECT) && alignof(CriticalSection) <= alignof(QPICRITSECT));

template <class Use>
int WithSection(QPICRITSECT* section, Use use) {
    if (!section) return -1;
    use(reinterpret_cast<CriticalSection*>(section));
    return 0;
}

}  // namespace

int qpiCriticalSectionInitialize(QPICRITSECT* section) {
    return WithSection(section, [](CriticalSection* lock) { new (lock) CriticalSection; });
}

int qpiCriticalSectionEnter(QPICRITSECT* section) {
    return WithSection(section, [](CriticalSection* lock) { lock->lock(); });
}

int qpiCriticalSectionLeave(QPICRITSECT* section) {
    return WithSection(section, [](CriticalSection* lock) { lock->unlock(); });
}

int qpiCriticalSectionDestroy(QPICRITSECT* section) {
    return WithSection(section, [](CriticalSection* lock) { std::destroy_at(lock); });
}

// -------------------------------------------------------------------------------------------------- One value a thread

struct QPITLS {
    TlsSlot slot;
};

QPITLS* qpiTlsCreate(void (*atThreadEnd)(void* value)) {
    try {
        return new QPITLS{TlsSlot(atThreadEnd)};
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void qpiTlsDestroy(QPITLS* slot) {
    std::unique_ptr<QPITLS> owned(slot);
}

int qpiTlsSetValue(QPITLS* slot, void* value) {
    if (!slot) return 0;
    try {
        slot->slot.Set(value);
        return 1;
    } catch (const std::bad_alloc&) {
        return 0;
    }
}

void* qpiTlsGetValue(QPITLS* slot) {
    return slot ? slot->slot.Get() : nullptr;
}

// ---------------------------------------------------------------------------------------------------------------- Once

namespace {

struct OnceRuns {
    struct Run {
        uintptr_t number;  ///< also in the control: memory that was used anew is a new control
        uint32_t thread;
        bool isDone = false;
    };
    std::mutex lock;
    std::condition_variable done;
    std::map<const void*, Run> runs;  ///< by the control's address
    uintptr_t count = 0;
};

}  // namespace

int qpiThreadOnce(QPIONCE* control, void (*routine)(void)) {
    constexpr int kFailed = 22;
    if (!control || !routine) return kFailed;
    static Immortal<OnceRuns> all;
    try {
        std::unique_lock guard(all->lock);
        auto [entry, isFirst] = all->runs.try_emplace(control);
        OnceRuns::Run& run = entry->second;
        if (!isFirst && control->mark == reinterpret_cast<void*>(run.number)) {
            if (run.thread != ThreadId()) all->done.wait(guard, [&] { return run.isDone; });
            return 0;
        }
        run = {++all->count, ThreadId()};
        control->mark = reinterpret_cast<void*>(run.number);
        guard.unlock();
        routine();
        guard.lock();
        run.isDone = true;
        all->done.notify_all();
        return 0;
    } catch (const std::bad_alloc&) {
        return kFailed;
    }
}

// ----------------------------------------------------------------------------------------------------- Exceptions in C

namespace {
thread_local QPICEXFRAME* innermost = nullptr;
}

int qpiCExTry(QPICEXFRAME* frame) {
    frame->previous = innermost;
    innermost = frame;
    return 1;
}

int qpiCExCatch(QPICEXFRAME* frame) {
    innermost = frame->previous;
    return 1;
}

QPICEXFRAME* qpiCExThrow() {
    return innermost;
}
