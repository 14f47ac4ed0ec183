// The messages that the Launcher sends to those who watch it over the network. Numbers are big-endian; texts end with a
// NUL inside fields of fixed size, and commands of adapters come without their passwords.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/settings.h"
#include "launcher/statistics.h"
#include "launcher/watch.h"

namespace weft::launcher {

/// What a status client may ask for.
enum class StatusRequest : uint32_t {
    Status = 0,
    Watches = 1,
    Failures = 2,
    RunningMaps = 3,
    WaitingRuns = 7,
    WaitingForResources = 8,
    FunctionFailures = 12,
    Limits = 13,
    Nothing = 16,
    SetThreshold = 109,
};

/// What it is told without asking.
enum class StatusNotice : uint32_t { Threshold = 110, State = 111, Failure = 113 };

/// The status record's words in this machine's order, where others put in theirs.
inline constexpr size_t kStatusWords = 31;
using StatusWords = std::array<uint32_t, kStatusWords>;
StatusWords WordsOf(const Figures& figures, int64_t now);
std::string StatusMessage(const StatusWords& words);

std::string WatchesMessage(const Watches& watches, uint32_t uptime);
std::string FailuresMessage(const std::vector<FailureRecord>& failures, uint32_t uptime);
std::string RunningMapsMessage(const std::vector<RunningMap>& maps, uint32_t uptime);
/// Takes the watches' locks one after the other.
std::string WaitingRunsMessage(const Watches& watches, uint32_t uptime);
std::string FunctionFailuresMessage(const std::vector<FunctionFailure>& failures, uint32_t uptime);
std::string LimitsMessage(const Settings& settings, size_t watches, uint32_t uptime);
std::string ThresholdSetMessage();

std::string ThresholdNotice(uint32_t threshold, uint32_t value);
std::string StateNotice(State state);
std::string FailureNotice(const FailureRecord& failure);

/// Of the monitor port: a run begins, it ends, and what the watches are.
std::string RunBeginsMessage(const RunRecord& run);
std::string RunEndsMessage(const RunRecord& run);
std::string StartMessage(const Watches& watches, uint32_t startTick, uint32_t tick);

/// A watch's settings of the adapter trace, as the control port reads and writes them.
inline constexpr size_t kAdapterTraceSize = 268;
std::string AdapterTraceRecord(uint32_t watch, const AdapterTrace& trace);
AdapterTrace ReadAdapterTrace(std::string_view record);

}  // namespace weft::launcher
