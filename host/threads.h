// Threads, locks and what belongs to one thread. Counters are std::atomic.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <system_error>

namespace weft {

/// Re-entrant lock; works with std::lock_guard. Records of C callers hold it by value: sizeof(CriticalSection) bytes,
/// made by placement new and ended by std::destroy_at.
using CriticalSection = std::recursive_mutex;

/// Runs a function once, whoever comes first; the others wait until it is done.
class Once {
  public:
    template <class Function>
    void Run(Function&& function) {
        std::call_once(flag_, std::forward<Function>(function));
    }

  private:
    std::once_flag flag_;
};

/// Stays set, and lets every waiter pass, until it is reset.
class Event {
  public:
    explicit Event(bool set = false) : set_(set) {}
    void Set();
    void Reset();
    void Wait();
    /// False when the time ran out.
    bool WaitFor(std::chrono::milliseconds time);

  private:
    std::mutex lock_;
    std::condition_variable changed_;
    bool set_;
};

/// Counts up to a maximum. Its end wakes every waiter, which then holds it, and waits until all have left.
class Semaphore {
  public:
    Semaphore(uint32_t maximum, uint32_t initial);
    ~Semaphore();
    void Acquire();
    /// False when the time ran out.
    bool AcquireFor(std::chrono::milliseconds time);
    /// False, with nothing changed, when the count would pass the maximum.
    bool Release(uint32_t count = 1);
    /// Threads inside Acquire.
    uint32_t Waiting() const;

  private:
    bool Take(std::optional<std::chrono::milliseconds> time);

    mutable std::mutex lock_;
    std::condition_variable changed_;
    std::condition_variable left_;
    uint32_t maximum_, count_;
    uint32_t waiting_ = 0;
    bool closing_ = false;  ///< everyone passes, whoever still comes too
};

struct ThreadOptions {
    size_t stackSize = 0;    ///< bytes; 0 is the system's own size
    bool suspended = false;  ///< does nothing before the first Resume
};

/// A started thread, seen from outside. Copies mean the same thread; when the last one goes, it runs on unwatched.
class Thread {
  public:
    Thread() = default;
    /// When the thread cannot be started, the object is empty and `error` tells why.
    static Thread Start(std::function<uint32_t()> function, ThreadOptions options = {},
                        std::error_code* error = nullptr);

    explicit operator bool() const { return state_ != nullptr; }
    /// Waits for the end, with all end procedures of the thread's slots, and gives its exit code. Any thread may ask,
    /// and again; a thread that waits for itself gets null.
    std::optional<uint32_t> Join();
    /// The system's number of the thread, as in traces.
    uint32_t Id() const;
    /// Stops the thread where it is, whatever it holds, until as many Resumes followed. Both give the count before,
    /// null when the thread has ended.
    std::optional<uint32_t> Suspend();
    std::optional<uint32_t> Resume();

    struct State;

  private:
    std::shared_ptr<State> state_;
};

/// The system's number of the calling thread.
uint32_t ThreadId();
/// Bytes to which the stack of the program's first thread may grow; SIZE_MAX without a limit.
size_t FirstThreadStack();
/// Bytes that the calling thread can still put on its stack, whoever started it; SIZE_MAX on a stack that the program
/// made itself, as coroutines have.
size_t StackLeft();

/// Where the stack of a thread is nearly used up, for those who call themselves as often as data or rules want.
class StackEnd {
  public:
    StackEnd() = default;  ///< nowhere
    static StackEnd OfThread();
    /// `local` is the latest on the stack. Those of other threads are never near.
    bool IsNear(const void* local) const { return reinterpret_cast<uintptr_t>(local) - lowest_ < reserve_; }

  private:
    uintptr_t lowest_ = 0;
    size_t reserve_ = 0;
};
/// Runs `body` where so many bytes of stack are left: on the calling thread or, while that waits, on another one.
void RunWithStack(size_t size, const std::function<void()>& body);
/// Ends the calling thread, which Thread::Start must have started; destructors of its frames run.
[[noreturn]] void ExitThread(uint32_t exitCode);
void Sleep(std::chrono::milliseconds time);
/// How willingly the calling thread leaves the processor to others: -20 to 19, usually 0. False when the system
/// refuses; only root may go down again.
bool SetNiceness(int value);

/// One value a thread. When a thread ends that has set a value, the slot's procedure gets it once, also in threads
/// that were started elsewhere.
class TlsSlot {
  public:
    using EndProcedure = void (*)(void* value);
    explicit TlsSlot(EndProcedure atThreadEnd = nullptr);
    TlsSlot(const TlsSlot&) = delete;
    /// Values that threads still have are forgotten; no procedure is called.
    ~TlsSlot();
    void* Get() const;
    void Set(void* value);

  private:
    size_t index_;
    uint64_t number_;
};

}  // namespace weft
