/*
 * Asks the kernel, /proc and the C library about this process, its user and its machine, sets up
 * the allocator, and runs other programs through ChildProcess. The functions here do not call each
 * other and share no variables. The allocator settings and the stream numbers that are held apply
 * to the whole process and outlast the call.
 */
#include "host/process.h"

#include <fcntl.h>
#include <limits.h>
#include <malloc.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>

#include "host/child_process.h"
#include "host/clock.h"
#include "host/descriptor.h"
#include "host/files.h"

namespace weft {

uint32_t ProcessId() {
    return static_cast<uint32_t>(getpid());
}

// Reads field 22 of the stat line, the start in clock ticks since boot. The last bracket ends the
// name even when the name holds one itself, as in "7 (a) b) S 1". From there the first space
// stands before field 3, so the twentieth stands before field 22.
std::optional<uint64_t> ProcessStart(uint32_t id) {
    // The second field is the program's name in brackets and may hold anything.
    constexpr int kStartBehindName = 20;
    // Opened as it is: a missing name would be looked for under other spellings.
    std::array<char, 1024> buffer;
    const Descriptor file(open(("/proc/" + std::to_string(id) + "/stat").c_str(), O_RDONLY | O_CLOEXEC));
    const ssize_t size = file.IsOpen() ? read(file.Number(), buffer.data(), buffer.size()) : 0;
    const std::string text(buffer.data(), static_cast<size_t>(std::max<ssize_t>(size, 0)));
    size_t at = text.rfind(')');
    // It has ended and only waits for its parent to look.
    if (at == text.npos || text.compare(at, 3, ") Z") == 0) return std::nullopt;
    for (int field = 0; field < kStartBehindName && at != text.npos; ++field) at = text.find(' ', at + 1);
    if (at == text.npos) return std::nullopt;
    return std::strtoull(text.c_str() + at, nullptr, 10);
}

ProcessUsage OwnUsage() {
    ProcessUsage usage;
    // In pages: all memory, then what of it is present.
    const std::string text = ReadTextFile("/proc/self/statm").value_or("");
    // "5000 1200 ..." with pages of 4096 bytes gives 1200 * 4096 = 4915200. When the file cannot
    // be read, memory stays 0.
    if (const size_t present = text.find(' '); present != text.npos)
        usage.memory =
            std::strtoull(text.c_str() + present, nullptr, 10) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    timespec time = {};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    usage.processorTime = time.tv_sec * kNanosecondsPerSecond + time.tv_nsec;
    return usage;
}

void KeepFreedMemory() {
    constexpr int kStep = 1 << 20, kOwnMapping = 4 << 20, kMostKept = 64 << 20;
    mallopt(M_TOP_PAD, kStep);
    mallopt(M_MMAP_THRESHOLD, kOwnMapping);
    mallopt(M_TRIM_THRESHOLD, kMostKept);
}

void ShareHeaps() {
    constexpr int kHeaps = 2;
    mallopt(M_ARENA_MAX, kHeaps);
}

std::string ComputerName() {
    std::array<char, HOST_NAME_MAX + 1> name = {};
    gethostname(name.data(), name.size() - 1);
    return name.data();
}

std::string UserName() {
    std::vector<char> buffer(16 * 1024);
    passwd entry = {};
    passwd* found = nullptr;
    // The entry's texts lie in the buffer, so the name is copied out before that goes. A failed
    // search leaves null too, and gives the number.
    getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found);
    return found ? found->pw_name : std::to_string(geteuid());
}

bool IsTerminal(StandardStream stream) {
    return isatty(static_cast<int>(stream)) == 1;
}

// With 0 and 2 missing, the first pass fills 0 and the second fills 2. Without the return, a
// failing open would keep the loop running for ever.
void HoldMissingStreams() {
    // It gets the lowest free number, and can be neither read nor written.
    while (fcntl(STDIN_FILENO, F_GETFD) < 0 || fcntl(STDOUT_FILENO, F_GETFD) < 0 || fcntl(STDERR_FILENO, F_GETFD) < 0)
        if (open("/", O_PATH) < 0) return;
}

std::optional<int> RunCommand(const std::vector<std::string>& command, const CommandOptions& options,
                              std::error_code* error) {
    ChildOptions child{.folder = options.folder, .joinsOutputs = true};
    if (options.output) options.output->clear();
    // Only a child that is waited for writes to the caller's text, which need not live longer than
    // this call.
    if (options.output && options.wait) child.output = AppendTo(*options.output);
    ChildProcess process(command, std::move(child));
    std::optional<int> status;
    if (process && options.wait) status = process.Wait();
    if (process && !options.wait) {
        process.LetGo();
        status = 0;
    }
    if (error) *error = process.Error();
    return status;
}

}  // namespace weft
