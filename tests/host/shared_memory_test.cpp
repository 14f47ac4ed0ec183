#include "host/shared_memory.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "host/process.h"

namespace weft {
namespace {

struct Counters {
    SharedLock lock;
    uint64_t first = 0, second = 0;  ///< equal whenever nobody holds the lock
};

TEST(SharedMemory, IsReadyForWhoeverFindsIt) {
    const std::string name = "weft-test-" + std::to_string(ProcessId());
    EXPECT_FALSE(SharedMemory::Find(name));
    std::atomic<int> made = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            const SharedMemory memory(name, 5000, [](void* data) { *static_cast<int*>(data) = 42; });
            ASSERT_TRUE(memory) << memory.Error().message();
            made += memory.IsNew();
            EXPECT_EQ(*memory.As<int>(), 42);
            EXPECT_EQ(memory.Size(), 5000u);
        });
    }
    threads.clear();
    EXPECT_EQ(made, 1);
    EXPECT_FALSE(SharedMemory(name, 1).IsNew());
    SharedMemory::Remove(name);
    EXPECT_EQ(SharedMemory::Find(name).Error(), std::errc::no_such_file_or_directory);
    EXPECT_TRUE(SharedMemory("no/such/folder", 1).Error());
}

TEST(SharedLock, TellsTheNextThatItsHolderDied) {
    const std::string name = "weft-test-lock-" + std::to_string(ProcessId());
    const SharedMemory memory(name, sizeof(Counters), [](void* data) { new (data) Counters; });
    SharedMemory::Remove(name);
    auto& counters = *memory.As<Counters>();
    const pid_t child = fork();
    if (child == 0) {
        (void)counters.lock.Lock();
        ++counters.first;
        raise(SIGKILL);
    }
    waitpid(child, nullptr, 0);
    EXPECT_EQ(counters.lock.Lock(), SharedLock::Guarded::MaybeHalfChanged);
    counters.second = counters.first;
    counters.lock.Mended();
    counters.lock.Unlock();
    EXPECT_EQ(counters.lock.Lock(), SharedLock::Guarded::Whole);
    counters.lock.Unlock();
}

}  // namespace
}  // namespace weft
