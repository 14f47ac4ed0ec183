/*
 * Builds events, a counting semaphore, threads, stack measuring and thread-local slots on pthreads
 * and Linux calls. A Thread and the thread it started share one State with the exit code, the
 * suspension count and the phase. Start hands it to RunThread, which waits at a gate until nothing
 * suspends it; later a signal stops the thread, and its handler sleeps until Resume sends the
 * signal again. Slot values sit in a vector of each thread, and a pthread key runs their end
 * procedures.
 */
#include "host/threads.h"

#include <limits.h>
#include <pthread.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <exception>
#include <thread>
#include <vector>

#include "host/immortal.h"
#include "host/remarks.h"

namespace weft {

// ----------------------------------------------------------------------------------------------- Events and semaphores

void Event::Set() {
    std::lock_guard guard(lock_);
    set_ = true;
    changed_.notify_all();
}

void Event::Reset() {
    std::lock_guard guard(lock_);
    set_ = false;
}

void Event::Wait() {
    std::unique_lock guard(lock_);
    changed_.wait(guard, [&] { return set_; });
}

bool Event::WaitFor(std::chrono::milliseconds time) {
    std::unique_lock guard(lock_);
    return changed_.wait_for(guard, time, [&] { return set_; });
}

// Capped, so that count_ never passes maximum_; Release counts on that when it subtracts.
Semaphore::Semaphore(uint32_t maximum, uint32_t initial) : maximum_(maximum), count_(std::min(initial, maximum)) {}

// Waiters must leave before the members go. Each one that Take lets out lowers waiting_, and the
// last one signals left_; the wait gives up lock_ meanwhile, or none could get out.
Semaphore::~Semaphore() {
    std::unique_lock guard(lock_);
    closing_ = true;
    changed_.notify_all();
    left_.wait(guard, [&] { return waiting_ == 0; });
}

bool Semaphore::Take(std::optional<std::chrono::milliseconds> time) {
    std::unique_lock guard(lock_);
    auto mayPass = [&] { return count_ > 0 || closing_; };
    ++waiting_;
    bool passed = true;
    if (time) {
        passed = changed_.wait_for(guard, *time, mayPass);
    } else {
        changed_.wait(guard, mayPass);
    }
    --waiting_;
    // While closing, waiters pass without a count to take: lowering a count of 0 would wrap
    // around.
    if (passed && !closing_) --count_;
    if (!waiting_) left_.notify_all();
    return passed;
}

void Semaphore::Acquire() {
    Take(std::nullopt);
}
bool Semaphore::AcquireFor(std::chrono::milliseconds time) {
    return Take(time);
}

bool Semaphore::Release(uint32_t count) {
    std::lock_guard guard(lock_);
    // Compared with the room left, since count_ + count could overflow. With a maximum of 5 and a
    // count of 3, releasing 2 passes and releasing 3 does not.
    if (count > maximum_ - count_) return false;
    count_ += count;
    changed_.notify_all();
    return true;
}

uint32_t Semaphore::Waiting() const {
    std::lock_guard guard(lock_);
    return waiting_;
}

// ------------------------------------------------------------------------------------------------------------- Threads

struct Thread::State {
    explicit State(std::function<uint32_t()> body) : function(std::move(body)) {}
    ~State() {
        if (!isJoined) pthread_detach(handle);
    }

    std::function<uint32_t()> function;
    pthread_t handle = 0;
    uint32_t id = 0;  ///< once it has started
    Event started;
    uint32_t exitCode = 0;

    std::mutex joinLock;
    bool isJoined = false;

