// The Java machine of this process, for libraries that call Java now and then: the binding is looked for by name when
// the first of them needs it.
//
//     if (JavaEntry java = EnterJava()) {
//         JavaFrame frame(java.env, java.findClass);
//         ...
//     }
//
// Ask again for each call: an environment belongs to the thread that asked.
#pragma once

#include "java/calls/calls.h"

namespace weft {

struct JavaEntry {
    JNIEnv* env = nullptr;
    JavaClassFinder* findClass = nullptr;
    explicit operator bool() const { return env != nullptr; }
};

/// Starts the machine when there is none yet, and attaches the calling thread. Empty when this computer has no Java. A
/// machine that is started here also finds the classes of `classPath`.
JavaEntry EnterJava(const char* classPath = nullptr);

}  // namespace weft
