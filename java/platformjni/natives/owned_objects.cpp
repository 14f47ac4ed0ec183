#include "java/platformjni/natives/owned_objects.h"

#include <map>
#include <mutex>

#include "host/immortal.h"
#include "java/platformjni/errors.h"

namespace weft::binding {
namespace {

struct Owned {
    std::unique_ptr<CQpiBase> object;
    int users = 0;
};

struct OwnedObjects {
    std::mutex lock;
    std::map<const CQpiBase*, Owned> all;

    /// Does nothing for objects of others.
    void CountUser(const CQpiBase& object, int change) {
        const std::lock_guard guard(lock);
        if (const auto found = all.find(&object); found != all.end()) found->second.users += change;
    }
};
OwnedObjects& TheObjects() {
    static Immortal<OwnedObjects> objects;
    return *objects;
}

}  // namespace

void OwnForJava(std::unique_ptr<CQpiBase> object) {
    const std::lock_guard guard(TheObjects().lock);
    const CQpiBase* key = object.get();
    TheObjects().all[key].object = std::move(object);
}

std::unique_ptr<CQpiBase> EndForJava(CQpiBase& object) {
    const std::lock_guard guard(TheObjects().lock);
    const auto found = TheObjects().all.find(&object);
    if (found == TheObjects().all.end() || found->second.users > 0) Fail(QPI_ILLEGAL_CALL, "EndForJava");
    std::unique_ptr<CQpiBase> ended = std::move(found->second.object);
    TheObjects().all.erase(found);
    return ended;
}

ObjectInUse::ObjectInUse(CQpiBase& object) : object_(object) {
    TheObjects().CountUser(object_, 1);
}

ObjectInUse::~ObjectInUse() {
    TheObjects().CountUser(object_, -1);
}

}  // namespace weft::binding
