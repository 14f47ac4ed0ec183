/*
 * Enters runs into the shared table through the RM calls and takes them out again. Open has to
 * succeed before entries are made, as those calls pass the table on unchecked; Close and Count do
 * without one. While a run waits in Enter, the table calls OnCount, which gives the count to the
 * statistics and then calls the waiting run's own function.
 */
#include "launcher/resource_entries.h"

#include <atomic>

#include "host/process.h"
#include "launcher/trace.h"

namespace weft::launcher {
namespace {

/// The table's calls carry no word of ours; there is one Launcher in a process, and a run waits on its own thread.
std::atomic<Statistics*> theStatistics = nullptr;
// Set just while Enter runs on this thread, so a count that comes on another thread calls nothing.
thread_local const std::function<void()>* whenThisWaits = nullptr;

void OnCount(int32_t, int32_t count) {
    // Loaded once, as Close may set it to null between a test and a second load.
    if (Statistics* statistics = theStatistics) statistics->WaitForResources(static_cast<uint32_t>(count));
    if (whenThisWaits) (*whenThisWaits)();
}

}  // namespace

bool ResourceEntries::Open(const Settings& settings) {
    table_ = RMInit(settings.file.c_str(), &TraceLine, 1, settings.sharesTable, 0);
    if (!table_) return false;
    theStatistics = &statistics_;
    TallyCallbacks callbacks{};
    callbacks.dwSize = sizeof callbacks;
    callbacks.onCount = &OnCount;
    RM_RMSetCallbacks(table_, &callbacks);
    return true;
}

void ResourceEntries::Close() {
    if (table_) RMDestroy(table_, ProcessId());
    theStatistics = nullptr;
}

int32_t ResourceEntries::AddPending(uint16_t adapter, const std::string& text) {
    return RMAddPendingEntry(table_, 0, adapter, text.c_str(), 0, 0, ProcessId());
}

void ResourceEntries::RemovePending(int32_t entry) {
    if (entry >= 0) RMRemovePendingEntry(table_, entry, ProcessId());
}

int32_t ResourceEntries::Enter(uint32_t watch, uint16_t priority, const RunStart& run,
                               const std::vector<int32_t>& pending, const std::function<void()>& onWait) {
    // A log that is added to gets each run in one step, whoever else adds to it.
    const char* auditFile = nullptr;
    // With no such file the table gets null, and runs that add to one log do not exclude each
    // other because of it.
    for (int32_t i = 0; i < run.nFiles; ++i)
        if (run.lpFiles[i].wCard == 0 && !run.lpFiles[i].bAppends) auditFile = run.lpFiles[i].lpszPath;
    // A list of another length, such as the empty one of a called map, is not passed on.
    const bool hasPending = pending.size() == static_cast<size_t>(run.nCards);
    whenThisWaits = &onWait;
    const int32_t entry =
        RMAddRunEntry(table_, static_cast<int32_t>(watch), run.lpCards, static_cast<uint32_t>(run.nCards), auditFile,
                      run.lpszWorkPrefix, run.nInstance, ProcessId(), static_cast<uint8_t>(priority), 0,
                      hasPending ? pending.data() : nullptr, nullptr);
    whenThisWaits = nullptr;
    return entry;
}

void ResourceEntries::Leave(int32_t entry) {
    if (entry != kRefused) RMRemoveRunEntry(table_, entry, ProcessId());
}

void ResourceEntries::Count(StatusWords& words) const {
    if (table_) RM_RMGetStats(table_, words.data());
}

std::string ResourceEntries::Details(uint32_t uptime) const {
    int32_t length = 0;
    constexpr auto kKind = static_cast<uint16_t>(StatusRequest::WaitingForResources);
    void* block = RM_RMGetDetails(table_, ProcessId(), kKind, static_cast<int32_t>(uptime), &length, 0);
    // Copied before the block is freed; a null block gives an empty text.
    std::string details(static_cast<const char*>(block), block ? static_cast<size_t>(length) : 0);
    RM_RMFreeDetails(block);
    return details;
}

}  // namespace weft::launcher
