// What listeners have got, until whoever starts runs has no more use for it. The run finds it by the option "-event ID"
// in its card's command, once unless it is to be repeated.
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
        for (QPIOBJ** collection : {&messages, &taken_, &undone_, &done_}) qpiMsgCollCreate(collection);
    }
    Event(const Event&) = delete;
    ~Event() {
        for (QPIOBJ* collection : {messages, taken_, undone_, done_}) qpiMsgCollDestroy(collection);
    }

    int Count() const {
        int count = 0;
        qpiMsgCollGetCount(messages, &count);
        return count;
    }
    /// Takes out the messages before the position, so that the next Get goes on behind them wherever it begins.
    /// False when there are none.
    bool TakeOut() {
        int count = Count(), isEnd = 0;
        for (QPIOBJ* message; qpiMsgCollIsEnd(messages, &isEnd) == QPI_SUCCESS && !isEnd; --count)
            qpiMsgCollGetNextHandle(messages, &message);
        Move(messages, count, taken_);
        return count > 0;
    }
    void EndBurst(bool isUndone) {
        TakeOut();
        MoveAll(taken_, isUndone ? undone_ : done_);
    }
    /// Those of undone bursts are there again, before the rest.
    void Restore() {
        MoveAll(taken_, undone_);
        MoveAll(messages, undone_);
        std::swap(messages, undone_);
    }
    /// All messages are there again.
    void Repeat() {
        for (QPIOBJ* collection : {undone_, taken_, messages}) MoveAll(collection, done_);
        std::swap(messages, done_);
        connection = nullptr;
        isOver = false;
    }

    QPIOBJ* messages = nullptr;  ///< that the adapter has still to get
    /// On which they came, when the adapter wants its run to go on there.
    std::shared_ptr<Connection> connection;
    bool isOver = false;  ///< its run has what it wanted

  private:
    static void Move(QPIOBJ* from, int count, QPIOBJ* to) {
        qpiMsgCollGotoFirst(from);
        for (QPIOBJ* message; count > 0 && qpiMsgCollDelete(from, 0, &message) == QPI_SUCCESS; --count)
            qpiMsgCollNewMsgFromHandle(to, message);
    }
    static void MoveAll(QPIOBJ* from, QPIOBJ* to) {
        int count = 0;
        qpiMsgCollGetCount(from, &count);
        Move(from, count, to);
    }

    QPIOBJ* taken_ = nullptr;   ///< in the present burst
    QPIOBJ* undone_ = nullptr;  ///< in bursts that were rolled back
    QPIOBJ* done_ = nullptr;    ///< in those that were not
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
        return found == events_.end() || found->second->isOver ? nullptr : found->second;
    }
    void End(uint32_t id) {
        const std::lock_guard guard(lock_);
        const auto found = events_.find(id);
        if (found == events_.end()) return;
        found->second->isOver = true;
        found->second->connection = nullptr;
    }
    void Repeat(uint32_t id) {
        const std::lock_guard guard(lock_);
        if (const auto found = events_.find(id); found != events_.end()) found->second->Repeat();
    }
    void Remove(uint32_t id) {
        const std::lock_guard guard(lock_);
        events_.erase(id);
    }
    /// Messages that no run has taken.
    int Count() const {
        const std::lock_guard guard(lock_);
        int count = 0;
        for (const auto& [id, event] : events_) count += event->isOver ? 0 : event->Count();
        return count;
    }

  private:
    mutable std::mutex lock_;
    std::map<uint32_t, std::shared_ptr<Event>> events_;
    uint32_t lastId_ = 0;
};

}  // namespace weft::resources
