/*
 * Counts failures by adapter type and result code under one lock, and writes them as records: one
 * is sent whenever its count grows, and all are listed on request.
 */
#include "resources/resourcehub/failure_counts.h"

#include "resources/resourcehub/adapter_types.h"
#include "resources/resourcehub/hub.h"

namespace weft::resources {

void FailureCounts::Add(DetailsBlock& block, const Key& key, const Entry& entry) {
    constexpr size_t kNameSize = 12;
    block.BeginRecord().Text(entry.name, kNameSize).Number(static_cast<uint32_t>(key.code)).Number(entry.count);
}

void FailureCounts::Count(Hub& hub, const AdapterType& type, int32_t code) {
    DetailsBlock block(RM_DETAILS_FAILURE_COUNTED, 0);
    {
        const std::lock_guard guard(lock_);
        const Key key{type.Id(), code};
        Entry& entry = counts_[key];
        entry.name = type.Name();
        ++entry.count;
        Add(block, key, entry);
    }
    // Sent after the lock is released, so that a callback which asks for the counts does not block
    // on it.
    block.SendTo(hub);
}

void FailureCounts::AddTo(DetailsBlock& block) const {
    const std::lock_guard guard(lock_);
    for (const auto& [key, entry] : counts_) Add(block, key, entry);
}

}  // namespace weft::resources
