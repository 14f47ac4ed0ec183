/*
 * Gathers what the hub knows about connections, waiting runs, adapters and settings into blocks of
 * bytes for those who watch the process. RMGetDetails finds the wanted type in a table, lets the
 * function found there append its records to a DetailsBlock, and returns a copy that the caller
 * frees with RMFreeDetails. The head can be completed only after the last record, because it holds
 * the total size and the number of records. RMGetStats takes another way and writes a few plain
 * numbers straight into memory of the caller.
 */
#include "resources/resourcehub/details.h"

#include "formats/adapters.h"
#include "host/blocks.h"
#include "host/bytes.h"
#include "host/texts.h"
#include "resources/resourcehub/adapter_objects.h"
#include "resources/resourcehub/connections.h"
#include "resources/resourcehub/failure_counts.h"
#include "resources/resourcehub/hub.h"
#include "resources/resourcehub/listeners.h"
#include "resources/resourcehub/run_entries.h"

namespace weft::resources {
namespace {

// The head is four numbers of 4 bytes: total size at 0, type at 4, count of records at 8 and
// uptime at 12.
constexpr size_t kHeadSize = 16, kNumberSize = 4, kNameSize = 12;

}  // namespace

// Starts with a zeroed head, so that records are appended from byte 16 on. Only the uptime is
// written now; Finish fills in the rest.
DetailsBlock::DetailsBlock(uint32_t type, int32_t uptime) : type_(type), bytes_(kHeadSize) {
    Put(3 * kNumberSize, static_cast<uint32_t>(uptime));
}

void DetailsBlock::Put(size_t at, uint32_t number) {
    StoreBe32(&bytes_[at], number);
}

// Only counts. It writes no mark between records, so a reader must know the layout of the type to
// tell where the next one begins.
DetailsBlock& DetailsBlock::BeginRecord() {
    ++count_;
    return *this;
}

DetailsBlock& DetailsBlock::Number(uint32_t number) {
    bytes_.resize(bytes_.size() + kNumberSize);
    Put(bytes_.size() - kNumberSize, number);
    return *this;
}

DetailsBlock& DetailsBlock::Short(uint16_t number) {
    bytes_.resize(bytes_.size() + sizeof number);
    StoreBe16(&bytes_[bytes_.size() - sizeof number], number);
    return *this;
}

DetailsBlock& DetailsBlock::Byte(uint8_t number) {
    bytes_.push_back(number);
    return *this;
}

// The field takes exactly `size` bytes whatever the length of the text: "ABC" in 12 bytes is 3
// letters and 9 zeros. A longer text is cut to leave room for the last zero. `size` must be at
// least 1, or `size - 1` wraps around.
DetailsBlock& DetailsBlock::Text(std::string_view text, size_t size) {
    const std::string_view cut = CutText(text, size - 1);
    bytes_.insert(bytes_.end(), cut.begin(), cut.end());
    bytes_.resize(bytes_.size() + size - cut.size());
    return *this;
}

// Overwrites the same places in the head each time, so it may be called again, also after further
// records.
const std::vector<uint8_t>& DetailsBlock::Finish() {
    Put(0, static_cast<uint32_t>(bytes_.size()));
    Put(kNumberSize, type_);
    Put(2 * kNumberSize, count_);
    return bytes_;
}

void DetailsBlock::SendTo(Hub& hub) {
    // The callbacks are copied, so the hub's lock for them is not held during the call. The bytes
    // passed on are the block's own and last only as long as it does.
    const RMCallbacks callbacks = hub.Callbacks();
    if (callbacks.onRecord)
        callbacks.onRecord(Finish().data(), static_cast<int32_t>(type_), static_cast<int32_t>(bytes_.size()));
}

namespace {

void AddConnections(Hub& hub, DetailsBlock& block) {
    for (const ConnectionGroup* group : hub.connections->All()) {
        // All numbers of a record come from one snapshot, so they fit together: 5 open and 2 idle
        // connections are shown as 5, 3 in use and 2.
        const ConnectionGroup::Snapshot now = group->Look();
        block.BeginRecord().Text(group->Name(), kNameSize);
        block.Number(now.open).Number(now.open - now.idle).Number(now.idle).Number(now.counts.waiting);
    }
}

void AddTypes(Hub& hub, DetailsBlock& block) {
    for (const ConnectionGroup* group : hub.connections->All()) {
        const ConnectionCounts counts = group->Look().counts;
        block.BeginRecord().Text(group->Name(), kNameSize).Number(counts.requests).Number(counts.opened);
        block.Number(counts.reused).Number(counts.moved).Number(counts.failed);
    }
}

constexpr size_t kTypeSize = 11, kResourceSize = 264;

void AddWaitingRuns(Hub& hub, DetailsBlock& block) {
    for (const RunWait& wait : hub.runs->Waits()) {
        // Reader and writer are two numbers, of which exactly one is 1.
        const bool isReader = wait.use.mode == UseMode::Read;
        block.BeginRecord()
            .Number(wait.task)
            .Number(static_cast<uint32_t>(wait.instance))
            .Number(isReader)
            .Number(!isReader);
        block.Number(static_cast<uint32_t>(wait.holderInstance))
            .Number(wait.holder)
            .Byte(static_cast<uint8_t>(wait.reason));
        // A record has 300 bytes: six numbers (24), the reason (1), the short name (11) and the
        // resource (264). AddAdapters must keep to the same layout.
        block.Text(GetAdptString(wait.use.adapter, AdapterText::ShortName), kTypeSize);
        block.Text(wait.use.name, kResourceSize);
    }
}

void AddAdapters(Hub&, DetailsBlock& block) {
    for (const auto& use : TheAdapterObjects().Uses()) {
        block.BeginRecord().Number(static_cast<uint32_t>(use->watch)).Number(static_cast<uint32_t>(use->instance));
        // The zeros fill the places where AddWaitingRuns has the holder's instance, the holder and
        // the reason, as nobody is waited for here.
        block.Number(!use->isWriting).Number(use->isWriting).Number(0).Number(0).Byte(0);
        block.Text(use->type, kTypeSize).Text(use->command, kResourceSize);
    }
}

void AddSettings(Hub& hub, DetailsBlock& block) {
    constexpr size_t kSettingsNameSize = 14;
    const auto add = [&](std::string_view name, const ConnectionLimits& limits) {
        block.BeginRecord().Text(name, kSettingsNameSize).Short(limits.idleSeconds).Short(limits.softLimit);
        block.Short(limits.hardLimit).Short(limits.minimum).Short(limits.keep);
    };
    // The default limits come first. A group gets a record of its own only where its limits
    // differ, so a group that is absent has the default ones.
    add("(default)", hub.settings.limits);
    for (const ConnectionGroup* group : hub.connections->All())
        if (group->Limits() != hub.settings.limits) add(group->Name(), group->Limits());
}

// What can be asked for, and who fills the block. RM_DETAILS_NONE adds no records, so its answer
// is a head of 16 bytes, while a type that is not in the table gets null.
constexpr struct {
    uint16_t type;
    void (*add)(Hub&, DetailsBlock&);
} kDetails[] = {
    {RM_DETAILS_ACTIVE_TRIGGERS, [](Hub& hub, DetailsBlock& block) { hub.listeners->AddTo(block, true); }},
    {RM_DETAILS_FAILED_TRIGGERS, [](Hub& hub, DetailsBlock& block) { hub.listeners->AddTo(block, false); }},
    {RM_DETAILS_CONNECTIONS, AddConnections},
    {RM_DETAILS_WAITING_RUNS, AddWaitingRuns},
    {RM_DETAILS_NONE, [](Hub&, DetailsBlock&) {}},
    {RM_DETAILS_ADAPTERS, AddAdapters},
    {RM_DETAILS_FAILURES, [](Hub& hub, DetailsBlock& block) { hub.failures->AddTo(block); }},
    {RM_DETAILS_SETTINGS, AddSettings},
    {RM_DETAILS_TYPES, AddTypes},
};

}  // namespace
}  // namespace weft::resources

