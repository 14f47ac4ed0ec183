/*
 * Starts, pauses and ends the input cards that wait for events. Start walks the maps' cards and
 * lets AddCard sort them: file cards are collected and go to the file adapter in one call, while
 * other listening cards become a Watch that joins a running Listener or gets a new one. changing_
 * keeps starts and removals apart; lock_ guards the fields and is let go before the file adapter
 * is called. Listeners that have ended move to finished_, where Sweep picks them up for
 * destruction. The exported functions at the end reach all this through a Visit.
 */
#include "resources/resourcehub/listeners.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <stdexcept>

#include "formats/adapters.h"
#include "host/call_messages.h"
#include "platform/object_values.h"
#include "resources/resourcehub/details.h"
#include "resources/resourcehub/events.h"
#include "resources/resourcehub/hub.h"
#include "resources/resourcehub/old_adapters.h"
#include "resources/resourcehub/transfer.h"

namespace weft::resources {
namespace {

constexpr const char* kModule = "rmtrig";

// StartFiles passes this function's address to the file adapter in lpv, so the signature is part
// of the contract with that plug-in.
void HandOn(EXITPARAM* batch) {
    const Visit visit;
    if (!visit) return;  // the process ends
    const RMCallbacks callbacks = visit->Callbacks();
    if (callbacks.onEvents) callbacks.onEvents(batch);
}

// Looks for the text in three places: an adapter number without a short name, then the card's own
// error text if it gives no adapter object, and last the adapter's text for the result.
std::string ReasonOf(QPIOBJ* card, int32_t result) {
    int type = 0;
    qpiCardGetAdapterType(card, &type);
    if (GetAdptString(static_cast<uint16_t>(type), AdapterText::ShortName).empty())
        return "there is no adapter " + std::to_string(type);
    QPIOBJ* adapter = nullptr;
    if (qpiCardGetAdapterObject(card, &adapter) < 0) return TextOf(card, QPI_ERROR_MSG);
    return ErrorTextOf(adapter, result);
}

/// An entry of the file adapter with a record, or with null for all that it watches.
int32_t CallFiles(Hub& hub, const AdapterType& type, OldAdapterEntry entry, EXITPARAM* record) {
    // Entries are looked up in the plug-in and may be null; LoadOldAdapters does not demand any of
    // them from a file adapter.
    if (!entry) return QPI_ILLEGAL_CALL;
    return CallPlugin(hub, PluginCall::OnNotify, {type}, [&] {
        entry(record);
        // A null record leaves no place for an answer, so such a call counts as success.
        return record ? record->nReturn : static_cast<int32_t>(QPI_SUCCESS);
    });
}

}  // namespace

// Takes lock_, a std::mutex that cannot be taken twice, so the caller must not hold it. A watch is
// known here by the card's own adapter, even when a transport's adapter does the listening.
bool Listeners::IsListening(QPIOBJ* adapter) const {
    const std::lock_guard guard(lock_);
    if (std::ranges::any_of(files_, [&](const FileWatch& file) { return file.adapter == adapter; })) return true;
    bool isListening = false;
    for (const Listener& listener : listeners_)
        listener.ForEach([&](const Watch& watch) { isListening |= watch.cardAdapter == adapter; });
    return isListening;
}

// Starts a card at once, or for a file only appends it to files, which StartFiles hands over
// later. Cards that need no listener give QPI_SUCCESS too, so a negative result means a real
// failure.
int32_t Listeners::AddCard(QPIOBJ* map, QPIOBJ* card, uint16_t index, std::vector<FileWatch>& files) {
    int type = 0;
    QPIOBJ* adapter = nullptr;
    qpiCardGetAdapterType(card, &type);
    if (type == CARD_ADAPTER_MEMORY) return QPI_SUCCESS;
    if (const int result = qpiCardGetAdapterObject(card, &adapter); result < 0) return result;
    // Skipping adapters that listen already is what lets Start be called again with the same maps.
    if (IntegerOf(adapter, QPI_ADAPT_CONTEXT) != kListeningCard || IsListening(adapter)) return QPI_SUCCESS;
    const uint16_t number = static_cast<uint16_t>(IntegerOf(map, QPI_MAP_WATCH_NUMBER));
    std::string command = TextOf(adapter, QPI_ADAPT_COMMAND_LINE);
    if (type == CARD_ADAPTER_FILE) {
        files.push_back({adapter, number, index, std::move(command),
                         static_cast<uint32_t>(IntegerOf(map, QPI_MAP_RESERVED_161)),
                         static_cast<uint32_t>(IntegerOf(map, QPI_MAP_RESERVED_160)),
                         IntegerOf(adapter, QPI_ADAPT_ON_SUCCESS) == OnSuccess::Delete});
        return QPI_SUCCESS;
    }
    auto watch = std::make_unique<Watch>();
    watch->map = map;
    watch->watch = number;
    watch->card = index;
    watch->cardAdapter = adapter;
    const std::optional<ChainedCommand> chained = ReadChainedCommand(command);
    // Moved only after ReadChainedCommand has read it, since the move leaves command without a
    // dependable value.
    watch->command = std::move(command);
    if (chained && chained->roles.Has(ChainRole::Transport))
        watch->transport = std::make_unique<ChainedCard>(adapter, *chained);
    // With a transport in the chain, its adapter does the listening, while cardAdapter still names
    // the card's own. Remove therefore compares both.
    watch->adapter = TheAdapterObjects().Find(watch->transport ? watch->transport->Adapter().object : adapter);
    return watch->adapter ? StartAdapter(std::move(watch)) : static_cast<int32_t>(QPI_INVALID_OBJECT);
}

// Takes over the watch. Everything that can be refused is checked before the trigger counter goes
// up, so an error leaves the counter as it was.
int32_t Listeners::StartAdapter(std::unique_ptr<Watch> watch) {
    const AdapterRecord& record = *watch->adapter;
    if (!record.type->Listens()) return QPI_ILLEGAL_CALL;
    const int32_t result = ParseCommand(hub_, *record.type, record.object, true, watch->options);
    if (result < 0) return result;
    ++hub_.counters.triggers;
    // Read without lock_: the list itself changes only while changing_ is held, and Start holds it
    // here. A Join that answers false must leave the watch in place, because the next listener or
    // a new one still needs it.
    for (Listener& listener : listeners_)
        if (listener.Join(watch)) return QPI_SUCCESS;
    Listener* listener;
    {
        const std::lock_guard guard(lock_);
        listener = &listeners_.emplace_back(hub_, std::move(watch));
        // Set under the same lock_ as in SetPaused, so a pause of all cards cannot slip between
        // adding the listener and giving it the current state.
        listener->PauseAll(isPaused_);
    }
    // The pointer still holds after lock_ is released: a std::list does not move its elements, and
    // changing_ keeps others from taking this one out.
    listener->Start();
    return QPI_SUCCESS;
}

int32_t Listeners::StartFiles(const std::vector<FileWatch>& files) {
    if (files.empty()) return QPI_SUCCESS;
    int result = QPI_SUCCESS;
    if (!fileType_) fileType_ = hub_.types->Get(CARD_ADAPTER_FILE, result);
    // The cast also gives null for an empty fileType_, so a failed load and a type of another kind
    // both end in the next line, the first with its own error code.
    const auto* type = dynamic_cast<const OldAdapterType*>(fileType_.get());
    if (!type) return result < 0 ? result : static_cast<int>(QPI_NOT_SUPPORTED);
    std::vector<TriggerEntry> entries;
    // Each entry points into the pattern string of its FileWatch, so files must stay unchanged
    // until the adapter has returned.
    for (const FileWatch& file : files) entries.push_back(file.Entry());
    EXITPARAM record{.dwSize = EXITPARAM_SIZE,
                     .dwToLen = static_cast<uint32_t>(entries.size()),
                     .lpv = reinterpret_cast<void*>(&HandOn),
                     .lpDataToApp = entries.data()};
    const int32_t started = CallFiles(hub_, *type, type->Entries().initialise, &record);
    if (started < 0) {
        if (record.szErrMsg[0]) SetLastError(WholeMessage(record.szErrMsg));
        return started;
    }
    const std::lock_guard guard(lock_);
    // Recorded only after the adapter has agreed; a refusal leaves files_ and the counter
    // untouched.
    files_.insert(files_.end(), files.begin(), files.end());
    hub_.counters.triggers += static_cast<int32_t>(files.size());
    return QPI_SUCCESS;
}

int32_t Listeners::Start(const std::vector<QPIOBJ*>& maps) {
    // Comes before changing_ is taken, because ending a listener can mean waiting for its
    // callback, and that callback may need changing_.
    Sweep();
    const std::lock_guard changing(changing_);
    hub_.Trace({kModule, 520}, "**RMInitTriggers nMaps=%d: ", maps.size());
    std::vector<FileWatch> files;
    for (size_t i = 0; i < maps.size(); ++i) {
        // Several maps are told apart by their place: three maps get 0, 1 and 2. A single map
        // keeps the number it has.
        if (maps.size() > 1) SetInteger(maps[i], QPI_MAP_WATCH_NUMBER, static_cast<int>(i));
        int count = 0;
        qpiMapGetInputCardCount(maps[i], &count);
        for (int number = 1; number <= count; ++number) {
            QPIOBJ* card = nullptr;
            int32_t result = qpiMapGetInputCardObject(maps[i], number, &card);
            // Card numbers count from 1 but the index kept in the watch from 0, so input 1 is
            // stored as 0.
            if (result >= 0) result = AddCard(maps[i], card, static_cast<uint16_t>(number - 1), files);
            if (result >= 0) continue;
            hub_.Trace({kModule, 5504}, "**RMInitTriggers %d rc=%d nCard=%d watch=%d: ", __LINE__, result, number, i);
            SetLastError("Input " + std::to_string(number) + ": " + ReasonOf(card, result));
            // The first failure ends the walk. Listeners started for earlier cards go on, while
            // the files collected so far are not handed over.
            return result;
        }
    }
    return StartFiles(files);
}

// Detaches everything under the locks, then calls the file adapter and sweeps without them. The
// destructor comes here too, so it has to work when nothing was ever started.
int32_t Listeners::Free() {
    int32_t result = QPI_SUCCESS;
    std::vector<FileWatch> files;
    {
        const std::lock_guard changing(changing_);
        for (Listener& listener : listeners_) listener.Remove([](const Watch&) { return true; });
        const std::lock_guard guard(lock_);
        // Splicing moves the nodes without destroying them; destruction has to wait for Sweep,
        // after changing_ is released.
        finished_.splice(finished_.end(), listeners_);
        files.swap(files_);
        hub_.counters.triggers -= static_cast<int32_t>(files.size());
    }
    if (const auto* type = dynamic_cast<const OldAdapterType*>(fileType_.get()); type && !files.empty()) {
        // One call without entries covers all files, unlike RemoveFiles, which passes one entry
        // for each call.
        EXITPARAM record{.dwSize = EXITPARAM_SIZE};
        result = CallFiles(hub_, *type, type->Entries().destroy, &record);
    }
    Sweep();
    return result;
}

void Listeners::Sweep() {
    // A listener's thread cannot wait for its own end. What has finished stays in the list until a
    // Sweep from another thread.
    if (Listener::IsCurrent()) return;
    // Declared outside the block so that the listeners are destroyed after lock_ is released.
    std::list<Listener> finished;
    {
        const std::lock_guard guard(lock_);
        finished.swap(finished_);
    }
}

// Takes the files out under lock_ and tells the adapter afterwards from the copies, whose pattern
// strings the entries point to.
void Listeners::RemoveFiles(QPIOBJ* adapter) {
    std::vector<FileWatch> removed;
    {
        const std::lock_guard guard(lock_);
        std::ranges::copy_if(files_, std::back_inserter(removed), [&](const auto& f) { return f.adapter == adapter; });
        std::erase_if(files_, [&](const FileWatch& file) { return file.adapter == adapter; });
    }
    const auto* type = dynamic_cast<const OldAdapterType*>(fileType_.get());
    for (const FileWatch& file : removed) {
        --hub_.counters.triggers;
        TriggerEntry entry = file.Entry();
        EXITPARAM record{.dwSize = EXITPARAM_SIZE, .dwToLen = 1, .lpDataToApp = &entry};
        if (type) CallFiles(hub_, *type, type->Entries().destroy, &record);
    }
}

void Listeners::Remove(QPIOBJ* adapter) {
    const std::lock_guard changing(changing_);
    RemoveFiles(adapter);
    Listener* found = nullptr;
    const auto matches = [adapter](const Watch& watch) {
        return watch.cardAdapter == adapter || watch.adapter->object == adapter;
    };
    {
        const std::lock_guard guard(lock_);
        for (Listener& listener : listeners_)
            listener.ForEach([&](const Watch& watch) {
                if (matches(watch)) found = &listener;
            });
    }
    // A listener for which Remove answers true stays in the list; otherwise it moves to finished_
    // and waits there for the Sweep of a later Start or Free.
    if (!found || found->Remove(matches)) return;
    const std::lock_guard guard(lock_);
    for (auto it = listeners_.begin(); it != listeners_.end(); ++it) {
        if (&*it != found) continue;
        finished_.splice(finished_.end(), listeners_, it);
        // The iterator now belongs to finished_, so going on would walk the wrong list.
        break;
    }
}

// Pauses of one map are passed on as steps of +1 and -1, whereas the pause of all is a flag, kept
// in isPaused_ for listeners that start later.
int32_t Listeners::SetPaused(QPIOBJ* map, bool isPaused) {
    std::set<uint16_t> watches;
    bool hasFiles = false;
    {
        const std::lock_guard guard(lock_);
        if (!map) isPaused_ = isPaused;
        for (Listener& listener : listeners_) {
            if (map) {
                listener.Pause(map, isPaused ? +1 : -1);
            } else {
                listener.PauseAll(isPaused);
            }
        }
        hasFiles = !files_.empty();
        // With -1 no file matches, since a watch lies between 0 and 65535.
        const int number = IntegerOf(map, QPI_MAP_WATCH_NUMBER, -1);
        // The set makes one call out of many cards: a map with three file cards adds its number
        // once.
        for (const FileWatch& file : files_)
            if (file.watch == number) watches.insert(file.watch);
    }
    const auto* type = dynamic_cast<const OldAdapterType*>(fileType_.get());
    if (!type || !hasFiles) return QPI_SUCCESS;
    const OldAdapterEntry entry = isPaused ? type->Entries().pause : type->Entries().goOn;
    if (!map) return CallFiles(hub_, *type, entry, nullptr);
    int32_t result = QPI_SUCCESS;
    for (const uint16_t watch : watches) {
        // Here dwToLen carries the number of the watch, not a count as in StartFiles.
        EXITPARAM record{.dwSize = EXITPARAM_SIZE, .dwToLen = watch};
        const int32_t own = CallFiles(hub_, *type, entry, &record);
        if (result >= 0) result = own;
    }
    return result;
}

int32_t Listeners::Pause(QPIOBJ* map) {
    return SetPaused(map, true);
}
int32_t Listeners::GoOn(QPIOBJ* map) {
    return SetPaused(map, false);
}

bool Listeners::Finish() {
    const std::lock_guard guard(lock_);
    bool areFinished = true;
    // Goes on after a listener that has not finished, so that each one is asked.
    for (Listener& listener : listeners_)
        if (!listener.Finish()) areFinished = false;
    return areFinished;
}

void Listeners::AddTo(DetailsBlock& block, bool isWorking) {
    const std::lock_guard guard(lock_);
    for (const Listener& listener : listeners_)
        listener.ForEach([&](const Watch& watch) {
            if (watch.isWorking == isWorking) watch.AddTo(block);
        });
    // Files have no working state here and are listed once, together with the working watches.
    if (!isWorking) return;
    for (const FileWatch& file : files_) block.BeginRecord().Number(file.watch).Number(file.card).Number(1).Number(0);
}

}  // namespace weft::resources

