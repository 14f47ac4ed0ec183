// Programs that want to hear of an adapter's events without running a map: a map object with nothing but the card that
// listens stands for each of them.

#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "formats/adapters.h"
#include "host/immortal.h"
#include "host/texts.h"
#include "maprun/adapters/adapter_api.h"
#include "maprun/maprun.h"

using namespace weft;
using namespace weft::maprun;

namespace {

struct RegisteredListener {
    std::string adapter;
    AdapterEventCallback callback;
    QPIOBJ* map;
};

/// A listener's number is its index and one more. Callbacks run outside the lock, as they may end their own listener.
struct Listeners {
    std::mutex lock;
    std::deque<std::optional<RegisteredListener>> entries;
    RMTable* table = nullptr;
};
Listeners& TheListeners() {
    static Immortal<Listeners> listeners;
    return *listeners;
}

void HandOut(EXITPARAM* batch) {
    Listeners& listeners = TheListeners();
    const auto* events = static_cast<const TriggerEvent*>(batch->lpv);
    for (uint32_t i = 0; i < batch->dwToLen; ++i) {
        const size_t index = events[i].wWatch;
        std::optional<RegisteredListener> listener;
        {
            const std::lock_guard guard(listeners.lock);
            if (index < listeners.entries.size()) listener = listeners.entries[index];
        }
        if (listener)
            listener->callback(static_cast<int32_t>(index + 1), listener->adapter.c_str(), events[i].lpszData);
    }
}

/// A map object whose only card listens; null when there can be none.
QPIOBJ* MakeMap(const AdapterApi& api, uint16_t adapter, std::string_view command, size_t index) {
    CARDINFO card{.wCard = 1, .wIOType = adapter, .byFlag = CARD_INPUT};
    card.bSourceEvent = 1;
    if (adapter == kAdapterUnknown || command.size() >= sizeof card.szFileName) return nullptr;
    CopyText(card.szFileName, sizeof card.szFileName, command);
    const EXEOPTS options{};
    QPIOBJ* map = nullptr;
    if (api.qpiMapCreateAllObjects(&map, "listener", &options, &card, 1, nullptr, nullptr) < 0) return nullptr;
    api.qpiPropertySetInteger(map, QPI_MAP_WATCH_NUMBER, 0, static_cast<int>(index));
    return map;
}

/// Takes the listener out, or looks at its map. Null for a number that is nobody's.
QPIOBJ* MapOf(int32_t number, bool isTakenOut) {
    Listeners& listeners = TheListeners();
    const std::lock_guard guard(listeners.lock);
    if (number < 1 || static_cast<size_t>(number) > listeners.entries.size()) return nullptr;
    std::optional<RegisteredListener>& entry = listeners.entries[static_cast<size_t>(number - 1)];
    if (!entry) return nullptr;
    QPIOBJ* map = entry->map;
    if (isTakenOut) entry.reset();
    return map;
}

}  // namespace

int32_t InitListeners(void) {
    constexpr int32_t kFailed = -1;
    Listeners& listeners = TheListeners();
    const std::lock_guard guard(listeners.lock);
    if (listeners.table) return 0;
    const AdapterApi* api = FindAdapterApi();
    listeners.table = api ? api->InitTable(nullptr, nullptr) : nullptr;
    if (!listeners.table) return kFailed;
    const RMCallbacks callbacks{.dwSize = sizeof callbacks, .onEvents = HandOut};
    api->RMSetCallbacks(listeners.table, &callbacks);
    return 0;
}

int32_t ExitListeners(void) {
    Listeners& listeners = TheListeners();
    size_t count;
    {
        const std::lock_guard guard(listeners.lock);
        count = listeners.entries.size();
    }
    for (size_t number = 1; number <= count; ++number) UnregisterAdapterListener(static_cast<int32_t>(number));
    RMTable* table;
    {
        const std::lock_guard guard(listeners.lock);
        table = std::exchange(listeners.table, nullptr);
        listeners.entries.clear();
    }
    if (table) FindAdapterApi()->DestroyTable(table);
    return 0;
}

int32_t RegisterAdapterListener(const char* adapter, const char* command, AdapterEventCallback callback) {
    Listeners& listeners = TheListeners();
    const AdapterApi* api = nullptr;
    size_t index = 0;
    QPIOBJ* map = nullptr;
    const std::string_view name = TextView(adapter);
    {
        const std::lock_guard guard(listeners.lock);
        if (!listeners.table || !callback) return 0;
        api = FindAdapterApi();
        while (index < listeners.entries.size() && listeners.entries[index]) ++index;
        map = MakeMap(*api, GetAdptFromString(name), TextView(command), index);
        if (!map) return 0;
        if (index == listeners.entries.size()) listeners.entries.emplace_back();
        listeners.entries[index] = RegisteredListener{std::string(name), callback, map};
    }
    // Its first event may come before this returns.
    if (api->RMInitTriggers(1, &map) < 0) {
        UnregisterAdapterListener(static_cast<int32_t>(index + 1));
        return 0;
    }
    return static_cast<int32_t>(index + 1);
}

int32_t UnregisterAdapterListener(int32_t listener) {
    QPIOBJ* map = MapOf(listener, true);
    return map ? FindAdapterApi()->qpiMapUnload(map) : -1;
}

int32_t PauseAdapterListener(int32_t listener) {
    QPIOBJ* map = MapOf(listener, false);
    if (!map) return -1;
    FindAdapterApi()->RMPauseTrigger(map);
    return 0;
}

int32_t ResumeAdapterListener(int32_t listener) {
    QPIOBJ* map = MapOf(listener, false);
    if (!map) return -1;
    FindAdapterApi()->RMContinueTrigger(map);
    return 0;
}
