// Who uses what, and who must wait: the rules of the shared table. Whoever calls holds its lock.
//
//     Runs runs(table, journal, trace);
//     Entered entered = runs.Enter(run, wanted);         // entered.waits: sleep until its first entry waits no more
//     runs.Leave(entered.first, woken);                  // the threads in `woken` may go on
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/texts.h"
#include "resources/tally/events.h"
#include "resources/tally/table.h"

namespace weft::tally {

/// A run and the child runs that it starts have the same instance.
struct RunId {
    int32_t instance = 0;
    uint32_t process = 0;
    bool operator==(const RunId&) const = default;
};

struct Run {
    RunId id;
    uint16_t component = 0;
    uint8_t tag = 0;
    uint32_t thread = 0;
};

struct Wanted {
    std::string name;
    uint16_t adapter = 0;
    uint16_t card = 0;
    bool isInput = false;
    Use use = Use::Read;
    int32_t pending = kNone;  ///< an entry that it takes over
};

enum class EnterResult {
    Runs,
    Waits,
    NothingTracked,
    Refused,  ///< it would wait for itself
    Full      ///< nothing was changed; the table must grow
};
struct Entered {
    EnterResult result = EnterResult::Refused;
    int32_t first = kNone;
};

struct Woken {
    uint32_t process, thread;
};

/// Lines for those who look for what holds up a run; called with the table locked.
using RunTrace = std::function<void(TallyEvent event, int32_t instance, std::initializer_list<TemplateValue> values)>;

class Runs {
  public:
    Runs(Table& table, Journal& journal, const RunTrace& trace) : table_(table), journal_(journal), trace_(trace) {}

    Entered Enter(const Run& run, std::span<const Wanted> wanted);
    /// Null when the table is full.
    std::optional<int32_t> EnterPending(const Run& run, const Wanted& wanted);
    /// All that one call entered, given any of its entries.
    void Leave(int32_t entry, std::vector<Woken>& woken);
    void LeaveAll(uint32_t process, std::vector<Woken>& woken);

    bool IsInUse(int32_t entry, Kind kind, uint32_t process) const;
    /// The entry that this one waits for, or kNone.
    int32_t BlockerOf(int32_t entry) const;

  private:
    RunId IdOf(const Entry& entry) const { return {entry.instance, entry.process}; }
    /// The first entry of the same call.
    int32_t FirstOf(int32_t entry) const;
    /// Calls back for each entry of the same call until one gives true.
    template <class Visitor>
    bool AnyOfRun(int32_t first, Visitor visit) const;
    template <class Visitor>
    bool AnyOfResource(int32_t resource, Visitor visit) const;

    int32_t Add(const Run& run, const Wanted& wanted, int32_t resource, Kind kind);
    bool IsWaitedFor(const RunId& id, std::vector<RunId>& seen) const;
    bool HasRunning(const RunId& id) const;
    void Start(int32_t first);
    void Remove(int32_t entry, std::vector<Woken>& woken);
    void Unlink(int32_t entry);

    Table& table_;
    Journal& journal_;
    const RunTrace& trace_;
};

}  // namespace weft::tally
