// What makes watches run: the resource manager, whose adapters wait for files and messages.
//
// Triggers are held as long as anybody has a reason. Holding them and letting them go never waits, so it may be done
// from within an event.

#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/start_errors.h"
#include "launcher/statistics.h"
#include "launcher/watch.h"
#include "resources/resourcehub.h"

namespace weft::launcher {

enum class HoldReason : uint8_t { Pause, ManyWait, Stop };

class Triggers {
  public:
    /// `onArrival` is called by threads of the resource manager, for several watches at once.
    using OnArrival = std::function<void(Watch& watch, const TriggerEvent& event)>;

    /// A watch waits in vain, as its adapter fails. Called once, however often it is tried again, and once it works.
    using OnFailure = std::function<void(const std::string& why, bool isOver)>;

    Triggers(Watches& watches, Statistics& statistics, OnArrival onArrival, OnFailure onFailure);
    ~Triggers();
    Triggers(const Triggers&) = delete;

    bool Start(const Settings& settings, StartErrors& errors);
    /// What was fetched arrives, however little it is, and nothing else is fetched. To be called until it gives true.
    bool Finish();
    /// No event comes once it returns. Gives how many messages were fetched and have had no run.
    int32_t Stop();

    /// True when that changed something.
    bool Hold(HoldReason reason, bool holds);
    bool Hold(const Watch& watch, bool holds);

    RMTable* Table() const { return table_; }

  private:
    static void OnEvents(EXITPARAM* batch);
    static void OnCount(int32_t kind, int32_t count);
    static void OnRecord(const void* block, int32_t kind, int32_t length);
    void TellFailure(std::string_view card, bool fails);
    bool MakeMapObjects(const Settings& settings, StartErrors& errors);

    Watches& watches_;
    Statistics& statistics_;
    OnArrival onArrival_;
    OnFailure onFailure_;
    RMTable* table_ = nullptr;
    std::vector<QPIOBJ*> maps_;  ///< one a watch
    bool isStarted_ = false;

    std::mutex lock_;  ///< of what is held
    std::set<HoldReason> reasons_;
    std::set<uint32_t> heldWatches_;
    std::map<std::string, std::string, std::less<>> vain_;  ///< why cards wait in vain, by their part of the record
};

}  // namespace weft::launcher
