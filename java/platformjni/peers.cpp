#include "java/platformjni/peers.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "host/immortal.h"
#include "java/platformjni/errors.h"
#include "java/platformjni/machine.h"
#include "java/platformjni/platformjni.h"
#include "platform/maps.h"

using namespace weft;
using namespace weft::binding;

namespace {

struct PeerClass {
    int kind;
    const char* name;
};
constexpr PeerClass kPeerClasses[] = {
    {QPI_KIND_MAP, "com/korvane/skyloom/vrx/vrxpi/MMap"},
    {QPI_KIND_CARD, "com/korvane/skyloom/vrx/vrxpi/MCard"},
    {QPI_KIND_ADAPTER, "com/korvane/skyloom/vrx/vrxpi/MSpecialAdapter"},
    {QPI_KIND_ADAPTER_COLLECTION, "com/korvane/skyloom/vrx/vrxpi/MAdapterCollection"},
    {QPI_KIND_MESSAGE, "com/korvane/skyloom/vrx/vrxpi/MMessage"},
    {QPI_KIND_MESSAGE_COLLECTION, "com/korvane/skyloom/vrx/vrxpi/MMessageCollection"},
    {QPI_KIND_STREAM, "com/korvane/skyloom/vrx/vrxpi/MStream"},
};

/// What objects need beside their peers.
struct Needed {
    std::mutex lock;
    std::map<const CQpiBase*, jobject> references;

    /// Gives what was there before.
    jobject Exchange(const CQpiBase& object, jobject reference) {
        const std::lock_guard guard(lock);
        const jobject before = std::exchange(references[&object], reference);
        if (!reference) references.erase(&object);
        return before;
    }
};
Needed& TheNeeded() {
    static Immortal<Needed> needed;
    return *needed;
}

/// Properties that Java has set to objects, which may end before the property's owner does.
class NamedObjects {
  public:
    void Add(CQpiObject& holder, int id, int index, const CQpiBase& object) {
        const std::lock_guard guard(lock_);
        std::erase_if(names_,
                      [&](const Name& name) { return name.holder == &holder && name.id == id && name.index == index; });
        names_.push_back({&holder, id, index, &object});
    }
    void Forget(const CQpiBase& ended) {
        const std::lock_guard guard(lock_);
        std::erase_if(names_, [&](const Name& name) { return name.holder == &ended; });
        std::erase_if(names_, [&](const Name& name) {
            if (name.object != &ended) return false;
            CQpiVariant& value = ValueOf(*name.holder, name.id, name.index);
            if (value.GetObjectA() == &ended) value.Set(static_cast<const CQpiBase*>(nullptr));
            return true;
        });
    }

  private:
    struct Name {
        CQpiObject* holder;
        int id, index;
        const CQpiBase* object;
    };
    std::mutex lock_;
    std::vector<Name> names_;
};
NamedObjects& TheNamedObjects() {
    static Immortal<NamedObjects> objects;
    return *objects;
}

/// The peer has no object any more.
void Release(jobject peer) {
    if (!peer) return;
    try {
        QjpiSetObject(QjpiThreadJniEnv(), peer, nullptr);
    } catch (const std::exception&) {
        // Objects end whatever Java has to say.
    }
    DeleteReference(peer);
}

/// Holds while the library is loaded.
struct Registration {
    Registration() {
        QpiSetMapEventJavaCallback(QjpiMapEventCallback);
        QpiSetJavaObjectPrepareDestroy(QjpiJavaObjectPrepareDestroy);
        QpiSetMapThreadDoneCallback(QjpiMapThreadDoneCallback);
    }
    ~Registration() {
        QpiSetMapEventJavaCallback(nullptr);
        QpiSetJavaObjectPrepareDestroy(nullptr);
        QpiSetMapThreadDoneCallback(nullptr);
    }
} const registration;

}  // namespace

// --------------------------------------------------------------------------------------------------- The object's side

jobject CQpiBase::GetJavaInstance() {
    _EnsureJavaInstanceExists();
    return javaInstance_;
}

void CQpiBase::_EnsureJavaInstanceExists() {
    if (javaInstance_) return;
    const auto* found = std::ranges::find(kPeerClasses, GetType(), &PeerClass::kind);
    if (found == std::end(kPeerClasses)) Fail(QPI_ILLEGAL_CALL, "CQpiBase::_EnsureJavaInstanceExists");
    ForPlatform([&] {
        JavaFrame java(QjpiThreadJniEnv(), qjpiFindClass);
        SetJavaInstance(java.New(java.Class(found->name), "(J)V", reinterpret_cast<jlong>(this)));
    });
}

