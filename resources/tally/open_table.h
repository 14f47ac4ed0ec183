// The table as this process has it open: its memory, the lock that all processes share, and the threads of this one
// that wait. Which runs may go on beside each other is told by runs.h.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "host/blocks.h"
#include "host/shared_memory.h"
#include "host/texts.h"
#include "host/threads.h"
#include "resources/tally/events.h"
#include "resources/tally/process_list.h"
#include "resources/tally/runs.h"
#include "resources/tally/tally.h"

namespace weft::tally {

inline constexpr int32_t kNoInstance = -1;  ///< of what is told in traces

/// What guards a shared table. Its memory has a name of its own and stays while the table moves.
struct Guard {
    SharedLock lock;
    int64_t table = 0;  ///< the number that the table's memory is named by now
    struct Process {
        uint32_t id;
        uint32_t isKeeper;
        uint64_t start;
    };
    std::array<Process, 500> processes = {};
    Journal journal;
};

struct TableSettings {
    uint32_t size = 0;
    bool isDisabled = false, isShared = false;
    std::chrono::milliseconds interval{10};
};

class OpenTable {
  public:
    explicit OpenTable(TraceCallback traceCallback) : trace_(traceCallback) {}
    ~OpenTable() { Stop(); }

    bool Open(const char* settings, bool isKeeper, bool isShared, uint32_t megabytes);
    void Close();

    int32_t AddRun(const Run& run, std::vector<Wanted> wanted);
    int32_t AddPending(const Run& run, const Wanted& wanted);
    int32_t Remove(int32_t entry, Kind kind, uint32_t process);
    void RemoveProcess(uint32_t process);
    Block Details(uint32_t process);
    bool Dump(TallyDump& dump, bool locks);
    int32_t Move();

    bool IsDisabled() const { return settings_.isDisabled; }
    void SetCallbacks(const TallyCallbacks* callbacks);
    uint32_t Waiting() const { return waiting_; }
    uint32_t Refused() const { return refused_; }

    template <class... Values>
    void Trace(const ToldEvent<TallyEvent>& told, const Values&... values) {
        Tell(told.event, kNoInstance, static_cast<int32_t>(told.where.line()), {TemplateValue(values)...});
    }

  private:
    /// The table, for one thread of one process at a time.
    class Locked {
      public:
        explicit Locked(OpenTable& tally) : tally_(tally), own_(tally.own_) { isHeld_ = tally.Lock(); }
        ~Locked() {
            if (isHeld_ && tally_.guard_) tally_.guard_->lock.Unlock();
        }
        explicit operator bool() const { return isHeld_; }

      private:
        OpenTable& tally_;
        std::lock_guard<std::mutex> own_;
        bool isHeld_;
    };

    bool OpenShared(bool isKeeper);
    bool Lock();
    bool MapTable();
    bool Grow();
    void UpdateList();
    Runs Rules() { return {table_, *journal_, runTrace_}; }

    void Tell(TallyEvent event, int32_t instance, int32_t line, std::initializer_list<TemplateValue> values) const {
        const TraceForm& form = kTallyForms[static_cast<size_t>(event)];
        if (trace_) trace_(form.number, FillTemplate(form.values, values).c_str(), instance, "resmgr", line);
    }
    void TellSize() {
        const Header& head = table_.Head();
        Trace(TallyEvent::TableIsMade, head.entryCount, head.resourceCount, head.size);
    }
    void Wake(const std::vector<Woken>& woken);
    bool WaitFor(int32_t first, int32_t instance);
    void Work();
    void Stop();
    void CheckProcesses();
    void Leave(Guard::Process& process);
    void Forget(uint32_t process);

    const TraceCallback trace_;
    const RunTrace runTrace_ = [this](TallyEvent event, int32_t instance, std::initializer_list<TemplateValue> values) {
        Tell(event, instance, 0, values);
    };
    TableSettings settings_;
    std::string folder_;
    std::atomic<bool> isListOld_ = false;  ///< the table moved, or processes died

    std::mutex own_;  ///< taken before the shared lock
    SharedMemory guardMemory_, tableMemory_;
    Guard* guard_ = nullptr;  ///< null when the table is this process's own
    int64_t guardNumber_ = 0, tableNumber_ = 0;
    std::vector<char> ownMemory_;
    std::unique_ptr<Journal> ownJournal_;
    Journal* journal_ = nullptr;
    Table table_;

    std::mutex callbackLock_;
    TallyCallbacks callbacks_ = {};
    std::atomic<uint32_t> waiting_ = 0, refused_ = 0;

    std::mutex wakeLock_;
    std::condition_variable woken_;
    std::set<uint32_t> wokenThreads_;  ///< also those that do not sleep yet
    bool isClosing_ = false;
    Event stop_;
    Thread worker_;
};

}  // namespace weft::tally
