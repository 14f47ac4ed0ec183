// The runs of one watch that wait: for the rest of their inputs, for their time, or for their turn.
//
// An event fills an input of the run that misses it, or begins a new run. Inputs belong together when their wildcards
// stood for the same text: A7.dat and A7.idx meet, in whatever order they come. A complete run is taken out with
// TakeNext and then belongs to whoever runs it.
//
// A run that came to nothing leaves its files where they are. When one of them is sent again, all of them have a new
// run.
//
// There is no clock and no lock in here: the caller tells the time and holds the watch's lock.

#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "formats/system_file.h"

namespace weft::launcher {

/// Seconds since 1970, and parts of them.
using Moment = double;

struct WaitingInput {
    bool isMissing = false;
    std::string text;        ///< what arrived; empty: as the watch says
    int32_t entry = -1;      ///< among the resources in use, below 0 none
    bool isFetched = false;  ///< it is nowhere else any more, as a file would be
};

struct WaitingRun {
    std::vector<WaitingInput> inputs;
    std::optional<std::string> wildcard;  ///< what a "*" in the names of this run stands for
    Moment created = 0;
    Moment notBefore = 0;
    uint32_t attempts = 0;             ///< that failed for a passing reason
    uint32_t conflicts = 0;            ///< with the work of others: such attempts are not among those
    std::shared_ptr<void> turn;        ///< after a conflict, only one run of the watch that had one works at a time
    std::vector<std::string> backups;  ///< that they have made
    bool hasWaited = false;            ///< for a server or a file
    uint32_t voids = 0;                ///< runs in a row that stored nothing, as somebody wrote a source meanwhile
    std::map<size_t, std::string> targets;  ///< by card, where others take them: see Handovers
    std::shared_ptr<void> claim;            ///< to those names

    bool IsComplete() const;
    bool HasFetched() const;
};

/// What drives a watch.
enum class TriggerMode : uint16_t {
    AnyInput = 0,   ///< events; with a schedule, one run each time
    AllOrNone = 1,  ///< events; with a schedule, all that came before start together
    NoInput = 2     ///< the schedule alone
};

struct ArrivedInput {
    uint16_t card = 0;  ///< index among the inputs
    std::string_view text;
    std::optional<std::string_view> wildcard;
    int32_t entry = -1;
};

class WaitingRuns {
  public:
    /// The watch's paths are complete, and its inputs trigger only if they can.
    WaitingRuns(const WatchDefinition& watch, Moment now);

    /// False when the event changes nothing: it is told already, or the watch ran once and is done.
    bool Add(const ArrivedInput& event, Moment now);
    /// Lets time pass: a due schedule begins a run, missing inputs expire. `isBusy`: a run of the watch is under way.
    void Tick(Moment now, bool isBusy);
    /// Null when no run may start now.
    std::unique_ptr<WaitingRun> TakeNext(Moment now);
    /// Of those that have fetched something, whatever their time: it would be lost. Null when there is none.
    std::unique_ptr<WaitingRun> TakeFetched();
    size_t Fetched() const;
    /// It reads its inputs from now on: what arrives under their names is new.
    void Begins(const WaitingRun& run);
    /// An earlier run reads what has arrived there since it began.
    void Take(uint16_t card, const std::string& text);
    /// True, and the run has begun, when that was all it waited for.
    bool BeginsInVain(const WaitingRun& run);
    /// It came to nothing, and its files stay. When one of them comes again, the others count as arrived.
    void Leave(const WaitingRun& run);

    /// When Tick or TakeNext will have something to do that they do not have at `now`.
    std::optional<Moment> NextTime(Moment now) const;
    size_t Complete() const { return complete_.size(); }
    size_t Count() const { return complete_.size() + incomplete_.size(); }
    std::optional<int64_t> DueTime() const { return due_; }

    /// In the order in which they would start; those that miss something last.
    template <class Visitor>
    void ForEach(Visitor&& visit) const {
        for (const auto& [order, run] : complete_) visit(*run);
        for (const auto& run : incomplete_) visit(*run);
    }

  private:
    struct Order {
        std::string name;  ///< of the first input that triggers; empty when the order of arrival counts alone
        uint64_t number = 0;
        auto operator<=>(const Order&) const = default;
    };
    using Run = std::unique_ptr<WaitingRun>;

    void FollowClock(Moment now);
    Run NewRun(Moment now);
    std::list<Run>::iterator FindOpen(const ArrivedInput& event, const std::optional<std::string>& wildcard);
    void FillFromLeft(WaitingRun& run);
    void Complete(Run run, Moment now);
    void SetDue(std::optional<int64_t> time);

    const WatchDefinition& watch_;
    TriggerMode mode_ = TriggerMode::NoInput;
    bool hasOneTrigger_ = false;
    bool isDone_ = false;  ///< it was to run once, and did
    std::optional<int64_t> due_;
    Moment latest_ = 0;  ///< time that was told
    uint64_t count_ = 0;

    std::list<Run> incomplete_;  ///< in order of arrival
    std::map<Order, Run> complete_;
    /// A run that is over, with files that stayed.
    struct Left {
        std::vector<std::string> files;  ///< by card
        uint32_t voids = 0;
    };
    std::list<Left> left_;
    std::set<std::pair<uint16_t, std::string>> arrived_;  ///< what no run has begun to read, by card
    std::set<std::pair<uint16_t, std::string>> taken_;    ///< of those, what an earlier run reads
};

}  // namespace weft::launcher
