/*
 * Saves how four signals are handled on construction and sets that again on destruction, undoing
 * changes made in between.
 */
#include "host/kept_signals.h"

#include <signal.h>

#include <array>

namespace weft {

struct KeptSignals::Actions {
    static constexpr std::array kSignals = {SIGINT, SIGTERM, SIGHUP, SIGPIPE};
    std::array<struct sigaction, kSignals.size()> before;
};

KeptSignals::KeptSignals() : actions_(std::make_unique<Actions>()) {
    // A null new action changes nothing and only reads the current one.
    for (size_t i = 0; i < Actions::kSignals.size(); ++i)
        sigaction(Actions::kSignals[i], nullptr, &actions_->before[i]);
}

KeptSignals::~KeptSignals() {
    for (size_t i = 0; i < Actions::kSignals.size(); ++i)
        sigaction(Actions::kSignals[i], &actions_->before[i], nullptr);
}

}  // namespace weft
