// How long a peer may go on without giving what is wanted from it.
//
//     Patience patience(300s);
//     while (... && !patience.IsOver()) patience.Got(bytes);
//
// What comes buys time, so much for each byte: somebody who sends one now and then is as good as silent.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "host/sockets.h"

namespace weft::links {

class Patience {
  public:
    explicit Patience(SocketLimit limit) : limit_(limit) { Renew(); }

    void Renew() { end_ = Clock::now() + limit_.value_or(std::chrono::milliseconds(0)); }
    void Got(uint64_t bytes);
    /// Null when there is no limit.
    SocketLimit Left() const;
    bool IsOver() const { return limit_ && Clock::now() >= end_; }

  private:
    using Clock = std::chrono::steady_clock;

    const SocketLimit limit_;
    Clock::time_point end_;
};

/// Lets whoever runs the map know that a peer keeps it waiting.
class SilenceWatch {
  public:
    explicit SilenceWatch(const std::string& peer) : peer_(peer) {}

    void Ends() { since_ = Clock::now(); }
    /// Called now and then while it lasts.
    void GoesOn();

  private:
    using Clock = std::chrono::steady_clock;

    const std::string& peer_;  ///< the caller's
    Clock::time_point since_ = Clock::now();
    bool isTold_ = false;
};

}  // namespace weft::links
