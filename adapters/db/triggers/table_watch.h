// Waits for changes in tables, for one card of a watched map. One thread and one session wait for each event.
//
//     TableWatch watch(adapter, number, card);
//     if (const int code = watch.Begin("IR SCOTT.EMP")) return code;    // makes the triggers in the database
//     int code = watch.Wait(10s);      // 0: a message tells what changed; 1: nothing came, or Interrupt was called
//
// A message holds the mark kTriggerMessage, and as its user's pointer a text with an entry for each event:
// "-TRIGID .SCOTT.EMP.rowid=41 ". The run that it starts gives the text back to TriggerDriver::Settle.

#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/triggers.h"
#include "adapters/db/triggers/trigger_text.h"
#include "host/threads.h"

namespace weft::db {

inline constexpr char kTriggerMessage[] = "TRIGGER_MSG_COLL_ID";

class TableWatch {
  public:
    TableWatch(QPIOBJ* adapter, uint16_t watch, uint16_t card) : adapter_(adapter), watch_(watch), card_(card) {}
    TableWatch(const TableWatch&) = delete;
    /// Ends all waiting; events that nobody looked at are forgotten, and triggers that no server needs go.
    ~TableWatch();

    int Begin(std::string_view text);
    int Wait(std::chrono::milliseconds time);
    /// From another thread.
    void Interrupt();

  private:
    enum class State : uint8_t { Idle, Waiting, Changed, Stopped, Failed };

    /// One table of the text with its event.
    struct Entry {
        TableTrigger* trigger = nullptr;
        std::unique_ptr<Connection> connection;
        int64_t event = 0;
        State state = State::Idle;
        int fault = 0;
        Thread thread;
    };
    using Group = std::deque<Entry>;

    /// Tells what the code means, and the database's own words.
    int Fail(int code, const Connection& connection) const;
    std::unique_ptr<Connection> NewSession(int& code) const;
    Registration RegistrationOf(const Entry& entry) const;

    int BuildTriggers();
    int BuildTrigger(TableTrigger& trigger);
    int ChooseName(TableTrigger& trigger);
    void DropTriggers();
    TableTrigger& TriggerFor(const WatchedTable& table);

    int Register();
    int Renew(Entry& entry);
    void Listen(Entry& entry);
    void StopListeners();
    int Fault();
    bool IsComplete(const Group& group) const;
    int Collect(bool& isPosted);
    void Add(std::string& text, const Entry& entry, int64_t event) const;
    void Post(std::string text) const;

    QPIOBJ* adapter_;
    const uint16_t watch_, card_;
    int64_t server_ = 0;
    TriggerText text_;
    std::deque<TableTrigger> triggers_;
    std::deque<Group> groups_;
    std::unique_ptr<Connection> control_;  ///< for all but waiting
    bool isRegistered_ = false;
    std::string pending_;  ///< entries of a message that could not be finished

    std::mutex lock_;  ///< of the states
    std::condition_variable changed_;
    bool isInterrupted_ = false;
    std::atomic<bool> ends_ = false;
};

/// Behind DBS_BuildTrigger and its like.
int BuildTrigger(DBTRIGGER& trigger, bool begins);
int WaitForTrigger(DBTRIGGER& trigger);
void InterruptTrigger(DBTRIGGER& trigger);

}  // namespace weft::db
