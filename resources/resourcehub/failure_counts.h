// How often gets and puts failed, by adapter and result code.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "resources/resourcehub/details.h"

namespace weft::resources {

class AdapterType;
class Hub;

class FailureCounts {
  public:
    /// Also tells whoever watches the process.
    void Count(Hub& hub, const AdapterType& type, int32_t code);
    void AddTo(DetailsBlock& block) const;

  private:
    struct Key {
        uint16_t adapter;
        int32_t code;
        auto operator<=>(const Key&) const = default;
    };
    struct Entry {
        std::string name;
        uint32_t count = 0;
    };
    static void Add(DetailsBlock& block, const Key& key, const Entry& entry);

    mutable std::mutex lock_;
    std::map<Key, Entry> counts_;
};

}  // namespace weft::resources
