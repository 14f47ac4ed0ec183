// What runs use at this moment, in the table that all processes which run maps may share: runs that would meet in one
// file take turns.

#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "launcher/settings.h"
#include "launcher/statistics.h"
#include "launcher/status_messages.h"
#include "maprun/maprun.h"
#include "resources/tally/tally.h"

namespace weft::launcher {

class ResourceEntries {
  public:
    /// In place of an entry: the run cannot have its files.
    static constexpr int32_t kRefused = TALLY_FAILED;

    explicit ResourceEntries(Statistics& statistics) : statistics_(statistics) {}
    ~ResourceEntries() { Close(); }
    ResourceEntries(const ResourceEntries&) = delete;

    bool Open(const Settings& settings);
    /// Refuses those that wait, and all that come.
    void Close();

    /// Of something that has arrived and will be read.
    int32_t AddPending(uint16_t adapter, const std::string& text);
    void RemovePending(int32_t entry);

    /// Waits while another run is in the way, and calls `onWait` before, maybe more than once. `pending` are entries by
    /// card that the run takes over.
    int32_t Enter(uint32_t watch, uint16_t priority, const RunStart& run, const std::vector<int32_t>& pending,
                  const std::function<void()>& onWait);
    void Leave(int32_t entry);

    /// Puts the table's counts into the status record.
    void Count(StatusWords& words) const;
    /// The runs that wait, as a message for status clients; empty for none.
    std::string Details(uint32_t uptime) const;

  private:
    Statistics& statistics_;
    TallyTable* table_ = nullptr;
};

}  // namespace weft::launcher
