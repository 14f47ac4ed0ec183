// What this process takes of its machine, for the status.

#pragma once

#include <algorithm>
#include <cstdint>

#include "host/clock.h"
#include "host/process.h"

namespace weft::launcher {

class ProcessMeter {
  public:
    struct Sample {
        uint32_t memory = 0;     ///< bytes, at most what fits
        uint32_t processor = 0;  ///< percent of one processor since the sample before
    };
    Sample Take() {
        constexpr int64_t kPercent = 100;
        const ProcessUsage usage = OwnUsage();
        const int64_t now = SteadyNanoseconds();
        const int64_t share =
            (usage.processorTime - before_.processorTime) * kPercent / std::max(now - at_, int64_t{1});
        before_ = usage;
        at_ = now;
        return {static_cast<uint32_t>(std::min(usage.memory, uint64_t{UINT32_MAX})), static_cast<uint32_t>(share)};
    }

  private:
    ProcessUsage before_ = OwnUsage();
    int64_t at_ = SteadyNanoseconds();
};

}  // namespace weft::launcher
