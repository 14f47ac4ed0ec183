#include "adapters/links/patience.h"

#include <algorithm>

#include "host/remarks.h"

namespace weft::links {

void Patience::Got(uint64_t bytes) {
    constexpr std::chrono::milliseconds kForEach(100);
    if (!limit_) return;
    const uint64_t enough = static_cast<uint64_t>(*limit_ / kForEach) + 1;
    const Clock::time_point full = Clock::now() + *limit_;
    end_ = bytes >= enough ? full : std::min(full, end_ + kForEach * static_cast<int64_t>(bytes));
}

SocketLimit Patience::Left() const {
    if (!limit_) return std::nullopt;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - Clock::now());
    return std::max(left, std::chrono::milliseconds(0));
}

void SilenceWatch::GoesOn() {
    constexpr std::chrono::seconds kLong(10);
    if (isTold_ || Clock::now() - since_ < kLong) return;
    isTold_ = true;
    TellSilence(peer_);
}

}  // namespace weft::links
