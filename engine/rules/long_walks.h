// Which rules a run takes so long for: those that go through all objects of a kind again for each of others. People are
// told once, while they wait.

#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <set>
#include <utility>

namespace weft::engine {

class RuleFrame;

class LongWalks {
  public:
    /// What so many members take at most, whatever else was done meanwhile.
    static std::chrono::nanoseconds MostFor(uint64_t members);
    /// `time`: that a thread has gone through members of that series. Any thread may call.
    void Tell(const RuleFrame& frame, uint16_t series, std::chrono::nanoseconds time);

  private:
    std::mutex lock_;
    std::set<std::pair<uint32_t, uint16_t>> told_;  // rules and series
};

}  // namespace weft::engine
