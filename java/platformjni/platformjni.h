/* The binding between Java programs and the system, as others find it by name.
 *
 *     JavaVM* machine;
 *     if (importerCreateJavaVM(NULL, &machine)) (*machine)->GetEnv(machine, (void**)&env, JNI_VERSION_1_2);
 *
 * Java programs load it through weftmaker.jar, whose natives it holds. It finds the process's Java machine or starts
 * one: from the home folder (java/), else that of JAVA_HOME, else the one of the system. The system's INI file tells
 * more jar files, options and whether the binding writes a trace; see settings.h.
 */
#pragma once

#include <jni.h>

#include "host/export.h"
#include "platform/properties.h"

#ifdef __cplusplus
extern "C" {
#endif

/* 1 with the process's machine, to which the calling thread is then attached; 0 when there is none to be had. The class
 * path is added to that of a machine that is started here, and may be null. */
WEFT_EXPORT int importerCreateJavaVM(const char* classPath, JavaVM** machine);
/* What a new machine's class path would be, as a block for BlockFree; null without a home folder. */
WEFT_EXPORT char* qjpiGetINIClassPath(void);

/* The object's peer in Java, made now if there is none; null when there can be none. Valid as long as the object. */
WEFT_EXPORT jobject qjpiGetJavaInstance(QPIOBJ* object);
/* The adapter in Java whose get or put runs on this thread; null outside of both. */
WEFT_EXPORT QPIOBJ* qjpiGetCallingAdapter(void);

/* A local reference; null, with nothing pending, when there is no such class. Asks the loaders below first. */
WEFT_EXPORT jclass qjpiFindClass(JNIEnv* env, const char* name);

/* A host's own way to find classes: a static method (String[], ClassLoader) -> Class[] of the class, and the loader
 * that it gets. Global references, valid as long as the process. From then on Java hears no map events. */
typedef struct QJPI_CLASS_LOADER {
    jmethodID method;
    jobject loader;
    jclass owner;
} QJPI_CLASS_LOADER;
WEFT_EXPORT void qjpiSetCustomClassLoader(jmethodID method, jobject loader, jclass owner);
/* What holds for the calling thread; `out` may be null. */
WEFT_EXPORT void qjpiGetCustomClassLoader(QJPI_CLASS_LOADER* out);
/* From now on classes come from the loader that the design studio's factory gives. */
WEFT_EXPORT void qjpiEnableEclipseClassLoader(JNIEnv* env);

#ifdef __cplusplus
}
#endif
