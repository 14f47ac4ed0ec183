// Objects that Java code made itself: only these may it end, and not while somebody uses them.
#pragma once

#include <jni.h>

#include <functional>
#include <memory>

#include "platform/objects.h"

namespace weft::binding {

void OwnForJava(std::unique_ptr<CQpiBase> object);
struct EndingObject {
    void operator()(CQpiBase* object) const;
};
/// The object ends with what this gives. Throws QPI_ILLEGAL_CALL for objects that belong to others or are in use.
std::unique_ptr<CQpiBase, EndingObject> EndForJava(CQpiBase& object);

/// For what one thread may do while another ends the object: it then throws QPI_ILLEGAL_CALL, or comes first. The body
/// must not wait for anything.
void WithLiving(JNIEnv* env, jobject peer, const std::function<void(CQpiBase&)>& body);

/// Keeps a peer's object from being ended meanwhile, whoever it belongs to.
class ObjectInUse {
  public:
    ObjectInUse(JNIEnv* env, jobject peer);
    ~ObjectInUse();
    ObjectInUse(const ObjectInUse&) = delete;

  private:
    const CQpiBase* object_ = nullptr;
};

}  // namespace weft::binding
