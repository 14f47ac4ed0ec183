// Requests to end, from the keyboard or another program.

#include <signal.h>

#include <atomic>

#include "host/process.h"

namespace weft {
namespace {

std::atomic<bool> interrupted = false;

}  // namespace

void WatchInterrupts() {
    interrupted = false;
    struct sigaction action = {};
    action.sa_handler = [](int) { interrupted = true; };
    // A second interrupt ends the program at once. The first one wakes it where it waits for a pipe.
    action.sa_flags = static_cast<int>(SA_RESETHAND);
    sigaction(SIGINT, &action, nullptr);
    sigaction(SIGTERM, &action, nullptr);
    // Not SIG_IGN, which the programs that we start would inherit.
    action.sa_handler = [](int) {};
    action.sa_flags = SA_RESTART;
    sigaction(SIGPIPE, &action, nullptr);
    // Whoever started this program may ignore the end of children; the exit status of ours would be lost.
    action.sa_handler = SIG_DFL;
    sigaction(SIGCHLD, &action, nullptr);
}

bool Interrupted() {
    return interrupted;
}

}  // namespace weft
