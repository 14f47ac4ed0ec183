#include "java/platformjni/natives/owned_objects.h"

#include <map>
#include <mutex>
#include <set>

#include "host/immortal.h"
#include "java/platformjni/errors.h"
#include "java/platformjni/peers.h"

namespace weft::binding {
namespace {

struct Owned {
    std::unique_ptr<CQpiBase> object;
    int users = 0;
};

struct OwnedObjects {
    std::mutex lock;
    std::map<const CQpiBase*, Owned> all;
    /// Their peers still name them. A new object may already lie in the place of one.
    std::multiset<const CQpiBase*> ending;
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

std::unique_ptr<CQpiBase, EndingObject> EndForJava(CQpiBase& object) {
    const std::lock_guard guard(TheObjects().lock);
    const auto found = TheObjects().all.find(&object);
    if (found == TheObjects().all.end() || found->second.users > 0) Fail(QPI_ILLEGAL_CALL, "EndForJava");
    TheObjects().ending.insert(&object);
    std::unique_ptr<CQpiBase, EndingObject> ended(found->second.object.release());
    TheObjects().all.erase(found);
    return ended;
}

void EndingObject::operator()(CQpiBase* object) const {
    delete object;  // outside the lock
    const std::lock_guard guard(TheObjects().lock);
    TheObjects().ending.erase(TheObjects().ending.find(object));
}

void WithLiving(JNIEnv* env, jobject peer, const std::function<void(CQpiBase&)>& body) {
    const std::lock_guard guard(TheObjects().lock);
    CQpiBase* object = QjpiGetObject(env, peer);
    if (!TheObjects().all.contains(object) && TheObjects().ending.contains(object))
        Fail(QPI_ILLEGAL_CALL, "QjpiGetObject");
    body(*object);
}

ObjectInUse::ObjectInUse(JNIEnv* env, jobject peer) {
    WithLiving(env, peer, [&](CQpiBase& object) {
        const auto found = TheObjects().all.find(&object);
        if (found == TheObjects().all.end()) return;  // nobody in Java can end it
        ++found->second.users;
        object_ = &object;
    });
}

ObjectInUse::~ObjectInUse() {
    if (!object_) return;
    const std::lock_guard guard(TheObjects().lock);
    --TheObjects().all.at(object_).users;
}

}  // namespace weft::binding