void CQpiBase::SetJavaInstance(jobject instance) {
    JNIEnv* env = QjpiThreadJniEnv();
    const jobject reference = env ? env->NewGlobalRef(instance) : nullptr;
    if (!reference) Fail(kNoReference, "CQpiBase::SetJavaInstance");
    Release(std::exchange(javaInstance_, reference));
    atDestruction_ = _ReleaseJavaInstance;
}

void CQpiBase::_ReleaseJavaInstance(CQpiBase* object) {
    Release(std::exchange(object->javaInstance_, nullptr));
    DeleteReference(TheNeeded().Exchange(*object, nullptr));
    TheNamedObjects().Forget(*object);
}

namespace weft::binding {

jobject KeepWithObject(JNIEnv* env, const CQpiBase& object, jobject needed) {
    const jobject reference = env->NewGlobalRef(needed);
    if (!reference) Fail(kNoReference, "KeepWithObject");
    DeleteReference(TheNeeded().Exchange(object, reference));
    return reference;
}

CQpiVariant& ValueOf(CQpiObject& object, int id, int index) {
    CQpiProperty& property = object[id];
    return property.IsIndexed() ? property[index] : property.Get();
}

void SetObjectProperty(CQpiObject& holder, int id, int index, CQpiBase& object) {
    CQpiVariant& value = ValueOf(holder, id, index);
    const CQpiBase* before = value.GetObjectA();
    if (id < QPI_FIRST_PRIVATE_PROPERTY && before && before->GetType() != object.GetType())
        Fail(QPI_TYPE_MISMATCH, "SetObjectProperty");
    value.Set(static_cast<const CQpiBase*>(&object));
    TheNamedObjects().Add(holder, id, index, object);
}

// ----------------------------------------------------------------------------------------------------- The peer's side

CQpiBase* QjpiGetObject(JNIEnv* env, jobject peer) {
    if (!peer) Fail(QPI_NULL_OBJECT, "QjpiGetObject");
    const jlong object = ForPlatform([&] { return JavaFrame(env).Call<jlong>(peer, "getReserved", "()J"); });
    if (!object) Fail(QPI_ILLEGAL_CALL, "QjpiGetObject");
    return reinterpret_cast<CQpiBase*>(object);
}

void QjpiSetObject(JNIEnv* env, jobject peer, const CQpiBase* object) {
    ForPlatform([&] { JavaFrame(env).Call(peer, "setReserved", "(J)V", reinterpret_cast<jlong>(object)); });
}

void QjpiSendPrepareDestroy(jobject peer) {
    constexpr jint kEnds = 9;
    JNIEnv* env = peer ? QjpiThreadJniEnv() : nullptr;
    if (!env) return;
    ForPlatform([&] {
        JavaFrame(env).Call(peer, "onNotify", "(IILcom/korvane/skyloom/vrx/vrxpi/MBase;)V", kEnds, jint{0}, nullptr);
    });
    Trace().Printf(QPI_TRACE_INFO, "Object Prepare destroy sent: ref=%p", static_cast<void*>(peer));
}

}  // namespace weft::binding

// ----------------------------------------------------------------------------------------- What the platform API tells

void QjpiMapEventCallback(CQpiMap* map, int begins) {
    if (!map->HasJavaInstance()) return;
    ForPlatform(
        [&] { JavaFrame(QjpiThreadJniEnv()).Call(map->GetJavaInstance(), "eventCallback", "(Z)V", begins != 0); });
}

void QjpiJavaObjectPrepareDestroy(CQpiBase* object) {
    Answer([&] { QjpiSendPrepareDestroy(object->GetJavaInstance()); });
}

int QjpiMapThreadDoneCallback(void) {
    DetachOwnThread();
    return QPI_SUCCESS;
}

jobject qjpiGetJavaInstance(QPIOBJ* object) {
    jobject peer = nullptr;
    Answer([&] {
        if (!object) Fail(QPI_NULL_OBJECT, "qjpiGetJavaInstance");
        peer = object->GetJavaInstance();
    });
    return peer;
}
