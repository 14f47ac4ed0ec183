/*
 * Creates and destroys adapter objects through their plug-ins and keeps a record of each in one
 * table for the process. The table's lock guards only the look-up; a record's own `calls` lock
 * keeps destruction apart from running calls. A forced destruction that finds the adapter busy
 * leaves a mark, and the AdapterInUse that ends next finishes the work.
 */
#include "resources/resourcehub/adapter_objects.h"

#include "host/immortal.h"
#include "platform/object_values.h"
#include "resources/resourcehub/adapter_chain.h"
#include "resources/resourcehub/hub.h"
#include "resources/resourcehub/listeners.h"
#include "resources/resourcehub/plugin_calls.h"
#include "resources/resourcehub/transfer.h"

namespace weft::resources {
namespace {

constexpr const char* kModule = "rmadpthl";

}  // namespace

AdapterRecord::AdapterRecord(std::shared_ptr<AdapterType> ofType, QPIOBJ* adapter)
    : type(std::move(ofType)), object(adapter) {}
// Defined here, where ChainedCard is a complete type: adapter_chain.h itself includes the record's
// header.
AdapterRecord::~AdapterRecord() = default;

// Unlocks first, because RMDestroyAdapterObject tries the same lock. It sets isAbandoned before
// trying, and the mark is read here after unlocking, so one of the two sides sees that the object
// has to go.
AdapterInUse::~AdapterInUse() {
    QPIOBJ* object = record_.object;
    calls_.unlock();
    if (record_.isAbandoned) RMDestroyAdapterObject(object, 1);
}

void AdapterObjects::Add(std::shared_ptr<AdapterRecord> record) {
    const std::lock_guard guard(lock_);
    QPIOBJ* object = record->object;
    entries_[object] = {std::move(record), nullptr};
}

// The record may outlive its entry, so whoever keeps it has to look at isGone under the `calls`
// lock.
std::shared_ptr<AdapterRecord> AdapterObjects::Find(QPIOBJ* adapter) const {
    const std::lock_guard guard(lock_);
    const auto found = entries_.find(adapter);
    return found == entries_.end() ? nullptr : found->second.record;
}

void AdapterObjects::Remove(QPIOBJ* adapter) {
    const std::lock_guard guard(lock_);
    entries_.erase(adapter);
}

// Gives a copy, so that callers can go through the records without holding the table's lock.
std::vector<std::shared_ptr<AdapterRecord>> AdapterObjects::All() const {
    const std::lock_guard guard(lock_);
    std::vector<std::shared_ptr<AdapterRecord>> all;
    for (const auto& [object, entry] : entries_) all.push_back(entry.record);
    return all;
}

// An adapter that is not in the table is ignored; a null `use` takes the entry out of what Uses()
// gives.
void AdapterObjects::SetUse(QPIOBJ* adapter, std::shared_ptr<const AdapterUse> use) {
    const std::lock_guard guard(lock_);
    const auto found = entries_.find(adapter);
    if (found != entries_.end()) found->second.use = std::move(use);
}

std::vector<std::shared_ptr<const AdapterUse>> AdapterObjects::Uses() const {
    const std::lock_guard guard(lock_);
    std::vector<std::shared_ptr<const AdapterUse>> uses;
    for (const auto& [object, entry] : entries_)
        if (entry.use) uses.push_back(entry.use);
    return uses;
}

AdapterObjects& TheAdapterObjects() {
    static Immortal<AdapterObjects> objects;
    return *objects;
}

}  // namespace weft::resources

using namespace weft;
using namespace weft::resources;

