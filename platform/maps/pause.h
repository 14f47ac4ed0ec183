// Pausing maps: a map waits while its event is reset, and so do the maps that it starts on its thread.
#pragma once

#include <atomic>
#include <memory>

#include "host/threads.h"

namespace weft::platform {

/// Clients between qpiInitAPI and qpiTermAPI. Without one, maps cannot be paused.
std::atomic<int>& ClientCount();

/// For a new map: the event of the map that runs on this thread, else a new one. Null without clients.
std::shared_ptr<Event> EventForNewMap();

/// Makes a map's event that of the thread as long as the object lives.
class RunsWith {
  public:
    explicit RunsWith(std::shared_ptr<Event> event);
    RunsWith(const RunsWith&) = delete;
    ~RunsWith();

  private:
    std::shared_ptr<Event> outer_;
};

}  // namespace weft::platform
