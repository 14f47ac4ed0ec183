/*
 * Checks the platform's threads, semaphores, once-controls, thread values and critical sections
 * with real threads. Where a test depends on how far another thread has got, it holds that thread
 * back, joins it or polls through Eventually. What the once and thread value callbacks change
 * lives at namespace scope, since those lambdas capture nothing.
 */
#include "platform/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/results.h"

namespace {

template <class Condition>
bool Eventually(Condition condition) {
    // Asks up to 5000 times with a sleep between, then once more, so that a condition met during
    // the last sleep still counts.
    for (int i = 0; i < 5000 && !condition(); ++i) qpiSleep(1);
    return condition();
}

unsigned OwnHandle(void* argument) {
    *static_cast<std::atomic<QPITHREAD*>*>(argument) = qpiThreadSelf();
    // The thread ends here, so whoever joins it must see 42 and not the 0 of the return.
    qpiThreadExit(42);
    return 0;
}

TEST(PlatformThreads, HandlesEndWhenJoined) {
    std::atomic<QPITHREAD*> self = nullptr;
    QPITHREAD* thread;
    unsigned before = 9, code = 0;
    ASSERT_EQ(qpiThreadCreate(OwnHandle, &self, QPI_THREAD_SUSPENDED, nullptr, &thread), 0);
    // Holds because the thread was created suspended and can't have stored its handle yet.
    EXPECT_EQ(self, nullptr);
    EXPECT_EQ(qpiThreadResume(thread, &before), 0);
    EXPECT_EQ(before, 1u);
    // Keeping the handle lets the thread be joined again; the join without the flag gives it up,
    // and the third is refused.
    EXPECT_EQ(qpiThreadJoin(thread, QPI_THREAD_KEEP, &code), 0);
    EXPECT_EQ(code, 42u);
    EXPECT_EQ(self, thread);
    EXPECT_EQ(qpiThreadJoin(thread, 0, nullptr), 0);
    EXPECT_EQ(qpiThreadJoin(thread, 0, nullptr), QPI_THREAD_ERROR);
    EXPECT_EQ(qpiThreadSuspend(nullptr, nullptr), -1);

    self = nullptr;
    EXPECT_EQ(qpiThreadCreate(OwnHandle, &self, QPI_THREAD_DETACHED, nullptr, &thread), 0);
    EXPECT_EQ(thread, nullptr);
    EXPECT_TRUE(Eventually([&] { return self != nullptr; }));
    EXPECT_NE(self, qpiThreadSelf());
}

TEST(PlatformThreads, EndingSemaphoresLetWaitersGo) {
    QPISEM* semaphore;
    EXPECT_EQ(qpiSemCreate(&semaphore, 1, 2), QPI_NO_MEMORY);
    ASSERT_EQ(qpiSemCreate(&semaphore, 1, 1), 0);
    EXPECT_EQ(qpiSemAcquire(semaphore, 0), 0);
    EXPECT_EQ(qpiSemAcquire(semaphore, 1), -1);
    std::vector<std::thread> waiters;
    for (int i = 0; i < 2; ++i) waiters.emplace_back([&] { EXPECT_EQ(qpiSemAcquire(semaphore, 0), 0); });
    // Both must be waiting before the semaphore goes, or a late one would acquire what no longer
    // exists.
    EXPECT_TRUE(Eventually([&] {
        int count = 0;
        return qpiSemWaitCount(semaphore, &count) == 0 && count == 2;
    }));
    EXPECT_EQ(qpiSemDestroy(semaphore), 0);
    for (std::thread& waiter : waiters) waiter.join();
    EXPECT_EQ(qpiSemDestroy(nullptr), QPI_NULL_ARGUMENT);
}

std::atomic<int> runs = 0;
std::atomic<bool> isReady = false;
QPIONCE control;

TEST(PlatformThreads, OnceMeansReadyForEveryone) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            EXPECT_EQ(qpiThreadOnce(&control,
                                    [] {
                                        ++runs;
                                        // A call from inside must return and not wait for itself.
                                        // Its function doesn't run, so runs stays 1.
                                        EXPECT_EQ(qpiThreadOnce(&control, [] { ++runs; }), 0) << "from inside";
                                        // Gives the other threads time to arrive while isReady is
                                        // still false.
                                        qpiSleep(20);
                                        isReady = true;
                                    }),
                      0);
            EXPECT_TRUE(isReady);
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(runs, 1);

    control = {};  // as memory that is used again
    EXPECT_EQ(qpiThreadOnce(&control, [] { ++runs; }), 0);
    EXPECT_EQ(runs, 2);
}

std::atomic<int> ended = 0;

TEST(PlatformThreads, ValuesEndWithTheirThread) {
    QPITLS* slot = qpiTlsCreate([](void* value) { ended += *static_cast<int*>(value); });
    int five = 5;
    std::thread([&] { EXPECT_NE(qpiTlsSetValue(slot, &five), 0); }).join();
    // This thread has set no value, so its end adds nothing to ended.
    std::thread([&] { EXPECT_EQ(qpiTlsGetValue(slot), nullptr); }).join();
    EXPECT_EQ(ended, 5);
    qpiTlsDestroy(slot);
}

TEST(PlatformThreads, CriticalSectionsAreReentrant) {
    QPICRITSECT section;
    int counter = 0;
    ASSERT_EQ(qpiCriticalSectionInitialize(&section), 0);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 1000; ++round) {
                qpiCriticalSectionEnter(&section);
                // The owner would block itself here if the section were not reentrant. 4 threads
                // with 1000 rounds make 4000.
                qpiCriticalSectionEnter(&section);
                ++counter;
                qpiCriticalSectionLeave(&section);
                qpiCriticalSectionLeave(&section);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(counter, 4000);
    EXPECT_EQ(qpiCriticalSectionDestroy(&section), 0);
    EXPECT_EQ(qpiCriticalSectionEnter(nullptr), -1);
}

}  // namespace
