// For whoever writes to pipes in a program that does not watch its signals itself (WatchInterrupts in host/process.h).
#pragma once

#include <signal.h>

#include <cerrno>
#include <ctime>

namespace weft {

/// While it lives, a pipe without a reader is a failed write on this thread and on those that it starts, not the end of
/// the process.
class PipeSignalHeld {
  public:
    PipeSignalHeld() {
        sigemptyset(&signal_);
        sigaddset(&signal_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &signal_, &before_);
    }
    ~PipeSignalHeld() {
        if (sigismember(&before_, SIGPIPE)) return;
        const timespec atOnce = {};
        while (sigtimedwait(&signal_, nullptr, &atOnce) < 0 && errno == EINTR) {
        }
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }
    PipeSignalHeld(const PipeSignalHeld&) = delete;
    PipeSignalHeld& operator=(const PipeSignalHeld&) = delete;

  private:
    sigset_t signal_, before_;
};

}  // namespace weft
