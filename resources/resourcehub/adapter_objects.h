// The adapter objects of cards, each with what the resource manager keeps for it.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "resources/resourcehub/adapter_types.h"

namespace weft::resources {

class ChainedCard;
class Transfer;

struct AdapterRecord {
    AdapterRecord(std::shared_ptr<AdapterType> ofType, QPIOBJ* adapter);
    ~AdapterRecord();

    const std::shared_ptr<AdapterType> type;
    QPIOBJ* const object;
    std::mutex calls;                       ///< held by the call that uses the object
    bool isGone = false;                    ///< destroyed, under `calls`
    std::atomic<bool> isAbandoned = false;  ///< its card has gone: whoever uses it last destroys it
    /// Work that has begun and is not settled. Before `type` and `object` go, it has ended.
    std::unique_ptr<Transfer> transfer;
    std::unique_ptr<ChainedCard> chain;  ///< the second adapter of its command, while work is open
};

/// Holds an adapter while it is used.
class AdapterInUse {
  public:
    explicit AdapterInUse(AdapterRecord& record) : record_(record), calls_(record.calls) {}
    AdapterInUse(const AdapterInUse&) = delete;
    ~AdapterInUse();

  private:
    AdapterRecord& record_;
    std::unique_lock<std::mutex> calls_;
};

/// For people: an adapter whose card is being read or written.
struct AdapterUse {
    int32_t watch = 0, instance = 0;
    bool isWriting = false;
    std::string type, command;
};

/// All of the process. They outlive the table when their cards do.
class AdapterObjects {
  public:
    void Add(std::shared_ptr<AdapterRecord> record);
    /// Null for an object that is none of ours.
    std::shared_ptr<AdapterRecord> Find(QPIOBJ* adapter) const;
    void Remove(QPIOBJ* adapter);
    std::vector<std::shared_ptr<AdapterRecord>> All() const;

    /// Null: the adapter is idle again.
    void SetUse(QPIOBJ* adapter, std::shared_ptr<const AdapterUse> use);
    std::vector<std::shared_ptr<const AdapterUse>> Uses() const;

  private:
    struct Entry {
        std::shared_ptr<AdapterRecord> record;
        std::shared_ptr<const AdapterUse> use;
    };
    mutable std::mutex lock_;
    std::unordered_map<QPIOBJ*, Entry> entries_;
};
AdapterObjects& TheAdapterObjects();

}  // namespace weft::resources
