// The cards of a watched map as a run takes them: what the map says of them, changed by the watch, and for each run by
// what has arrived.

#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "formats/calls/card_info.h"
#include "formats/system_file.h"
#include "launcher/waiting_runs.h"

namespace weft::launcher {

/// `ofMap` are as many cards as the watch has. Null when a text is too long for a run: half of it is another file.
std::optional<std::vector<CARDINFO>> CardsOfWatch(const WatchDefinition& watch, std::span<const CARDINFO> ofMap);

/// What differs from run to run. Ready() is false when a name cannot be made of what arrived.
class RunSettings {
  public:
    RunSettings(const WatchDefinition& watch, const std::vector<CARDINFO>& cards, const WaitingRun& run);

    bool Ready() const { return isReady_; }
    const std::vector<CARDINFO>& Cards() const { return cards_; }
    const EXEOPTS& Options() const { return options_; }

  private:
    bool isReady_ = true;
    std::vector<CARDINFO> cards_;
    EXEOPTS options_;
};

/// The card's file or command in this run; for an input that has not arrived, what is waited for. Null when what
/// arrived has no place in it.
std::optional<std::string> TextOfCard(const WatchDefinition& watch, size_t card, const WaitingRun& run);

}  // namespace weft::launcher
