/*
 * Raises signals and faults inside RunGuarded and checks that the call ends with a Fault while the
 * process goes on. Nested guards, other threads and C++ exceptions are tried as well. Outside a
 * guard a FaultReport writes its log and the process dies, which is tested in a child process.
 */
#include "host/fault_guard.h"

#include <gtest/gtest.h>

#include <csignal>
#include <thread>

#include "host/files.h"
#include "scratch_folder.h"

namespace weft {
namespace {

/// Where no program has memory; volatile, or the compiler sees through it.
int* volatile nowhere = reinterpret_cast<int*>(static_cast<uintptr_t>(64));

#ifndef __SANITIZE_ADDRESS__
// Kept out of line so that the faulting instruction lies within this function's own code, where
// the test looks for its address.
[[gnu::noinline]] void WriteNowhere() {
    *nowhere = 1;
}
#endif

TEST(FaultGuard, EndsTheCallAndNotTheProcess) {
    EXPECT_FALSE(RunGuarded([] {}));
    const auto crash = [] {
        const std::optional<Fault> fault = RunGuarded([] { raise(SIGFPE); });
        ASSERT_TRUE(fault);
        EXPECT_EQ(fault->signal, SIGFPE);
    };
    crash();
    std::thread(crash).join();
    EXPECT_THROW(RunGuarded([] { throw std::runtime_error("through"); }), std::runtime_error);
    const std::optional<Fault> outer = RunGuarded([&] {
        // The inner guard has to hand back to the outer one, or this second signal would find no
        // guard.
        crash();
        raise(SIGILL);
    });
    ASSERT_TRUE(outer);
    EXPECT_EQ(outer->signal, SIGILL);
#ifndef __SANITIZE_ADDRESS__
    const std::optional<Fault> read = RunGuarded(WriteNowhere);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->signal, SIGSEGV);
    constexpr uintptr_t kLength = 64;
    // The subtraction is unsigned, so an address before the function wraps to a huge number and
    // one comparison checks both bounds.
    EXPECT_LT(reinterpret_cast<uintptr_t>(read->address) - reinterpret_cast<uintptr_t>(&WriteNowhere), kLength);
#endif
}

TEST(FaultGuardDeathTest, WhatNobodyGuardsIsReportedAndEndsTheProcess) {
    const ScratchFolder folder;
    // The statement runs in a child process, so the log is read afterwards by a parent that never
    // crashed. The text is changed after construction, and the log must end with the later one;
    // SIGBUS is 7 on Linux, hence 0x7.
    EXPECT_DEATH(
        {
            FaultReport report(folder / "faults.log", "fault\n", "map 6\n");
            report.text = "map 7\n";
            raise(SIGBUS);
        },
        "");
    const std::string log = ReadTextFile(folder / "faults.log").value();
    EXPECT_TRUE(log.starts_with("fault\nException code:    0x7\nException address: 0x")) << log;
    EXPECT_TRUE(log.ends_with("\nNumber parameters: 0\n\nmap 7\n")) << log;
}

}  // namespace
}  // namespace weft
