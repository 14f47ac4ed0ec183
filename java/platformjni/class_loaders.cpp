#include "java/platformjni/class_loaders.h"

#include <atomic>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>

#include "host/blocks.h"
#include "host/immortal.h"
#include "host/per_thread.h"
#include "java/platformjni/errors.h"
#include "java/platformjni/machine.h"
#include "java/platformjni/platformjni.h"
#include "java/platformjni/settings.h"
#include "platform/maps.h"

namespace weft::binding {
namespace {

constexpr const char* kGetClasses = "getClasses";
constexpr const char* kGetClassesSignature = "([Ljava/lang/String;Ljava/lang/ClassLoader;)[Ljava/lang/Class;";
constexpr const char* kStudioFactory = "com/korvane/skyloom/vrx/KYXClassLoaderFactory";
constexpr const char* kStudioLoader = "com/korvane/skyloom/vrx/KYXClassLoader";

/// An object of Java that lives as long as somebody here uses it.
using SharedObject = std::shared_ptr<_jobject>;

SharedObject Share(JNIEnv* env, jobject object) {
    const jobject reference = object ? env->NewGlobalRef(object) : nullptr;
    if (!reference) return nullptr;
    return SharedObject(reference, DeleteReference);
}
SharedObject KeptByCaller(jobject object) {
    return SharedObject(object, [](jobject) {});
}

struct ClassLoader {
    jmethodID method = nullptr;
    SharedObject loader, owner;
    explicit operator bool() const { return method && loader && owner; }
};

/// What holds for all threads.
struct Loaders {
    std::mutex lock;
    ClassLoader known;
    SharedObject studioFactory;
};
Loaders& TheLoaders() {
    static Immortal<Loaders> loaders;
    return *loaders;
}
std::atomic<bool> hasLoaders = false, usesStudioLoader = false;

/// Of an integration host, whose threads have loaders of their own.
std::optional<ClassLoader>& ThreadLoader() {
    return PerThread<std::optional<ClassLoader>>::Get();
}

std::optional<ClassLoader> AskHost(JNIEnv* env) {
    constexpr const char *kBootstrap = "com/korvane/relaydock/classloading/bootstrap/Bootstrap",
                         *kShared = "com/korvane/relaydock/classloading/EgSharedClassLoader",
                         *kGetInstance = "()Lcom/korvane/relaydock/classloading/EgSharedClassLoader;";
    try {
        JavaFrame java(env);
        const jclass bootstrap = java.Class(kBootstrap);
        const jmethodID method = java.Checked(env->GetStaticMethodID(bootstrap, kGetClasses, kGetClassesSignature));
        const jobject loader = java.CallStatic<jobject>(java.Class(kShared), "getInstance", kGetInstance);
        const ClassLoader found{method, Share(env, loader), Share(env, bootstrap)};
        if (found) return found;
    } catch (const JavaError& error) {
        Trace().Printf(QPI_TRACE_WARNINGS, "WARNING: Unable to retrieve classloaderinfo for jni env: %p, %s",
                       static_cast<void*>(env), error.what());
    }
    return std::nullopt;
}

/// The factory may give another loader each time; threads that still use the old one keep it alive.
void RefreshStudioLoader(JNIEnv* env) {
    SharedObject factory;
    {
        const std::lock_guard guard(TheLoaders().lock);
        factory = TheLoaders().studioFactory;
    }
    if (!factory) return;
    JavaFrame java(env);
    jobject loader = java.Call<jobject>(factory.get(), "getInstance", "()Lcom/korvane/skyloom/vrx/KYXClassLoader;");
    if (!loader)
        loader = java.Call<jobject>(factory.get(), "getInstance",
                                    "(Ljava/lang/String;)Lcom/korvane/skyloom/vrx/KYXClassLoader;",
                                    QjpiGetClassPath(ReadSettings(), {}));
    SharedObject shared = Share(env, loader);
    if (!shared) return;
    const std::lock_guard guard(TheLoaders().lock);
    TheLoaders().known.loader.swap(shared);
}

ClassLoader LoaderForThread(JNIEnv* env) {
    if (usesStudioLoader) RefreshStudioLoader(env);
    ClassLoader known;
    {
        const std::lock_guard guard(TheLoaders().lock);
        known = TheLoaders().known;
    }
    if (!known || usesStudioLoader) return known;
    std::optional<ClassLoader>& threadLoader = ThreadLoader();
    if (!threadLoader) threadLoader = AskHost(env);
    return threadLoader.value_or(ClassLoader());
}

/// Null when no loader knows the class.
jclass AskLoaders(JNIEnv* env, const char* name) {
    try {
        const ClassLoader loader = LoaderForThread(env);
        if (!loader) return nullptr;
        JavaFrame java(env);
        const jclass text = java.Class("java/lang/String");
        const jobjectArray names = java.Checked(env->NewObjectArray(1, text, java.ToJava(std::string_view(name))));
        const auto classes = static_cast<jobjectArray>(java.Checked(env->CallStaticObjectMethod(
            static_cast<jclass>(loader.owner.get()), loader.method, names, loader.loader.get())));
        if (!classes || env->GetArrayLength(classes) == 0) return nullptr;
        return static_cast<jclass>(java.Leave(java.Checked(env->GetObjectArrayElement(classes, 0))));
    } catch (const std::exception& error) {
        Trace().Printf(QPI_TRACE_ERRORS, "ERROR: Unexpected error when retrieving class info for class: %s, %s", name,
                       error.what());
        return nullptr;
    }
}

}  // namespace

bool UsesStudioLoader() {
    return usesStudioLoader;
}

}  // namespace weft::binding