// ------------------------------------------------------------------------------------------------------------ Exported

using namespace weft;
using namespace weft::resources;

namespace {

// Holds the Visit for as long as body runs. A std::exception ends here as RM_REFUSED, with its
// text kept as the last error.
template <class Body>
int32_t WithListeners(Body&& body) {
    const Visit visit;
    if (!visit) return QPI_ILLEGAL_CALL;
    try {
        return body(*visit->listeners);
    } catch (const std::exception& error) {
        SetLastError(error.what());
        return RM_REFUSED;
    }
}

int32_t WithMap(QPIOBJ* map, int32_t (Listeners::*operation)(QPIOBJ*)) {
    if (const int invalid = QpiCheckObjectValid(map, QPI_KIND_MAP)) return invalid;
    return WithListeners([&](Listeners& listeners) { return (listeners.*operation)(map); });
}

}  // namespace

int32_t RMInitTriggers(int32_t count, QPIOBJ** maps) {
    // Null maps are accepted with a count of 0, which gives an empty list.
    if (count < 0 || (count && !maps)) return QPI_NULL_ARGUMENT;
    return WithListeners([&](Listeners& listeners) { return listeners.Start({maps, maps + count}); });
}
int32_t RMFreeTriggers(void) {
    return WithListeners([](Listeners& listeners) { return listeners.Free(); });
}
int32_t RMPauseTriggers(void) {
    return WithListeners([](Listeners& listeners) { return listeners.Pause(nullptr); });
}
int32_t RMContinueTriggers(void) {
    return WithListeners([](Listeners& listeners) { return listeners.GoOn(nullptr); });
}
int32_t RMPauseTrigger(QPIOBJ* map) {
    return WithMap(map, &Listeners::Pause);
}
int32_t RMContinueTrigger(QPIOBJ* map) {
    return WithMap(map, &Listeners::GoOn);
}
int32_t RMFinishTriggers(void) {
    // Gives 0 when all have finished and 1 while at least one has not.
    return WithListeners([](Listeners& listeners) { return listeners.Finish() ? 0 : 1; });
}
int32_t RMCountMessages(void) {
    const Visit visit;
    // Messages that were dropped count as well as those the events hold.
    return visit ? visit->events->Count() + visit->counters.droppedMessages : 0;
}
void RMRepeatEvent(const char* data) {
    const Visit visit;
    if (visit && data) visit->events->Repeat(ReadListenOptions(data).event);
}
void RMForgetEvent(const char* data) {
    const Visit visit;
    if (visit && data) visit->events->Remove(ReadListenOptions(data).event);
}
