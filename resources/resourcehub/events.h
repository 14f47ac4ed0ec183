// What listeners have got, until the run that it started has taken it. The run finds it by the option "-event ID" in
// its card's command.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "platform/messages.h"

namespace weft::resources {

struct Event {
    Event() { qpiMsgCollCreate(&messages); }
    Event(const Event&) = delete;
    ~Event() { qpiMsgCollDestroy(messages); }
    QPIOBJ* messages = nullptr;
};

class Events {
  public:
    uint32_t Add(std::shared_ptr<Event> event) {
        const std::lock_guard guard(lock_);
        events_[++lastId_] = std::move(event);
        return lastId_;
    }
    /// Null when there is none, or its run is over.
    std::shared_ptr<Event> Find(uint32_t id) const {
        const std::lock_guard guard(lock_);
        const auto found = events_.find(id);
        return found == events_.end() ? nullptr : found->second;
    }
    void Remove(uint32_t id) {
        const std::lock_guard guard(lock_);
        events_.erase(id);
    }

  private:
    mutable std::mutex lock_;
    std::map<uint32_t, std::shared_ptr<Event>> events_;
    uint32_t lastId_ = 0;
};

}  // namespace weft::resources
