#include "launcher/triggers.h"

#include <algorithm>
#include <atomic>
#include <span>

#include "formats/adapters.h"
#include "host/texts.h"
#include "launcher/trace.h"
#include "platform/maps.h"
#include "platform/property_ids.h"

namespace weft::launcher {
namespace {

/// Events carry no word of ours; there is one Launcher in a process.
std::atomic<Triggers*> theTriggers = nullptr;

/// A name that the file layer would read as another path, or that would break lines.
bool IsPlainPath(std::string_view path) {
    return std::ranges::none_of(path, [](char c) { return c == '\\' || static_cast<unsigned char>(c) < ' '; });
}

}  // namespace

Triggers::Triggers(Watches& watches, Statistics& statistics, OnArrival onArrival, OnFailure onFailure)
    : watches_(watches), statistics_(statistics), onArrival_(std::move(onArrival)), onFailure_(std::move(onFailure)) {}

Triggers::~Triggers() {
    Stop();
}

bool Triggers::MakeMapObjects(const Settings& settings, StartErrors& errors) {
    for (const std::unique_ptr<Watch>& watch : watches_) {
        const WatchDefinition& definition = watch->Definition();
        QPIOBJ*& map = maps_.emplace_back(nullptr);
        const std::vector<CARDINFO>& cards = watch->Cards();
        if (qpiMapCreateAllObjects(&map, definition.map.c_str(), &definition.options, cards.data(),
                                   static_cast<uint16_t>(cards.size()), nullptr, nullptr) != QPI_SUCCESS) {
            errors.push_back({StartError::Kind::Adapter, definition.map});
            return false;
        }
        qpiPropertySetInteger(map, QPI_MAP_WATCH_NUMBER, 0, static_cast<int>(watch->Index()));
        qpiPropertySetInteger(map, QPI_MAP_RESERVED_160, 0, static_cast<int>(definition.pendingHigh));
        qpiPropertySetInteger(map, QPI_MAP_RESERVED_161, 0, static_cast<int>(definition.pendingLow));
        const int trace = settings.adapterTraceOff ? AdapterTrace::Off : AdapterTrace::Own;
        qpiPropertySetInteger(map, QPI_MAP_COMMON_TRACE, 0, trace);
    }
    return true;
}

bool Triggers::Start(const Settings& settings, StartErrors& errors) {
    table_ = InitTable(settings.file.c_str(), &TraceLine);
    if (!table_) {
        errors.push_back({StartError::Kind::Adapter, std::string("resourcehub: ") + RMGetLastError()});
        return false;
    }
    theTriggers = this;
    RMCallbacks callbacks{};
    callbacks.dwSize = sizeof callbacks;
    callbacks.onEvents = &OnEvents;
    callbacks.onCount = &OnCount;
    callbacks.onRecord = &OnRecord;
    RMSetCallbacks(table_, &callbacks);
    const bool hasTriggers = std::ranges::any_of(watches_, [](const auto& watch) { return watch->HasTriggers(); });
    if (!hasTriggers) return true;
    if (!MakeMapObjects(settings, errors)) return false;
    const int32_t result = RMInitTriggers(static_cast<int32_t>(maps_.size()), maps_.data());
    {
        const std::lock_guard guard(lock_);
        isStarted_ = true;
        // Events may have come already, more than a watch wants.
        if (!reasons_.empty()) RMPauseTriggers();
        for (const uint32_t watch : heldWatches_) RMPauseTrigger(maps_[watch]);
    }
    if (result == 0) return true;
    Trace(LauncherEvent::CannotStartTriggers, result);
    errors.push_back({StartError::Kind::Adapter, RMGetLastError()});
    return false;
}

bool Triggers::Finish() {
    return !isStarted_ || RMFinishTriggers() <= 0;
}

int32_t Triggers::Stop() {
    bool wasStarted = false;
    {
        const std::lock_guard guard(lock_);
        std::swap(wasStarted, isStarted_);
    }
    if (wasStarted) RMFreeTriggers();
    const int32_t dropped = wasStarted ? RMCountMessages() : 0;
    if (table_) DestroyTable(table_);
    table_ = nullptr;
    theTriggers = nullptr;
    for (QPIOBJ* map : maps_)
        if (map) qpiObjectDestroy(map);
    maps_.clear();
    return dropped;
}

void Triggers::OnEvents(EXITPARAM* batch) {
    Triggers* self = theTriggers;
    if (!self || !batch || !batch->lpv) return;
    Trace(LauncherEvent::EventsArrive, batch->dwToLen);
    const std::span events(static_cast<const TriggerEvent*>(batch->lpv), batch->dwToLen);
    for (const TriggerEvent& event : events) {
        if (event.wWatch >= self->watches_.size() || !event.lpszData) continue;
        Watch& watch = *self->watches_[event.wWatch];
        const std::vector<WatchedCard>& cards = watch.Definition().cards;
        if (event.wCard >= cards.size()) continue;
        if (IsFileAdapter(cards[event.wCard].adapter) && !IsPlainPath(event.lpszData)) {
            Trace(LauncherEvent::EventHasBadName, event.lpszData);
            continue;
        }
        self->onArrival_(watch, event);
    }
}

void Triggers::OnCount(int32_t kind, int32_t count) {
    Triggers* self = theTriggers;
    if (self && kind == RM_COUNT_WAITING_FOR_CONNECTION)
        self->statistics_.WaitForConnections(static_cast<uint32_t>(count));
}

void Triggers::OnRecord(const void* block, int32_t kind, int32_t length) {
    Triggers* self = theTriggers;
    constexpr int32_t kHead = 12, kWatchAndCard = 8;
    const bool fails = kind == RM_DETAILS_TRIGGER_FAILED;
    if (self && block && length >= kHead + kWatchAndCard && (fails || kind == RM_DETAILS_TRIGGER_WORKS))
        self->TellFailure({static_cast<const char*>(block) + kHead, size_t{kWatchAndCard}}, fails);
    if (self && block && length > 0)
        self->statistics_.Forward({static_cast<const char*>(block), static_cast<size_t>(length)});
}

void Triggers::TellFailure(std::string_view card, bool fails) {
    std::string why = fails ? RMGetLastError() : "";
    {
        const std::lock_guard guard(lock_);
        if (fails) vain_.insert_or_assign(std::string(card), why);
        const auto known = vain_.find(card);
        if (known == vain_.end()) return;
        if (!fails) why = vain_.extract(known).mapped();
    }
    onFailure_(why, !fails);
}

bool Triggers::Hold(HoldReason reason, bool holds) {
    const std::lock_guard guard(lock_);
    const bool wasHeld = !reasons_.empty();
    const bool hasChanged = holds ? reasons_.insert(reason).second : reasons_.erase(reason) != 0;
    if (!isStarted_ || wasHeld == !reasons_.empty()) return hasChanged;
    if (wasHeld) {
        RMContinueTriggers();
    } else {
        RMPauseTriggers();
    }
    return hasChanged;
}

bool Triggers::Hold(const Watch& watch, bool holds) {
    const std::lock_guard guard(lock_);
    const bool hasChanged = holds ? heldWatches_.insert(watch.Index()).second : heldWatches_.erase(watch.Index()) != 0;
    if (!isStarted_ || !hasChanged) return hasChanged;
    if (holds) {
        RMPauseTrigger(maps_[watch.Index()]);
    } else {
        RMContinueTrigger(maps_[watch.Index()]);
    }
    return hasChanged;
}

}  // namespace weft::launcher