using namespace weft;
using namespace weft::resources;

void* RMGetDetails(RMTable* table, uint16_t type, int32_t uptime, int32_t* length) {
    const Visit visit(table);
    // On every path that returns null `*length` stays as it was, so callers must look at the
    // pointer first.
    if (!visit || !length) return nullptr;
    for (const auto& [known, add] : kDetails) {
        if (known != type) continue;
        DetailsBlock block(type, uptime);
        add(*visit, block);
        const std::vector<uint8_t>& bytes = block.Finish();
        *length = static_cast<int32_t>(bytes.size());
        visit->Trace({"quilrmgr", 1521}, "type: %d, len: %d, uptime: %d", type, *length, uptime);
        // The bytes belong to the local block and go with it, so the caller is given a copy to
        // keep until RMFreeDetails.
        return Block::CopyOf(bytes.data(), bytes.size()).Release();
    }
    return nullptr;
}

void RMFreeDetails(void* block) {
    BlockFree(block);
}

void RMGetStats(RMTable* table, void* status) {
    const Visit visit(table);
    if (!visit || !status) return;
    const Counters& counters = visit->counters;
    // Read once, so that the failed and the active triggers are worked out from the same number: 5
    // triggers with 2 failed leave 3 active.
    const int32_t failed = counters.failedTriggers;
    const struct {
        size_t at;
        int32_t value;
    } words[] = {{RM_STAT_WAITING_RUNS, static_cast<int32_t>(visit->runs->Waiting())},
                 {RM_STAT_FAILED_TRIGGERS, failed},
                 {RM_STAT_ACTIVE_TRIGGERS, counters.triggers - failed},
                 {RM_STAT_WAITING_FOR_CONNECTION, counters.waitingForConnection},
                 {RM_STAT_FAILED_CONNECTIONS, counters.failedConnections},
                 {RM_STAT_NEW_CONNECTIONS, counters.newConnections},
                 {RM_STAT_REFUSED_RUNS, static_cast<int32_t>(visit->runs->Refused())}};
    // The places are offsets in bytes, and memcpy makes no demand on the alignment of `status`.
    // Bytes between the words are left alone.
    for (const auto& [at, value] : words) std::memcpy(static_cast<char*>(status) + at, &value, sizeof value);
}