    /// Guards what follows. A thread takes it before it ends, so that nobody signals one that is gone.
    std::mutex lock;
    std::condition_variable gate;
    enum class Phase { AtGate, Running, Ended } phase = Phase::AtGate;
    std::atomic<uint32_t> suspensions = 0;
    std::atomic<bool> isStopped = false;  ///< it stands still in its signal handler
};

namespace {

thread_local Thread::State* current = nullptr;

int SuspendSignal() {
    return SIGRTMIN + 5;
}

/// Stands still while the thread is suspended. The signal comes once to stop it and once to let it look again; it is
/// blocked in here but for sigsuspend, so none gets lost.
void StandStill(int) {
    Thread::State* state = current;
    if (!state || state->isStopped) return;
    int oldError = errno;
    sigset_t others;
    sigfillset(&others);
    sigdelset(&others, SuspendSignal());
    // Set before the count is read, while Resume lowers the count before it reads this. So either
    // the handler sees 0, or Resume sees a stopped thread and sends the signal.
    state->isStopped = true;
    while (state->suspensions) sigsuspend(&others);
    state->isStopped = false;
    errno = oldError;
}

void InstallSuspendSignal() {
    static Once once;
    once.Run([] {
        struct sigaction action = {};
        action.sa_handler = StandStill;
        action.sa_flags = SA_RESTART;
        sigaction(SuspendSignal(), &action, nullptr);
    });
}

/// Marks the end of the thread, also when ExitThread unwinds it.
struct EndGuard {
    Thread::State& state;
    ~EndGuard() {
        std::lock_guard guard(state.lock);
        state.phase = Thread::State::Phase::Ended;
        current = nullptr;
    }
};

void* RunThread(void* argument) {
    std::unique_ptr<std::shared_ptr<Thread::State>> handedOver(static_cast<std::shared_ptr<Thread::State>*>(argument));
    // The thread's own share keeps the State alive even when the last Thread object goes.
    std::shared_ptr<Thread::State> state = *handedOver;
    handedOver.reset();
    state->id = ThreadId();
    current = state.get();
    // Told before the gate, so that Id also works on a thread that starts suspended.
    state->started.Set();
    {
        std::unique_lock guard(state->lock);
        state->gate.wait(guard, [&] { return state->suspensions == 0; });
        state->phase = Thread::State::Phase::Running;
    }
    EndGuard end{*state};
    // Moved out, so that the captures die with this call, before EndGuard marks the end, and not
    // with the last Thread object.
    std::function<uint32_t()> function = std::move(state->function);
    state->exitCode = function();
    return nullptr;
}

void SetStackSize(pthread_attr_t* attributes, size_t size) {
    if (!size) return;
    size_t page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    size = std::max(size, static_cast<size_t>(PTHREAD_STACK_MIN));
    // Rounded up to whole pages: with pages of 4096 bytes, 100000 becomes 25 pages or 102400
    // bytes.
    pthread_attr_setstacksize(attributes, (size + page - 1) / page * page);
}

}  // namespace

Thread Thread::Start(std::function<uint32_t()> function, ThreadOptions options, std::error_code* error) {
    auto state = std::make_shared<State>(std::move(function));
    state->suspensions = options.suspended;
    auto handedOver = std::make_unique<std::shared_ptr<State>>(state);

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    SetStackSize(&attributes, options.stackSize);
    int failure = pthread_create(&state->handle, &attributes, RunThread, handedOver.get());
    pthread_attr_destroy(&attributes);
    if (error) *error = std::error_code(failure, std::system_category());

    Thread thread;
    if (failure) {
        // There is no thread to detach; handedOver still owns its copy and frees it.
        state->isJoined = true;
        return thread;
    }
    (void)handedOver.release();
    thread.state_ = std::move(state);
    return thread;
}

std::optional<uint32_t> Thread::Join() {
    if (!state_ || state_.get() == current) return std::nullopt;
    std::lock_guard guard(state_->joinLock);
    // The first caller joins with joinLock held; the others wait for the lock and find it done.
    // The exit code is read only after that.
    if (!state_->isJoined) state_->isJoined = pthread_join(state_->handle, nullptr) == 0;
    return state_->isJoined ? std::optional(state_->exitCode) : std::nullopt;
}

uint32_t Thread::Id() const {
    if (!state_) return 0;
    state_->started.Wait();
    return state_->id;
}

std::optional<uint32_t> Thread::Suspend() {
    if (!state_) return std::nullopt;
    InstallSuspendSignal();
    State& state = *state_;
    std::unique_lock guard(state.lock);
    if (state.phase == State::Phase::Ended) return std::nullopt;
    uint32_t before = state.suspensions++;
    // Already suspended, or not yet past the gate, where the count alone holds the thread: no
    // signal is needed.
    if (before || state.phase == State::Phase::AtGate) return before;
    if (&state == current) {
        // A thread that stops itself must let go of the lock first, or Resume could never take it.
        guard.unlock();
        pthread_kill(state.handle, SuspendSignal());
        return before;
    }
    // With the lock held: the thread must not stop while it holds the lock itself.
    pthread_kill(state.handle, SuspendSignal());
    while (!state.isStopped) std::this_thread::yield();
    return before;
}

std::optional<uint32_t> Thread::Resume() {
    if (!state_) return std::nullopt;
    State& state = *state_;
    std::lock_guard guard(state.lock);
    if (state.phase == State::Phase::Ended) return std::nullopt;
    uint32_t before = state.suspensions;
    // From 2 the count goes to 1 and the thread stays put; from 1 it goes to 0 and the thread may
    // run. A count of 0 is left alone, as lowering it would wrap around.
    if (!before || --state.suspensions) return before;
    if (state.phase == State::Phase::AtGate) {
        state.gate.notify_all();
    } else if (state.isStopped) {
        // Wakes the handler from sigsuspend to look at the count again. The wait for isStopped to
        // fall keeps the next Suspend from taking this old stop for its own.
        pthread_kill(state.handle, SuspendSignal());
        while (state.isStopped) std::this_thread::yield();
    }
    return before;
}

size_t FirstThreadStack() {
    rlimit limit{};
    return getrlimit(RLIMIT_STACK, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY ? limit.rlim_cur : SIZE_MAX;
}

namespace {

struct Stack {
    uintptr_t lowest = 0;
    size_t size = 0;  ///< 0: unknown
};

const Stack& StackOfThread() {
    // Asked once a thread and kept. On failure the size stays 0, which makes StackLeft give
    // SIZE_MAX and StackEnd never near.
    thread_local const Stack stack = [] {
        pthread_attr_t attributes;
        void* lowest = nullptr;
        size_t size = 0;
        if (pthread_getattr_np(pthread_self(), &attributes) != 0) return Stack();
        pthread_attr_getstack(&attributes, &lowest, &size);
        pthread_attr_destroy(&attributes);
        return Stack{reinterpret_cast<uintptr_t>(lowest), size};
    }();
    return stack;
}

}  // namespace

size_t StackLeft() {
    const Stack& stack = StackOfThread();
    // Unsigned, so a frame below the known stack wraps to a huge number and one above it gives at
    // least the size; both mean another stack.
    const size_t left = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - stack.lowest;
    return left < stack.size ? left : SIZE_MAX;
}

StackEnd StackEnd::OfThread() {
    constexpr size_t kEnough = size_t{64} << 10;  // for what a rule calls at last
    const Stack& stack = StackOfThread();
    StackEnd end;
    end.lowest_ = stack.lowest;
    // A stack of 8 MiB keeps 64 KiB back, one of 128 KiB only 32 KiB, so that a small one is not
    // near its end from the start.
    end.reserve_ = std::min(kEnough, stack.size / 4);
    return end;
}

void RunWithStack(size_t size, const std::function<void()>& body) {
    if (StackLeft() >= size) return body();
    std::exception_ptr failure;
    Remarks* const remarks = RemarksOfThread::Current();
    Thread thread = Thread::Start(
        [&] {
            const RemarksOfThread listening(remarks);
            try {
                body();
            } catch (...) {
                // An exception that left the thread's function would end the process; it is kept
                // and thrown again on the calling thread after Join.
                failure = std::current_exception();
            }
            return 0u;
        },
        {.stackSize = size});
    if (!thread) return body();
    thread.Join();
    if (failure) std::rethrow_exception(failure);
}

uint32_t ThreadId() {
    return static_cast<uint32_t>(gettid());
}

void ExitThread(uint32_t exitCode) {
    // Set here, since RunThread's own assignment is not reached; the unwinding then runs EndGuard.
    if (current) current->exitCode = exitCode;
    pthread_exit(nullptr);
}

void Sleep(std::chrono::milliseconds time) {
    std::this_thread::sleep_for(time);
}

bool SetNiceness(int value) {
    return setpriority(PRIO_PROCESS, id_t(gettid()), value) == 0;
}

// -------------------------------------------------------------------------------------------------- Thread-local slots

namespace {

struct Slot {
    uint64_t number = 0;  ///< never used again; 0 when the place is free
    TlsSlot::EndProcedure atThreadEnd = nullptr;
};

/// The live slots of the process. End procedures run under its lock: a slot does not go while one of them runs.
struct Slots {
    Slots() { pthread_key_create(&key, EndThread); }
    static void EndThread(void* values);

    std::recursive_mutex lock;
    std::vector<Slot> slots;
    uint64_t lastNumber = 0;
    pthread_key_t key;  ///< only tells the end of a thread
};

Slots& AllSlots() {
    static Immortal<Slots> slots;
    return *slots;
}

struct SlotValue {
    uint64_t number = 0;
    void* value = nullptr;
};

/// Owned by the thread through the key; a plain pointer, as slots are also used while a thread ends.
thread_local std::vector<SlotValue>* values = nullptr;

// The system calls this with the thread's vector. The thread-local pointer still leads to it, so
// procedures can use Get and Set; it is cleared at the end, and a Set after that makes a new
// vector and registers it with the key again.
void Slots::EndThread(void* ending) {
    std::unique_ptr<std::vector<SlotValue>> owned(static_cast<std::vector<SlotValue>*>(ending));
    Slots& all = AllSlots();
    std::lock_guard guard(all.lock);
    // By index and again: a procedure may set further slots.
    for (int round = 0; round < PTHREAD_DESTRUCTOR_ITERATIONS; ++round) {
        for (size_t i = 0; i < owned->size(); ++i) {
            // Copied and cleared before the call: the value is handed over once, and a Set inside
            // may move the vector.
            SlotValue value = std::exchange((*owned)[i], {});
            // A number that differs means that the slot has gone and its place is free or taken by
            // another.
            if (!value.value || i >= all.slots.size() || all.slots[i].number != value.number) continue;
            if (all.slots[i].atThreadEnd) all.slots[i].atThreadEnd(value.value);
        }
    }
    values = nullptr;
}

}  // namespace

TlsSlot::TlsSlot(EndProcedure atThreadEnd) {
    Slots& all = AllSlots();
    std::lock_guard guard(all.lock);
    auto place = std::find_if(all.slots.begin(), all.slots.end(), [](const Slot& slot) { return !slot.number; });
    if (place == all.slots.end()) place = all.slots.insert(place, Slot());
    // Places are used again, numbers are not: if slot 1 at place 0 goes and slot 2 gets that
    // place, a value kept under 1 is not found by 2.
    number_ = ++all.lastNumber;
    index_ = static_cast<size_t>(place - all.slots.begin());
    *place = {number_, atThreadEnd};
}

TlsSlot::~TlsSlot() {
    Slots& all = AllSlots();
    std::lock_guard guard(all.lock);
    all.slots[index_] = {};
}

void* TlsSlot::Get() const {
    if (!values || index_ >= values->size() || (*values)[index_].number != number_) return nullptr;
    return (*values)[index_].value;
}

void TlsSlot::Set(void* value) {
    if (!values) {
        auto made = std::make_unique<std::vector<SlotValue>>();
        pthread_setspecific(AllSlots().key, made.get());
        values = made.release();
    }
    if (index_ >= values->size()) values->resize(index_ + 1);
    (*values)[index_] = {number_, value};
}

}  // namespace weft
