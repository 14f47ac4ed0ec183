// What listeners have got, until the run that it started has taken it, or whoever starts runs has no more use for it.
// The run finds it by the option "-event ID" in its card's command.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "platform/messages.h"

namespace weft::resources {

struct Connection;

struct Event {
    Event() {
        qpiMsgCollCreate(&messages);
        qpiMsgCollCreate(&undone_);
    }
    Event(const Event&) = delete;
    ~Event() {
        qpiMsgCollDestroy(messages);
        qpiMsgCollDestroy(undone_);
    }

    /// Takes out the messages before the position, so that the next burst goes on behind them.
    void EndBurst(bool isUndone) {
        int taken = 0, isEnd = 0;
        qpiMsgCollGetCount(messages, &taken);
        for (QPIOBJ* message; qpiMsgCollIsEnd(messages, &isEnd) == QPI_SUCCESS && !isEnd; --taken)
            qpiMsgCollGetNextHandle(messages, &message);
        TakeOut(taken, isUndone);
    }
    /// Those of undone bursts are there again, before the rest.
    void Restore() {
        int count = 0;
        qpiMsgCollGetCount(messages, &count);
        TakeOut(count, true);
        std::swap(messages, undone_);
    }

    QPIOBJ* messages = nullptr;
    /// On which they came, when the adapter wants its run to go on there.
    std::shared_ptr<Connection> connection;

  private:
    void TakeOut(int count, bool isUndone) {
        qpiMsgCollGotoFirst(messages);
        QPIOBJ* message = nullptr;
        for (; count > 0 && qpiMsgCollDelete(messages, 0, &message) == QPI_SUCCESS; --count)
            isUndone ? qpiMsgCollNewMsgFromHandle(undone_, message) : qpiMsgDestroy(message);
    }

    QPIOBJ* undone_ = nullptr;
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
