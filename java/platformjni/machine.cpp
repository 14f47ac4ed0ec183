#include "java/platformjni/machine.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <vector>

#include "formats/adapters.h"
#include "host/blocks.h"
#include "host/immortal.h"
#include "host/libraries.h"
#include "host/notices.h"
#include "host/per_thread.h"
#include "host/process.h"
#include "host/product.h"
#include "host/texts.h"
#include "host/threads.h"
#include "host/utf8_locale.h"
#include "java/platformjni/class_loaders.h"
#include "java/platformjni/errors.h"
#include "java/platformjni/platformjni.h"
#include "java/platformjni/settings.h"

namespace weft::binding {
namespace {

constexpr jint kVersion = JNI_VERSION_1_2;
/// See NativeLibrary.java.
constexpr const char* kLibraryFolderProperty = "weftmaker.libraries";

std::atomic<JavaVM*> machine = nullptr;
std::atomic<bool> isInitialized = false, isTraceOpen = false;

// ------------------------------------------------------------------------------------------------------------- Threads

/// Of a thread that the binding made known to Java.
struct Attachment {
    bool isOurs = false;
    ~Attachment() { Detach(); }
    void Detach() {
        // The machine refuses while Java code of this thread waits for us.
        if (isOurs && machine.load()->DetachCurrentThread() == JNI_OK) isOurs = false;
    }
};

// ------------------------------------------------------------------------------------------------ Starting the machine

constexpr const char* kFindMachines = "JNI_GetCreatedJavaVMs";

struct Runtime {
    decltype(&JNI_GetCreatedJavaVMs) getCreated = nullptr;
    decltype(&JNI_CreateJavaVM) create = nullptr;
};

Library LoadRuntime() {
    constexpr const char *kBelowJavaHome = "/lib/server/jvm", *kSystemJava = "/usr/lib/jvm/default-java";
    // The system's own search finds a library that is loaded already.
    if (Library loaded("jvm"); loaded) {
        const void* const symbol = reinterpret_cast<const void*>(loaded.Find(kFindMachines));
        Trace().Printf("JVM already loaded. Path: %s", JoinPath(LibraryFolder(symbol), "libjvm.so").c_str());
        return loaded;
    }
    for (const std::string& folder :
         {QjpiGetInstallDir() + "java", GetVariable("JAVA_HOME").value_or(""), std::string(kSystemJava)}) {
        if (folder.empty()) continue;
        if (Library library(folder + kBelowJavaHome); library) {
            Trace().Printf("JVM loaded successfully.");
            return library;
        }
    }
    return {};
}

/// It stays loaded: a machine never ends before its process does.
Runtime QjpiEnsureJVMLoaded() {
    Trace().Printf("Loading JVM...");
    Library library = LoadRuntime();
    if (!library) {
        Trace().Printf("*ERR: Failed to load JVM library");
        Fail(kNoMachine, "QjpiEnsureJVMLoaded");
    }
    Trace().Printf("Loading JVM symbols...");
    const Runtime runtime{
        reinterpret_cast<decltype(Runtime::getCreated)>(library.Find(kFindMachines)),
        reinterpret_cast<decltype(Runtime::create)>(library.Find("JNI_CreateJavaVM")),
    };
    if (!runtime.getCreated || !runtime.create) {
        Trace().Printf("*ERR: Failed to load JVM symbols.");
        Fail(kNoMachine, "QjpiEnsureJVMLoaded");
    }
    Trace().Printf("JVM symbols loaded successfully.");
    library.Detach();
    return runtime;
}

/// What the machine has to say. Without a trace people hear it: it may be the reason why the process ends.
jint PrintForMachine(FILE*, const char* format, va_list arguments) {
    constexpr size_t kLongest = 4096;
    char text[kLongest] = "";
    std::vsnprintf(text, sizeof text, format, arguments);
    const std::string_view line = TextView(text).substr(0, TextView(text).find_last_not_of('\n') + 1);
    if (isTraceOpen) {
        Trace().Printf("%.*s", static_cast<int>(line.size()), line.data());
    } else if (!line.empty()) {
        Notify("Java", line);
    }
    return 1;
}

/// The machine guards the end of each stack, so that endless recursion is an exception. It takes the program's first
/// thread for one of its own size, of 1 MB where nobody says otherwise: then the rest of its stack would be lost.
size_t StackOfThreads() {
    constexpr size_t kLeast = 1 << 20, kMost = 64 << 20;
    return std::clamp(FirstThreadStack(), kLeast, kMost);
}

std::vector<std::string> MachineOptions(const Settings& settings, std::string_view classPath) {
    // Requests to end are for the program, which may be in the middle of a map.
    constexpr const char* kLeaveSignalsAlone = "-Xrs";
    // Machines that start side by side would complain about each other's files of counters.
    constexpr const char* kNoCounters = "-XX:-UsePerfData";
    constexpr size_t kKilobyte = 1024;
    std::vector<std::string> options = {"-Djava.class.path=" + QjpiGetClassPath(settings, classPath),
                                        "-Dqpi.mode.debug=false", kLeaveSignalsAlone, kNoCounters,
                                        "-XX:ThreadStackSize=" + std::to_string(StackOfThreads() / kKilobyte)};
    options.insert(options.end(), settings.options.begin(), settings.options.end());
    if (settings.waitsForDebugger)
        options.push_back("-agentlib:jdwp=transport=dt_socket,address=" + settings.debugPort +
                          ",server=" + settings.debugServer + ",suspend=" + settings.debugSuspend);
    return options;
}

JavaVM* QjpiCreateJavaVM(const Settings& settings, std::string_view classPath) {
    const Runtime runtime = QjpiEnsureJVMLoaded();
    JavaVM* found = nullptr;
    jsize count = 0;
    if (runtime.getCreated(&found, 1, &count) == JNI_OK && count > 0) {
        Trace().Printf("JVM exists with ptr = %p, count = %d", static_cast<void*>(found), static_cast<int>(count));
        return found;
    }
    Trace().Printf("Creating JVM instance...");
    std::vector<std::string> texts = MachineOptions(settings, classPath);
    std::vector<JavaVMOption> options;
    for (std::string& text : texts) options.push_back({text.data(), nullptr});
    options.push_back({const_cast<char*>("vfprintf"), reinterpret_cast<void*>(&PrintForMachine)});
    Trace().Printf("JVM options:");
    for (const JavaVMOption& option : options) Trace().Printf("  %s", GetAdptMaskedCmd(option.optionString).c_str());

    JavaVMInitArgs arguments{kVersion, jint(options.size()), options.data(), JNI_FALSE};
    void* env = nullptr;
    const Utf8Locale utf8;  // of the names of files, for as long as the machine lives
    jint result = JNI_ERR;
    // The machine would end the process where its first thread has too little.
    constexpr size_t kStackToStart = size_t{512} << 10;
    RunWithStack(kStackToStart, [&, caller = ThreadId()] {
        result = runtime.create(&found, &env, &arguments);
        if (result < 0) return;
        if (ThreadId() == caller) {
            PerThread<Attachment>::Get().isOurs = true;
        } else {
            found->DetachCurrentThread();
        }
    });
    if (result < 0) {
        Trace().Printf("*ERR: Failed to create JVM (rc=%d)", static_cast<int>(result));
        Fail(kNoMachine, "QjpiCreateJavaVM");
    }
    Trace().Printf("JVM instance created.");
    return found;
}

/// Classes with natives load their libraries from here. A machine does not find natives of libraries that C++ loaded.
void TellLibraryFolder(JNIEnv* env) {
    JavaFrame java(env);
    const jclass system = java.Class("java/lang/System");
    java.CallStatic<jobject>(system, "setProperty", "(Ljava/lang/String;Ljava/lang/String;)Ljava/lang/String;",
                             kLibraryFolderProperty, LibraryFolder(&machine));
}

void OpenTrace(const Settings& settings) {
    if (!settings.isTraced) return;
    const std::string home = QjpiGetInstallDir();
    const std::string file = settings.traceFile.empty() ? home + "vrxjpi.log" : settings.traceFile;
    isTraceOpen = Trace().Open(file.c_str(), QPI_TRACE_REPLACE, settings.traceLevel) != 0;
    Trace().Printf("===== Skyloom Weftmaker Java Programming Interface Library =====");
    Trace().Printf("Version: %s", kProductFullLabel);
    Trace().Printf("Install Directory: %s", home.c_str());
    Trace().Printf("CLASSPATH: %s", GetVariable("CLASSPATH").value_or("null").c_str());
}

}  // namespace

void QjpiInitialize(const char* classPath) {
    static Immortal<std::mutex> lock;
    if (isInitialized) return;
    const std::lock_guard guard(*lock);
    if (isInitialized) return;
    const Settings settings = ReadSettings();
    OpenTrace(settings);
    machine = QjpiCreateJavaVM(settings, TextView(classPath));
    ForPlatform([] { TellLibraryFolder(QjpiThreadJniEnv()); });
    isInitialized = true;
}

JavaVM* TheMachine() {
    return machine;
}

JNIEnv* QjpiThreadJniEnv() {
    JavaVM* java = machine;
    if (!java) return nullptr;
    void* env = nullptr;
    jint result = java->GetEnv(&env, kVersion);
    if (result == JNI_OK) return static_cast<JNIEnv*>(env);
    if (result == JNI_EDETACHED) {
        JavaVMAttachArgs arguments{kVersion, nullptr, nullptr};
        result = java->AttachCurrentThreadAsDaemon(&env, &arguments);
    }
    if (result != JNI_OK) {
        Trace().Printf("*ERR AttachCurrentThread(%d) failed.", static_cast<int>(result));
        Fail(QPI_THIRD_PARTY_FAILED, "QjpiThreadJniEnv");
    }
    PerThread<Attachment>::Get().isOurs = true;
    Trace().Printf(QPI_TRACE_INFO, "Attached in current thread: pEnv = %p", env);
    return static_cast<JNIEnv*>(env);
}

bool IsAttached() {
    JavaVM* java = machine;
    void* env = nullptr;
    return java && java->GetEnv(&env, kVersion) == JNI_OK;
}

void DeleteReference(jobject reference) {
    JavaVM* java = machine;
    if (!java || !reference) return;
    void* env = nullptr;
    const bool isGuest = java->GetEnv(&env, kVersion) != JNI_OK;
    if (isGuest && java->AttachCurrentThreadAsDaemon(&env, nullptr) != JNI_OK) return;
    static_cast<JNIEnv*>(env)->DeleteGlobalRef(reference);
    if (isGuest) java->DetachCurrentThread();
}

void DetachOwnThread() {
    PerThread<Attachment>::Get().Detach();
}

}  // namespace weft::binding

using namespace weft::binding;

/// In a Java program, whose machine loads this library.
extern "C" JNIEXPORT jint JNI_OnLoad(JavaVM* java, void*) {
    machine = java;
    return kVersion;
}

int importerCreateJavaVM(const char* classPath, JavaVM** machine) {
    if (!machine) return 0;
    const int result = Answer([&] {
        QjpiInitialize(classPath);
        QjpiThreadJniEnv();
    });
    if (result != QPI_SUCCESS) return 0;
    *machine = TheMachine();
    return 1;
}

char* qjpiGetINIClassPath(void) {
    char* path = nullptr;
    Answer([&] {
        const std::string text = QjpiGetClassPath(ReadSettings(), {});
        path = static_cast<char*>(weft::Block::CopyOf(text.c_str(), text.size() + 1).Release());
    });
    return path;
}
