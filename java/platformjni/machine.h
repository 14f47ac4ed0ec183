// The Java machine of the process, and how the calling thread belongs to it.
#pragma once

#include <jni.h>

#include <string_view>

namespace weft::binding {

/// Finds or starts the machine. Throws when there is none to be had; the next call then tries again.
void QjpiInitialize(const char* classPath);

/// Null until the machine is known.
JavaVM* TheMachine();

/// The calling thread's environment; a thread that Java does not know yet is attached, as one that no Java program
/// waits for. Null without a machine.
JNIEnv* QjpiThreadJniEnv();
bool IsAttached();
/// Deletes a global reference on whatever thread this is, also on one that ends.
void DeleteReference(jobject reference);
/// Takes the thread out of the machine again unless somebody else attached it. Threads that end do so by themselves.
void DetachOwnThread();

}  // namespace weft::binding
