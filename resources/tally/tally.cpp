/*
 * Gives C callers access to the one table that this process has open. RMInit stores it in
 * openTable and hands out its bare address. The calls that take a handle pass through With, which
 * compares that address with the open table, keeps the table alive during the call and turns a
 * std::exception into the call's failure value. What a run uses becomes Wanted records first,
 * through WantedBy and ResourceName, and the table then does the waiting. RMDestroy for the own
 * process empties openTable before it closes the table.
 */
#include "resources/tally/tally.h"

#include <cstring>
#include <memory>

#include "formats/adapters.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/process.h"
#include "resources/tally/open_table.h"

using namespace weft;
using namespace weft::tally;

/// The handle of callers.
struct TallyTable : OpenTable {
    using OpenTable::OpenTable;
};

namespace {

/// What a status record of the Launcher gets, by byte offset.
constexpr size_t kStatWaiting = 44, kStatRefused = 116;

// Guards the pointer openTable, not the table behind it. It is not recursive, so nothing that runs
// under it may come back to Hold, RMInit or RMDestroy.
std::mutex openLock;
std::shared_ptr<TallyTable> openTable;

/// Keeps the table while a call uses it; null for any handle but the open one.
std::shared_ptr<TallyTable> Hold(const TallyTable* handle) {
    const std::lock_guard guard(openLock);
    return handle && handle == openTable.get() ? openTable : nullptr;
}

// Only Hold takes openLock, and it is free again while the call runs, so a run that waits in
// AddRun does not block other calls here. Callers name Result themselves where `otherwise` is an
// enumerator or nullptr, from which the wrong type would be deduced.
template <class Result, class Call>
Result With(const TallyTable* handle, Result otherwise, Call call) noexcept {
    try {
        const std::shared_ptr<TallyTable> table = Hold(handle);
        return table ? call(*table) : otherwise;
    } catch (const std::exception&) {
        return otherwise;
    }
}

/// Files by their absolute path, others by their command without passwords. Devices serve everyone at once.
std::string ResourceName(uint16_t adapter, const char* text, bool isInput) {
    if (adapter != kAdapterFile) return GetAdptMaskedCmd(TextView(text));
    const PathArg path = AbsolutePath(TextView(text), CurrentFolder());
    const std::string name = ResolvePath(isInput ? path : Exactly(path));
    const std::optional<FileInfo> info = GetFileInfo(Exactly(name));
    // A file that does not exist yet has no info and keeps its name, so an output is tracked
    // before it is created. An empty name tells the callers to leave the resource out.
    return info && info->isDevice ? std::string() : name;
}

bool IsTracked(uint16_t adapter, bool isInput) {
    if (adapter == kAdapterFile) return true;
    return adapter >= CARD_ADAPTER_FIRST_BY_NUMBER &&
           AdptTestCondition(adapter, isInput ? AdapterAbility::SharesSource : AdapterAbility::SharesTarget);
}

std::vector<Wanted> WantedBy(const CARDINFO* cards, uint32_t count, const int32_t* pending) {
    std::vector<Wanted> all;
    uint16_t numbers[2] = {};
    for (uint32_t i = 0; cards && i < count; ++i) {
        const CARDINFO& card = cards[i];
        const bool isInput = (card.byFlag & CARD_INPUT) != 0;
        // Counted before untracked cards are left out: of three inputs whose second is not
        // tracked, the entries carry 1 and 3. Inputs and outputs count apart.
        const uint16_t number = ++numbers[isInput];
        if (!IsTracked(card.wIOType, isInput)) continue;
        // `pending` goes by the card's place in the whole array, so it needs `count` elements,
        // untracked cards included.
        Wanted wanted{.name = ResourceName(card.wIOType, card.szFileName, isInput),
                      .adapter = card.wIOType,
                      .card = number,
                      .isInput = isInput,
                      .pending = pending ? pending[i] : kNone};
        const bool isConsumed =
            card.wMapSuccessAction == OnSuccess::Delete || card.wMapSuccessAction == OnSuccess::WithContent;
        // An input that success consumes is wanted exclusively, even if it is also written.
        // Outputs are writes whatever their success action, and a plain input keeps the default of
        // Wanted.
        if (isInput && isConsumed) wanted.use = Use::Exclusive;
        if (!isInput || (!isConsumed && (card.byFlag & CARD_ALSO_WRITTEN))) wanted.use = Use::Write;
        if (!wanted.name.empty()) all.push_back(std::move(wanted));
    }
    return all;
}

}  // namespace

TallyTable* RMInit(const char* settings, TraceCallback trace, int32_t global, int32_t shared, uint32_t megabytes) {
    try {
        const std::lock_guard guard(openLock);
        if (openTable) return openTable.get();
        auto table = std::make_shared<TallyTable>(trace);
        if (!table->Open(settings, global != 0, shared != 0, megabytes)) return nullptr;
        // Stored only once it is open: a failed try leaves openTable null, and the next RMInit
        // begins anew.
        openTable = std::move(table);
        return openTable.get();
    } catch (const std::exception&) {
        return nullptr;
    }
}

