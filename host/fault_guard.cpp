#include "host/fault_guard.h"

#include <fcntl.h>
#include <setjmp.h>
#include <signal.h>
#include <ucontext.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <memory>
#include <mutex>
#include <string_view>
#include <utility>

namespace weft {
namespace {

constexpr std::array kFaults = {SIGSEGV, SIGBUS, SIGFPE, SIGILL};

struct Guard {
    sigjmp_buf place;
    Fault fault;
};
thread_local Guard* armed = nullptr;
thread_local const FaultReport* report = nullptr;

std::array<struct sigaction, kFaults.size()> earlier;

/// What would have happened without us.
void HandOn(int signal, siginfo_t* info, void* context) {
    for (size_t i = 0; i < kFaults.size(); ++i) {
        if (kFaults[i] != signal) continue;
        const struct sigaction& action = earlier[i];
        if (action.sa_flags & SA_SIGINFO) return action.sa_sigaction(signal, info, context);
        if (action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN) return action.sa_handler(signal);
        // The instruction runs again and ends the process.
        struct sigaction standard = {};
        standard.sa_handler = SIG_DFL;
        sigaction(signal, &standard, nullptr);
        if (info->si_code <= 0) raise(signal);  // it was sent; no instruction stands for it
    }
}

/// Where the program was. What it reached for is mostly no place at all.
const void* InstructionOf(const siginfo_t* info, const void* context) {
    const mcontext_t& machine = static_cast<const ucontext_t*>(context)->uc_mcontext;
    if (info->si_code <= 0) return nullptr;  // it was sent
#if defined(__x86_64__)
    return reinterpret_cast<const void*>(machine.gregs[REG_RIP]);
#elif defined(__aarch64__)
    return reinterpret_cast<const void*>(machine.pc);
#else
    return info->si_addr;
#endif
}

/// These make only calls that are safe in a signal handler.
void WriteHexadecimal(int file, uintptr_t number) {
    constexpr int kBitsOfDigit = 4;
    char text[2 * sizeof number];
    char* const end = std::end(text);
    char* at = end;
    do {
        *--at = "0123456789abcdef"[number & 0xF];
        number >>= kBitsOfDigit;
    } while (number != 0);
    (void)!write(file, at, static_cast<size_t>(end - at));
}

/// What the process's streams lead to cannot always be opened, as a service's journal.
int OpenAtEnd(const std::string& path) {
    if (path == "/dev/stdout") return dup(STDOUT_FILENO);
    if (path == "/dev/stderr") return dup(STDERR_FILENO);
    return open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666);
}

void WriteText(const FaultReport& last, const Fault& fault) {
    const int file = OpenAtEnd(last.path);
    if (file < 0) return;
    const auto add = [file](std::string_view text) { (void)!write(file, text.data(), text.size()); };
    add(last.heading);
    add("Exception code:    0x");
    WriteHexadecimal(file, static_cast<uintptr_t>(fault.signal));
    add("\nException address: 0x");
    WriteHexadecimal(file, reinterpret_cast<uintptr_t>(fault.address));
    add("\nNumber parameters: 0\n\n");
    add(last.text);
    close(file);
}

void Write(const FaultReport& last, const Fault& fault) {
    WriteText(last, fault);
    const int log = last.log.empty() ? -1 : OpenAtEnd(last.log);
    if (log < 0) return;
    (void)!write(log, last.lastLine.data(), last.lastLine.size());
    close(log);
}

void OnFault(int signal, siginfo_t* info, void* context) {
    const Fault fault = {signal, InstructionOf(info, context)};
    if (Guard* guard = std::exchange(armed, nullptr)) {
        guard->fault = fault;
        siglongjmp(guard->place, 1);
    }
    if (const FaultReport* last = std::exchange(report, nullptr)) Write(*last, fault);
    HandOn(signal, info, context);
}

void Install() {
    static std::once_flag once;
    std::call_once(once, [] {
        struct sigaction action = {};
        action.sa_sigaction = OnFault;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK;
        for (size_t i = 0; i < kFaults.size(); ++i) sigaction(kFaults[i], &action, &earlier[i]);
    });
}

/// A stack for the handler, as the thread's own may be used up. The thread keeps it until it ends.
class HandlerStack {
  public:
    HandlerStack() {
        sigaltstack(nullptr, &before_);
        if (!(before_.ss_flags & SS_DISABLE)) return;
        memory_ = std::make_unique_for_overwrite<char[]>(kSize);
        const stack_t stack = {.ss_sp = memory_.get(), .ss_flags = 0, .ss_size = kSize};
        sigaltstack(&stack, nullptr);
    }
    ~HandlerStack() {
        if (memory_) sigaltstack(&before_, nullptr);
    }
    HandlerStack(const HandlerStack&) = delete;

  private:
    static constexpr size_t kSize = 64 * 1024;
    stack_t before_;
    std::unique_ptr<char[]> memory_;
};

}  // namespace

std::optional<Fault> RunGuarded(const std::function<void()>& body) {
    Install();
    thread_local const HandlerStack stack;
    Guard guard;
    Guard* const before = armed;
    // Calls are many and faults are rare, so the signal mask is not saved: it is told here what the fault changed.
    if (sigsetjmp(guard.place, 0) != 0) {
        sigset_t blocked;
        sigemptyset(&blocked);
        sigaddset(&blocked, guard.fault.signal);
        pthread_sigmask(SIG_UNBLOCK, &blocked, nullptr);
        armed = before;
        return guard.fault;
    }
    struct Disarm {
        Guard* before;
        ~Disarm() { armed = before; }
    } disarm{before};
    armed = &guard;
    body();
    return std::nullopt;
}

void PassOn(const Fault& fault) {
    raise(fault.signal);
}

FaultReport::FaultReport(std::string path, std::string heading, std::string text)
    : path(std::move(path)), heading(std::move(heading)), text(std::move(text)), before_(std::exchange(report, this)) {
    Install();
}

FaultReport::~FaultReport() {
    report = before_;
}

}  // namespace weft
