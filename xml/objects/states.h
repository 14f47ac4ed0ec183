// What a library keeps for the maps that are loaded and for their runs. Runs of one map may call at the same time, and
// a map may be unloaded while a run still ends: whoever works on a state holds it.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "formats/calls/service_table.h"

namespace weft::xml {

template <class MapState, class RunState>
class States {
  public:
    /// What is missing is made: a run's state of its map's one.
    template <class MakeMap, class MakeRun>
    std::shared_ptr<RunState> Of(const ServiceTable& services, MakeMap&& makeMap, MakeRun&& makeRun) {
        const std::lock_guard lock(lock_);
        std::shared_ptr<RunState>& run = runs_[&services];
        if (run) return run;
        std::shared_ptr<MapState>& map = maps_[services.dwMap];
        if (!map) map = makeMap();
        return run = makeRun(map);
    }
    /// Null when nothing was kept.
    std::shared_ptr<RunState> Find(const ServiceTable& services) {
        const std::lock_guard lock(lock_);
        const auto found = runs_.find(&services);
        return found == runs_.end() ? nullptr : found->second;
    }
    std::shared_ptr<RunState> TakeRun(const ServiceTable& services) {
        const std::lock_guard lock(lock_);
        const auto found = runs_.extract(&services);
        return found ? found.mapped() : nullptr;
    }
    void ForgetMap(uintptr_t map) {
        const std::lock_guard lock(lock_);
        maps_.erase(map);
    }

  private:
    std::mutex lock_;
    std::unordered_map<uintptr_t, std::shared_ptr<MapState>> maps_;
    std::unordered_map<const ServiceTable*, std::shared_ptr<RunState>> runs_;
};

}  // namespace weft::xml
