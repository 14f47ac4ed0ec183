/*
 * Checks memory that processes share by name and the lock that lives inside it. Threads race to
 * create one region, names taken beforehand by something unsuitable must be refused, and a forked
 * child dies with the lock held. Each name contains the process number, so test programs running
 * at the same time do not meet.
 */
#include "host/shared_memory.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <thread>
#include <vector>

#include "host/files.h"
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
    // Whoever loses the race must still find 42, so the memory may not be visible before its
    // initializer has run.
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
    // The region exists with 5000 bytes, so asking for 1 finds it instead of making another.
    EXPECT_FALSE(SharedMemory(name, 1).IsNew());
    SharedMemory::Remove(name);
    EXPECT_EQ(SharedMemory::Find(name).Error(), std::errc::no_such_file_or_directory);
    EXPECT_TRUE(SharedMemory("no/such/folder", 1).Error());
}

/// Anybody may guess a name and take it first.
TEST(SharedMemory, OfOthersIsNotBelieved) {
    const std::string name = "weft-test-taken-" + std::to_string(ProcessId()), path = "/dev/shm/" + name;
    const auto make = [&](size_t size, mode_t mode) {
        File file(path, FileMode::CreateNew);
        // The mode is set afterwards, because the umask may take bits away from the one given at
        // creation.
        return file.Truncate(size) && fchmod(file.Handle(), mode) == 0;
    };
    constexpr size_t kSize = 5000;
    constexpr uid_t kNobody = 65534;
    const std::pair<const char*, std::function<bool()>> kTaken[] = {
        {"readable by all", [&] { return make(kSize, 0644); }},
        {"too small", [&] { return make(1, 0600); }},
        {"a link", [&] { return symlink("/etc/passwd", path.c_str()) == 0; }},
        {"a pipe", [&] { return mkfifo(path.c_str(), 0600) == 0; }},
        {"of another user", [&] { return make(kSize, 0600) && chown(path.c_str(), kNobody, kNobody) == 0; }},
    };
    for (const auto& [about, take] : kTaken) {
        SharedMemory::Remove(name);
        // Giving a file to another user needs root. It is the last case, so the other four are
        // checked before a skip.
        if (!take()) GTEST_SKIP() << about << " needs root";
        EXPECT_EQ(SharedMemory(name, kSize).Error(), std::errc::permission_denied) << about;
    }
    SharedMemory::Remove(name);
    EXPECT_TRUE(SharedMemory(name, kSize).IsNew());
    SharedMemory::Remove(name);
}

TEST(SharedLock, TellsTheNextThatItsHolderDied) {
    const std::string name = "weft-test-lock-" + std::to_string(ProcessId());
    const SharedMemory memory(name, sizeof(Counters), [](void* data) { new (data) Counters; });
    // The mapping outlives its name, so the child still shares it after the fork, and nothing
    // stays behind if the test breaks off.
    SharedMemory::Remove(name);
    auto& counters = *memory.As<Counters>();
    const pid_t child = fork();
    if (child == 0) {
        (void)counters.lock.Lock();
        // The child dies with first at 1, second at 0 and the lock held; SIGKILL leaves it no
        // chance to clean up.
        ++counters.first;
        raise(SIGKILL);
    }
    // Only after this wait is it certain that the holder is dead.
    waitpid(child, nullptr, 0);
    EXPECT_EQ(counters.lock.Lock(), SharedLock::Guarded::MaybeHalfChanged);
    counters.second = counters.first;
    // The data is made whole before Mended says so, and both happen under the lock; the next
    // holder then gets Whole.
    counters.lock.Mended();
    counters.lock.Unlock();
    EXPECT_EQ(counters.lock.Lock(), SharedLock::Guarded::Whole);
    counters.lock.Unlock();
}

}  // namespace
}  // namespace weft
