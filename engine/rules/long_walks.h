// Which rules a run takes so long for: those that go through all objects of a kind again for each of others. People are
// told once, while they wait.

#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

namespace weft::engine {

class RuleFrame;

class LongWalks {
  public:
    /// The rule has gone through more members in that series. Any thread may call.
    void Add(const RuleFrame& frame, uint16_t series, uint64_t members);

  private:
    std::mutex lock_;
    std::map<std::pair<uint32_t, uint16_t>, uint64_t> members_;  // by rule and series
};

}  // namespace weft::engine
