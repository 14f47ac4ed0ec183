/*
 * Runs one global transaction per map over the databases of its cards, through functions looked up
 * in the oledbadapter library. Of hands the cards of a map the same open GlobalWork or starts a
 * new one; the first End settles it, and later calls just learn how it went. The registry holds
 * weak pointers, so the cards own the work, and when the last of them lets go, the destructor
 * rolls back what is still open.
 */
#include "adapters/db/front/global_work.h"

#include <map>

#include "adapters/db/database_adapter.h"
#include "adapters/db/oledb/oledb_exports.h"
#include "host/immortal.h"
#include "host/libraries.h"
#include "platform/maps.h"

namespace weft::db {
namespace {

enum Action : int { kCommit, kAbort };

/// The coordinator, loaded with the first card that needs it.
struct Coordinator {
    Coordinator() {
        if (const auto begin = library.Find<decltype(oledbadapterInitTXLib)>("oledbadapterInitTXLib"))
            begin(nullptr, &context);
        connect = library.Find<decltype(oledbadapterConnectToTM)>("oledbadapterConnectToTM");
        start = library.Find<decltype(oledbadapterStartGlobalTX)>("oledbadapterStartGlobalTX");
        end = library.Find<decltype(oledbadapterEndGlobalTX)>("oledbadapterEndGlobalTX");
        reason = library.Find<decltype(oledbadapterGetGlobalError)>("oledbadapterGetGlobalError");
    }
    // False when a function was not found or the context is still null. Begin then leaves the work
    // closed, and End calls the library for open work only, so no null pointer is called.
    bool IsWhole() const { return context && connect && start && end && reason; }

    Library library{"oledbadapter"};
    void* context = nullptr;
    decltype(&oledbadapterConnectToTM) connect;
    decltype(&oledbadapterStartGlobalTX) start;
    decltype(&oledbadapterEndGlobalTX) end;
    decltype(&oledbadapterGetGlobalError) reason;
};
Coordinator& TheCoordinator() {
    static Immortal<Coordinator> coordinator;
    return *coordinator;
}

}  // namespace

std::shared_ptr<GlobalWork> GlobalWork::Of(QPIOBJ* map) {
    static std::mutex lock;
    static std::map<QPIOBJ*, std::weak_ptr<GlobalWork>> works;
    const std::lock_guard guard(lock);
    std::erase_if(works, [](const auto& work) { return work.second.expired(); });
    // After a failed Begin an empty weak pointer stays here; it counts as expired and is erased by
    // the next call.
    std::shared_ptr<GlobalWork> work = works[map].lock();
    if (work && work->IsOpen()) return work;
    work.reset(new GlobalWork(map));
    // If the start succeeded but the property could not be set, isOpen_ is already true, so
    // dropping the work here rolls the transaction back.
    if (!work->Begin()) return nullptr;
    works[map] = work;
    return work;
}

bool GlobalWork::Begin() {
    constexpr int kOurs = 2;
    const Coordinator& coordinator = TheCoordinator();
    isOpen_ = coordinator.IsWhole() && coordinator.connect(coordinator.context) == 0 &&
              coordinator.start(map_, coordinator.context) == 0;
    return isOpen_ && qpiPropertySetInteger(map_, QPI_MAP_GTX_MANAGER, 0, kOurs) == 0;
}

bool GlobalWork::IsOpen() {
    const std::lock_guard guard(lock_);
    return isOpen_;
}

int GlobalWork::End(bool rollBack) {
    const std::lock_guard guard(lock_);
    const Coordinator& coordinator = TheCoordinator();
    if (isOpen_) {
        isOpen_ = false;
        isRolledBack_ = rollBack;
        if (!rollBack && coordinator.end(map_, coordinator.context, kCommit) != 0) {
            reason_ = coordinator.reason();
            result_ = DB_COMMIT_FAILED;
        }
        // A failed commit is followed by an abort. result_ stays DB_COMMIT_FAILED for later
        // commits, while reason_ takes the abort's text if that fails too.
        const bool isLeft = (rollBack || result_ != 0) && coordinator.end(map_, coordinator.context, kAbort) != 0;
        if (isLeft) reason_ = coordinator.reason();  // as it may say what is to be done by hand
    } else if (isRolledBack_ && !rollBack) {
        reason_ = "-GTX: another card of the map has rolled back the work of all.";
        return DB_COMMIT_FAILED;
    }
    return rollBack ? 0 : result_;
}

}  // namespace weft::db