using namespace weft;
using namespace weft::binding;

jclass qjpiFindClass(JNIEnv* env, const char* name) {
    // A host's loader is never asked for it: it would start the design studio.
    constexpr const char* kNeverThere = "com/korvane/skyloom/vrx/q4java";
    if (!env || !name) return nullptr;
    if (hasLoaders) {
        if (!std::strcmp(name, kNeverThere)) return nullptr;
        if (const jclass found = AskLoaders(env, name)) return found;
    }
    const jclass found = FindJavaClass(env, name);
    if (!found)
        Trace().Printf(QPI_TRACE_WARNINGS, "WARN: Unable to retrieve class for jni env: %p, class: %s",
                       static_cast<void*>(env), name);
    return found;
}

void qjpiSetCustomClassLoader(jmethodID method, jobject loader, jclass owner) {
    const ClassLoader given{method, KeptByCaller(loader), KeptByCaller(owner)};
    {
        const std::lock_guard guard(TheLoaders().lock);
        TheLoaders().known = given;
    }
    ThreadLoader() = given;
    hasLoaders = static_cast<bool>(given);
    QpiSetMapEventJavaCallback(nullptr);
}

void qjpiGetCustomClassLoader(QJPI_CLASS_LOADER* out) {
    if (!out) return;
    const std::lock_guard guard(TheLoaders().lock);
    const std::optional<ClassLoader>& threadLoader = ThreadLoader();
    const ClassLoader& loader = threadLoader && !usesStudioLoader ? *threadLoader : TheLoaders().known;
    *out = {loader.method, loader.loader.get(), static_cast<jclass>(loader.owner.get())};
}

void qjpiEnableEclipseClassLoader(JNIEnv* env) {
    usesStudioLoader = true;
    Answer([&] {
        JavaFrame java(env);
        const jobject factory = java.New(java.Class(kStudioFactory), "()V");
        const std::string path = QjpiGetClassPath(ReadSettings(), {});
        java.Call<jobject>(factory, "getInstance", "(Ljava/lang/String;)Lcom/korvane/skyloom/vrx/KYXClassLoader;",
                           path);
        ClassLoader loader;
        if (const jclass owner = FindJavaClass(env, kStudioLoader)) {
            loader.method = java.Checked(env->GetStaticMethodID(owner, kGetClasses, kGetClassesSignature));
            loader.owner = Share(env, owner);
        }
        SharedObject shared = Share(env, factory);
        const std::lock_guard guard(TheLoaders().lock);
        TheLoaders().studioFactory = std::move(shared);
        if (!TheLoaders().known.owner) TheLoaders().known = loader;
        hasLoaders = true;
    });
}
