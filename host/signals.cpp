// Requests to end, from the keyboard or another program.

#include <signal.h>

#include <atomic>

#include "host/clock.h"
#include "host/process.h"

namespace weft {
namespace {

std::atomic<bool> interrupted = false;
std::atomic<int64_t> lastRequest = 0;  // as SteadyNanoseconds tells it

/// A second request ends the program at once, but not one that comes along with the first: some send theirs to the
/// program and to its group.
void Interrupt(int signal) {
    const int64_t now = SteadyNanoseconds();
    int64_t last = lastRequest;
    if (last != 0 && now - last < kNanosecondsPerSecond) return;
    if (!lastRequest.compare_exchange_strong(last, now) || !interrupted.exchange(true)) return;
    struct sigaction action = {};
    action.sa_handler = SIG_DFL;
    sigaction(signal, &action, nullptr);
    raise(signal);
}

}  // namespace

void WatchInterrupts() {
    interrupted = false;
    struct sigaction action = {};
    action.sa_handler = Interrupt;  // also wakes the program where it waits for a pipe
    sigaction(SIGINT, &action, nullptr);
    sigaction(SIGTERM, &action, nullptr);
    // The terminal was closed. Whoever begins a program with `nohup` has it ignore that.
    struct sigaction given = {};
    sigaction(SIGHUP, nullptr, &given);
    if (given.sa_handler != SIG_IGN) sigaction(SIGHUP, &action, nullptr);
    // Not SIG_IGN, which the programs that we start would inherit.
    action.sa_handler = [](int) {};
    action.sa_flags = SA_RESTART;
    sigaction(SIGPIPE, &action, nullptr);
    sigaction(SIGXFSZ, &action, nullptr);  // a write beyond the limit fails then
    // Whoever started this program may ignore the end of children; the exit status of ours would be lost.
    action.sa_handler = SIG_DFL;
    sigaction(SIGCHLD, &action, nullptr);
}

bool Interrupted() {
    return interrupted;
}

}  // namespace weft
