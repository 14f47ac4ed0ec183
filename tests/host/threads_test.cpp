/*
 * Tries threads, events, semaphores, thread-local slots and stack limits with real threads.
 * Workers hand their results to the test through captured variables, which are atomic or read
 * after a join. Where there is no join to wait for, Eventually polls for the moment, and short
 * sleeps give a wrong implementation time to show itself.
 */
#include "host/threads.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <thread>

#include "host/per_thread.h"

namespace weft {
namespace {

using namespace std::chrono_literals;

// Asks up to 5000 times with a pause of 1 ms, so a condition that stays false costs five seconds
// or more before the result is false.
template <class Condition>
bool Eventually(Condition condition) {
    for (int i = 0; i < 5000; ++i) {
        if (condition()) return true;
        Sleep(1ms);
    }
    return false;
}

TEST(Threads, EndWithTheirExitCode) {
    uint32_t id = 0;
    Thread thread = Thread::Start([&] { return id = ThreadId(); }, {.stackSize = 100'000});
    EXPECT_EQ(thread.Join(), thread.Id());
    EXPECT_EQ(thread.Join(), id) << "a second time";
    EXPECT_NE(id, ThreadId());
    EXPECT_EQ(thread.Suspend(), std::nullopt);

    bool unwound = false;
    Thread leaving = Thread::Start([&]() -> uint32_t {
        // The deleter runs only if ExitThread unwinds the function's stack, so `unwound` shows
        // that destructors are not skipped.
        std::shared_ptr<bool> atEnd(&unwound, [](bool* flag) { *flag = true; });
        ExitThread(42);
    });
    EXPECT_EQ(leaving.Join(), 42u);
    EXPECT_TRUE(unwound);

    std::error_code error;
    EXPECT_FALSE(Thread::Start([] { return 0; }, {.stackSize = static_cast<size_t>(1) << 50}, &error));
    EXPECT_TRUE(error);
    EXPECT_EQ(Thread().Join(), std::nullopt);
}

TEST(Threads, MayBeMoreOrLessWilling) {
    std::thread([] { EXPECT_TRUE(SetNiceness(19)); }).join();
}

TEST(Threads, StandStillWhileSuspended) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer holds back the signals that stop a thread";
#endif
    std::atomic<uint64_t> steps = 0;
    std::atomic<bool> stop = false;
    Thread thread = Thread::Start(
        [&] {
            while (!stop) ++steps;
            return 0;
        },
        {.suspended = true});
    Sleep(20ms);
    EXPECT_EQ(steps, 0u);
    EXPECT_EQ(thread.Resume(), 1u);
    EXPECT_TRUE(Eventually([&] { return steps > 0; }));
    // Both calls return the count from before: two Suspends give 0 and 1, and the first Resume
    // gives 2 and leaves the thread standing at 1. The steps must not move until the second
    // Resume, which gives 1.
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(thread.Suspend(), 0u);
        EXPECT_EQ(thread.Suspend(), 1u);
        EXPECT_EQ(thread.Resume(), 2u);
        uint64_t before = steps;
        std::this_thread::yield();
        EXPECT_EQ(steps, before);
        EXPECT_EQ(thread.Resume(), 1u);
    }
    EXPECT_EQ(thread.Resume(), 0u);
    stop = true;
    EXPECT_TRUE(thread.Join());
}

TEST(Threads, CanSuspendThemselves) {
    Thread self;
    Event known;
    std::atomic<bool> done = false;
    // The new thread may run before Start has returned and `self` is assigned, so it waits for
    // `known` before it uses the handle.
    self = Thread::Start([&] {
        known.Wait();
        self.Suspend();
        done = true;
        return 0;
    });
    known.Set();
    Sleep(20ms);
    EXPECT_FALSE(done);
    // Resume returns 0 as long as the thread has not come to its Suspend, so it is tried until it
    // had something to undo.
    EXPECT_TRUE(Eventually([&] { return self.Resume() != 0u; }));
    EXPECT_TRUE(self.Join());
    EXPECT_TRUE(done);
}

TEST(Events, LetEveryoneThroughUntilReset) {
    Event event;
    EXPECT_FALSE(event.WaitFor(10ms));
    std::jthread first([&] { event.Wait(); }), second([&] { event.Wait(); });
    event.Set();
    EXPECT_TRUE(event.WaitFor(0ms));
    first.join();
    second.join();
    event.Reset();
    EXPECT_FALSE(event.WaitFor(0ms));
}

TEST(Semaphores, CountUpToTheirMaximum) {
    Semaphore semaphore(2, 1);
    semaphore.Acquire();
    EXPECT_FALSE(semaphore.AcquireFor(20ms));
    // Nothing is free and the maximum is 2, so a release of 3 is refused as a whole; had it added
    // a part, the release of 2 would no longer fit.
    EXPECT_FALSE(semaphore.Release(3));
    EXPECT_TRUE(semaphore.Release(2));
    EXPECT_FALSE(semaphore.Release());
    EXPECT_TRUE(semaphore.AcquireFor(0ms));
    EXPECT_TRUE(semaphore.AcquireFor(0ms));
    EXPECT_FALSE(semaphore.AcquireFor(0ms));
}

TEST(Semaphores, TheirEndFreesEveryWaiter) {
    auto semaphore = std::make_unique<Semaphore>(1, 0);
    std::atomic<int> passed = 0;
    std::vector<std::jthread> waiters;
    // The plain pointer is copied because reset empties the unique_ptr while the threads still
    // wait. All three must be counted as waiting first, or a late one would use the destroyed
    // semaphore.
    for (int i = 0; i < 3; ++i) waiters.emplace_back([&, held = semaphore.get()] { passed += held->AcquireFor(60s); });
    EXPECT_TRUE(Eventually([&] { return semaphore->Waiting() == 3; }));
    semaphore.reset();
    waiters.clear();
    EXPECT_EQ(passed, 3);
}

std::atomic<int> ended = 0;

TEST(TlsSlots, GiveTheirValueToTheEndProcedureOnce) {
    ended = 0;
    TlsSlot slot([](void* value) { ended += *static_cast<int*>(value); });
    int five = 5;
    slot.Set(&five);
    auto setValue = [&] {
        EXPECT_EQ(slot.Get(), nullptr);
        slot.Set(&five);
        EXPECT_EQ(slot.Get(), &five);
        return 0;
    };
    Thread::Start(setValue).Join();
    EXPECT_EQ(ended, 5);
    std::thread(setValue).join();
    EXPECT_EQ(ended, 10) << "also in threads that were started elsewhere";
    std::thread([&] { slot.Set(nullptr); }).join();
    EXPECT_EQ(ended, 10);
}

std::atomic<int> made = 0, gone = 0;
struct Counted {
    Counted() { ++made; }
    ~Counted() { ++gone; }
    std::string text;
};

TEST(PerThreadObjects, AreThereForEndProceduresToo) {
    static const std::string kLong(100, 'x');
    // The thread's own object is already gone when this procedure runs, so Get makes a second one,
    // which must be destroyed in its turn.
    TlsSlot slot([](void*) { PerThread<Counted>::Get().text += kLong; });
    std::thread([&] {
        PerThread<Counted>::Get().text = kLong;
        EXPECT_EQ(PerThread<Counted>::Get().text, kLong);
        slot.Set(&made);
    }).join();
    EXPECT_EQ(made, 2) << "one for the thread, one for the procedure at its end";
    EXPECT_EQ(gone, 2);
}

/// How deep it came until the stack was nearly used up, `deepest` at the most.
int Descend(const StackEnd& end, int deepest) {
    // Each level takes a kilobyte, volatile so that it is not optimized away; the addition after
    // the inner call keeps the frame in use.
    volatile char room[1024];
    room[0] = 0;
    return deepest == 0 || end.IsNear(const_cast<char*>(room)) ? room[0] : 1 + Descend(end, deepest - 1);
}

TEST(Stacks, EndBeforeTheyAreUsedUp) {
    constexpr size_t kSmall = size_t{128} << 10, kLarge = size_t{2} << 20;
    constexpr int kDeep = 1000;
    int small = 0, large = 0;
    Thread::Start(
        [&] {
            EXPECT_LT(StackLeft(), kSmall);
            small = Descend(StackEnd::OfThread(), kDeep);
            RunWithStack(kLarge, [&] { large = Descend(StackEnd::OfThread(), kDeep); });
            EXPECT_THROW(RunWithStack(kLarge, [] { throw std::runtime_error("passed on"); }), std::runtime_error);
            return 0;
        },
        {.stackSize = kSmall})
        .Join();
    // A stack of 128 KiB holds fewer than 128 levels of 1 KiB, and StackEnd stops the descent some
    // way before the end. The 2 MiB of the other stack take all 1000 levels.
    EXPECT_GT(small, 50);
    EXPECT_LT(small, 110);
    EXPECT_EQ(large, kDeep);
}

TEST(TlsSlots, ANewSlotDoesNotSeeTheValueOfAnOldOne) {
    int value = 0;
    auto old = std::make_unique<TlsSlot>();
    old->Set(&value);
    old.reset();
    EXPECT_EQ(TlsSlot().Get(), nullptr);
}

TEST(OnceOnly, OthersWaitForTheFirst) {
    Once once;
    std::atomic<int> runs = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            // The first thread sleeps before it counts, so a Run that did not wait would let
            // another thread see 0.
            once.Run([&] {
                Sleep(10ms);
                ++runs;
            });
            EXPECT_EQ(runs, 1);
        });
    }
}

}  // namespace
}  // namespace weft