int32_t RMCreateAdapterObject(QPIOBJ* card, int32_t adapterId, QPIOBJ** adapter) {
    const Visit visit;
    if (!visit) return QPI_ILLEGAL_CALL;
    if (!adapter) return QPI_NULL_ARGUMENT;
    int result = QPI_SUCCESS;
    const std::shared_ptr<AdapterType> type = visit->types->Get(static_cast<uint16_t>(adapterId), result);
    if (!type) {
        qpiObjectSetError(card, result, RMGetLastError());
        return result;
    }

    QPIOBJ* made = nullptr;
    // Without this, a text left from an earlier failure would be reported as the plug-in's reason.
    qpiObjectSetError(card, QPI_SUCCESS, "");  // there the plug-in may say why it fails
    result = CallPlugin(*visit, PluginCall::CreateAdptInst, {*type}, [&] { return type->CreateAdapter(made, card); });
    // A plug-in that reports success but hands over no object has failed all the same.
    if (result >= 0 && !made) result = QPI_FUNCTION_FAILED;
    if (result < 0) {
        const std::string why = TextOf(card, QPI_ERROR_MSG);
        SetLastError(type->Name() + ": " + (why.empty() ? qpiErrorGetText(result) : why));
        qpiObjectSetError(card, result, RMGetLastError());
        return result;
    }
    SetText(made, QPI_ADAPT_ABBREV, type->Name());
    QPIOBJ* messages = nullptr;
    result = qpiMsgCollCreate(&messages);
    if (result >= 0) result = qpiPropertySetObject(made, QPI_ADAPT_MESSAGES, 0, messages);
    if (result < 0) {
        // The object is not in the table yet, so nobody else can have found it there and it can be
        // undone at once.
        if (messages) qpiMsgCollDestroy(messages);
        CallPlugin(*visit, PluginCall::DestroyAdptInst, {*type, made}, [&] { return type->DestroyAdapter(made); });
        return result;
    }
    TheAdapterObjects().Add(std::make_shared<AdapterRecord>(type, made));
    *adapter = made;
    return QPI_SUCCESS;
}

int32_t RMDestroyAdapterObject(QPIOBJ* adapter, int32_t force) {
    // The object goes with or without an open table, but never while it listens.
    const Visit visit(Visit::Admission::WhileClosing);
    if (visit) visit->listeners->Remove(adapter);
    const std::shared_ptr<AdapterRecord> record = TheAdapterObjects().Find(adapter);
    if (!record) return QPI_INVALID_OBJECT;
    // Set before the lock is tried; a call that ends just after a failed try would otherwise miss
    // it.
    if (force) record->isAbandoned = true;
    // Only tries: a busy adapter is answered with QPI_ILLEGAL_CALL instead of a wait.
    const std::unique_lock calls(record->calls, std::try_to_lock);
    if (calls && record->isGone) return QPI_INVALID_OBJECT;
    if (!calls || (record->transfer && !force)) {
        if (visit && force) visit->Trace({kModule, 4514}, "%p", adapter);
        return QPI_ILLEGAL_CALL;
    }
    if (record->transfer) {
        record->transfer->Abandon();
        record->transfer = nullptr;
    }
    record->chain = nullptr;
    // Fetched while the object still exists, but destroyed only after the plug-in has let the
    // object go; after a refusal the adapter keeps its messages.
    QPIOBJ* messages = nullptr;
    qpiPropertyGetObject(adapter, QPI_ADAPT_MESSAGES, 0, &messages);
    const auto destroy = [&] { return record->type->DestroyAdapter(adapter); };
    const int result =
        visit ? CallPlugin(*visit, PluginCall::DestroyAdptInst, {*record->type, adapter}, destroy) : destroy();
    // SINK refuses always, and nothing is left to do.
    if (result == QPI_ILLEGAL_CALL && record->type->Name() != "SINK") return result;
    record->isGone = true;
    TheAdapterObjects().Remove(adapter);
    if (messages) qpiMsgCollDestroy(messages);
    // QPI_ILLEGAL_CALL gets this far only for SINK and counts as success. Other failures are
    // reported, though the record is gone by then.
    return result < 0 && result != QPI_ILLEGAL_CALL ? result : static_cast<int>(QPI_SUCCESS);
}