void RMDestroy(TallyTable* handle, uint32_t process) {
    With(handle, 0, [&](TallyTable& table) {
        if (process != ProcessId()) {
            table.RemoveProcess(process);
            return 0;
        }
        std::shared_ptr<TallyTable> closing;
        {
            const std::lock_guard guard(openLock);
            // Of two threads that close at once, one gets the pointer and the other null. Close
            // runs after the lock is released, so calls that come meanwhile get null from Hold
            // instead of waiting for it.
            closing = std::exchange(openTable, nullptr);
        }
        if (closing) closing->Close();
        return 0;
    });
}

int32_t RMAddRunEntry(TallyTable* handle, int32_t component, const CARDINFO* cards, uint32_t cardCount,
                      const char* firstFile, const char* secondFile, int32_t instance, uint32_t process, uint8_t tag,
                      uint32_t, const int32_t* pending, const uint8_t*) {
    return With<int32_t>(handle, TALLY_FAILED, [&](TallyTable& table) -> int32_t {
        if (table.IsDisabled()) return TALLY_NOTHING_TRACKED;
        std::vector<Wanted> wanted = WantedBy(cards, cardCount, pending);
        for (const char* file : {firstFile, secondFile}) {
            if (!file || !*file) continue;
            Wanted further{.name = ResourceName(kAdapterFile, file, false), .use = Use::Write};
            if (!further.name.empty()) wanted.push_back(std::move(further));
        }
        return table.AddRun({{instance, process}, static_cast<uint16_t>(component), tag, ThreadId()},
                            std::move(wanted));
    });
}

int32_t RMAddPendingEntry(TallyTable* handle, uint32_t, uint16_t adapter, const char* resource, uint8_t tag, uint32_t,
                          uint32_t process) {
    return With<int32_t>(handle, TALLY_FAILED, [&](TallyTable& table) -> int32_t {
        if (table.IsDisabled() || !IsTracked(adapter, true)) return TALLY_NOTHING_TRACKED;
        Wanted wanted{.name = ResourceName(adapter, resource, true), .adapter = adapter, .isInput = true};
        if (wanted.name.empty()) return TALLY_NOTHING_TRACKED;
        return table.AddPending({{0, process}, 0, tag, 0}, wanted);
    });
}

int32_t RMRemoveRunEntry(TallyTable* handle, int32_t entry, uint32_t process) {
    return With(handle, 0, [&](TallyTable& table) { return table.Remove(entry, Kind::Running, process); });
}

int32_t RMRemovePendingEntry(TallyTable* handle, int32_t entry, uint32_t process) {
    return With(handle, 0, [&](TallyTable& table) { return table.Remove(entry, Kind::Pending, process); });
}

int32_t RM_RMSetCallbacks(TallyTable* handle, const TallyCallbacks* callbacks) {
    return With(handle, 0, [&](TallyTable& table) {
        table.SetCallbacks(callbacks);
        return callbacks ? static_cast<int32_t>(callbacks->dwSize) : 0;
    });
}

void RM_RMGetStats(TallyTable* handle, void* status) {
    With(handle, 0, [&](TallyTable& table) {
        const uint32_t waiting = table.Waiting(), refused = table.Refused();
        if (!status) return 0;
        // The record comes as bare bytes and must have at least 116 + 4 = 120 of them.
        std::memcpy(static_cast<char*>(status) + kStatWaiting, &waiting, sizeof waiting);
        std::memcpy(static_cast<char*>(status) + kStatRefused, &refused, sizeof refused);
        return 0;
    });
}

void* RM_RMGetDetails(TallyTable* handle, uint32_t process, uint16_t type, int32_t, int32_t* length, int32_t) {
    constexpr uint16_t kWaitingRuns = 8;
    return With<void*>(handle, nullptr, [&](TallyTable& table) -> void* {
        if (type != kWaitingRuns) return nullptr;
        Block block = table.Details(process);
        // The size is read before Release gives the memory to the caller. For another type,
        // `length` stays as it was.
        if (length) *length = static_cast<int32_t>(block.Size());
        return block.Release();
    });
}

void RM_RMFreeDetails(void* block) {
    BlockFree(block);
}

int32_t RMDumpTable(TallyTable* handle, TallyDump* dump, int32_t locks) {
    return With(handle, 0, [&](TallyTable& table) {
        if (dump && dump->copy && table.Dump(*dump, locks != 0)) return 1;
        table.Trace(TallyEvent::CannotBeCopied);
        return 0;
    });
}

int32_t RMFreeTableDump(TallyDump* dump) {
    // Cleared so that the record keeps no freed pointer. RMDumpTable refuses a null copy, so it
    // must be set again before the record is reused.
    if (dump) BlockFree(const_cast<void*>(std::exchange(dump->copy, nullptr)));
    return 1;
}

int32_t RMForceTableRealloc(TallyTable* handle) {
    return With(handle, 0, [&](TallyTable& table) { return table.Move(); });
}
