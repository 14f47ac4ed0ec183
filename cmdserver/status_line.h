// How far a run has come, as one line that is written over and over on a terminal.

#pragma once

#include <cstdint>
#include <string>

#include "formats/calls/map_status.h"

namespace weft::cmdserver {

class StatusLine {
  public:
    /// Nothing is shown where standard error is no terminal, or with a refresh period of 0.
    void Begin(const std::string& map, int32_t refreshPeriod);
    void Show(const char* text, MAPSTATUS& status);
    void Clear();

    /// Asks for about one status call a second: more objects between two calls while they come faster, fewer while they
    /// come slower. Looks at every call whose number is a multiple of the period and one more.
    static void Adapt(MAPSTATUS& status, int64_t secondsSinceLast);

  private:
    bool isOn_ = false;
    bool isShown_ = false;
    int32_t period_ = 0, callsToWait_ = 0;
    int64_t started_ = 0, lastSecond_ = 0, lastAdapted_ = 0;
    std::string name_;
};

/// Seconds as 1:05 or 1:02:05.
std::string ElapsedText(int64_t seconds);

}  // namespace weft::cmdserver
