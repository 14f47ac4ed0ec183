// Semaphores, threads and counters of resources/primitives.h.

#include "host/threads.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "host/process.h"
#include "resources/primitives.h"

using namespace weft;

struct rm_semaphore {
    Semaphore semaphore;
};

struct rm_thread {
    Thread thread;
    // Shared with the thread's own function, which can thus set the flag even after the rm_thread
    // is deleted.
    std::shared_ptr<std::atomic<bool>> hasEnded = std::make_shared<std::atomic<bool>>(false);
};

int32_t new_semaphore(rm_semaphore** semaphore, int32_t maximum, int32_t initial) {
    if (!semaphore) return 0;
    *semaphore = nullptr;
    // Refused with the caller's pointer already null: a maximum of 1 with 2 to begin with, for
    // example.
    if (maximum < 1 || initial < 0 || initial > maximum) return 0;
    *semaphore =
        new (std::nothrow) rm_semaphore{Semaphore(static_cast<uint32_t>(maximum), static_cast<uint32_t>(initial))};
    return *semaphore != nullptr;
}
int32_t acquire_semaphore(rm_semaphore* semaphore) {
    if (semaphore) semaphore->semaphore.Acquire();
    return semaphore != nullptr;
}
// Answers 0 for a null semaphore as well as when the time runs out.
int32_t acquire_semaphore_timeout(rm_semaphore* semaphore, int32_t seconds) {
    return semaphore && semaphore->semaphore.AcquireFor(std::chrono::seconds(seconds));
}
int32_t release_semaphore(rm_semaphore* semaphore) {
    return semaphore && semaphore->semaphore.Release();
}
int32_t del_semaphore(rm_semaphore* semaphore) {
    delete semaphore;
    return semaphore != nullptr;
}
int32_t get_semaphore_wait_count(rm_semaphore* semaphore) {
    return semaphore ? static_cast<int32_t>(semaphore->semaphore.Waiting()) : 0;
}

// Answers 1 and hands over a handle that the caller gives back to del_thread. On failure the
// answer is 0 and the handle is null.
int32_t new_thread(rm_thread** thread, uint32_t (*start)(void*), void* argument) {
    if (!thread || !start) return 0;
    *thread = nullptr;
    try {
        auto made = std::make_unique<rm_thread>();
        // Start function, argument and flag are captured by value, because this call may return
        // before the thread begins.
        made->thread = Thread::Start([start, argument, hasEnded = made->hasEnded] {
            const uint32_t code = start(argument);
            *hasEnded = true;
            return code;
        });
        // If no thread was started, the handle is dropped here and the caller's pointer stays
        // null.
        if (made->thread) *thread = made.release();
    } catch (const std::bad_alloc&) {
        return 0;
    }
    return *thread != nullptr;
}
// Answers 0 without touching the thread; a thread ends by returning from its start function.
int32_t kill_thread(rm_thread*) {
    return 0;
}
int32_t del_thread(rm_thread* thread) {
    delete thread;
    return thread != nullptr;
}
// The flag is false from the beginning, so a thread counts as active even before its function has
// begun.
int32_t active_thread(rm_thread* thread) {
    return thread && !*thread->hasEnded;
}
int32_t get_thread_id(uint32_t* id) {
    if (id) *id = ThreadId();
    return id != nullptr;
}
int32_t active_thread_id(uint32_t id) {
    return ProcessStart(id).has_value();  // the system numbers threads and processes together
}
int32_t equal_thread_id(uint32_t a, uint32_t b) {
    return a == b;
}
int32_t get_process_id(uint32_t* id) {
    if (id) *id = ProcessId();
    return id != nullptr;
}
int32_t active_process_id(uint32_t id) {
    return ProcessStart(id).has_value();
}
int32_t equal_process_id(uint32_t a, uint32_t b) {
    return a == b;
}
int32_t kill_process() {
    return 0;
}

namespace {

/// By their index; a deleted one leaves its place.
std::mutex slotsLock;
// Places are not used again, so an index stays bound to its slot and deleting one does not shift
// the others.
std::vector<std::unique_ptr<TlsSlot>> slots;

// Answers 0 for a negative, too large or deleted index. The call runs under the lock, so the slot
// cannot be deleted meanwhile.
template <class Call>
int32_t WithSlot(int32_t index, Call call) {
    const std::lock_guard guard(slotsLock);
    return index >= 0 && static_cast<size_t>(index) < slots.size() && slots[static_cast<size_t>(index)] &&
           call(slots[static_cast<size_t>(index)]);
}

}  // namespace

// The index is the new slot's position: 0 for the first, then 1, and so on.
int32_t new_TLS(int32_t* index) {
    if (!index) return 0;
    const std::lock_guard guard(slotsLock);
    try {
        slots.push_back(std::make_unique<TlsSlot>());
    } catch (const std::bad_alloc&) {
        return 0;
    }
    *index = static_cast<int32_t>(slots.size()) - 1;
    return 1;
}
int32_t del_TLS(int32_t index) {
    return WithSlot(index, [](std::unique_ptr<TlsSlot>& slot) {
        slot.reset();
        return true;
    });
}
// A slot in which this thread has nothing gives 0 and a null value, so a stored null looks the
// same. With a bad index the value is left untouched.
int32_t get_TLS_thread(int32_t index, void** value) {
    return value && WithSlot(index, [&](std::unique_ptr<TlsSlot>& slot) {
               *value = slot->Get();
               return *value != nullptr;
           });
}
int32_t put_TLS_thread(int32_t index, void* value) {
    return WithSlot(index, [&](std::unique_ptr<TlsSlot>& slot) {
        slot->Set(value);
        return true;
    });
}

// The counter is the caller's own word; nothing is allocated, which is why destroying it does
// nothing.
int32_t* create_atomic_ctr(int32_t* word) {
    return word;
}
void destroy_atomic_ctr(int32_t*) {}
// Answers the new value, as does dec_atomic_ctr. The word must not be null, and while threads
// share it, it may be touched only through these functions.
int32_t inc_atomic_ctr(int32_t* counter) {
    return ++std::atomic_ref(*counter);
}
int32_t dec_atomic_ctr(int32_t* counter) {
    return --std::atomic_ref(*counter);
}
int32_t get_atomic_ctr(int32_t* counter) {
    return std::atomic_ref(*counter);
}
