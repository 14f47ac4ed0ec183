// Objects of the platform API and their peers in Java.
//
// An object gets its peer when Java first asks for it, or brings one along when Java made it. The peer knows its object
// by a number, and the object holds the peer until it ends; from then on the number is 0, and calls of the peer fail.
#pragma once

#include <jni.h>

#include "platform/maps.h"

namespace weft::binding {

/// Throws for null, and for a peer whose object has ended.
CQpiBase* QjpiGetObject(JNIEnv* env, jobject peer);
void QjpiSetObject(JNIEnv* env, jobject peer, const CQpiBase* object);

/// A global reference to something in Java that an object with a peer needs. It ends with the object, or when another
/// one takes its place.
jobject KeepWithObject(JNIEnv* env, const CQpiBase& object, jobject needed);

/// One value of a property. Properties that hold a single one ignore the index.
CQpiVariant& ValueOf(CQpiObject& object, int id, int index);
/// Lets a property of `holder` name the object until one of the two ends. Objects that the system has put there itself
/// are only replaced by others of their kind.
void SetObjectProperty(CQpiObject& holder, int id, int index, CQpiBase& object);

/// Tells the peer, which may be null, that its object ends.
void QjpiSendPrepareDestroy(jobject peer);

}  // namespace weft::binding

/* What the platform API calls while the binding is loaded. */
extern "C" {
WEFT_EXPORT void QjpiMapEventCallback(CQpiMap* map, int begins);
WEFT_EXPORT void QjpiJavaObjectPrepareDestroy(CQpiBase* object);
WEFT_EXPORT int QjpiMapThreadDoneCallback(void);
}
