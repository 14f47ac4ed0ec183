// Threads that start Java at the same time, and classes that only a host of the process can find
// (tests/java/classes/hosts).

#include <gtest/gtest.h>

#include <thread>

#include "design/treesmith/wizard/treewizard.h"
#include "host/blocks.h"
#include "java/calls/calls.h"
#include "java/platformjni/platformjni.h"
#include "tests/support/checked_java.h"

namespace weft::test {
namespace {

// GetEnv gives JNI_OK only on a thread that is attached to the machine, so this also shows that
// the calling thread is attached after importerCreateJavaVM, whether or not it started the
// machine.
JNIEnv* Enter() {
    JavaVM* machine = nullptr;
    void* env = nullptr;
    EXPECT_EQ(importerCreateJavaVM(nullptr, &machine), 1);
    EXPECT_EQ(machine->GetEnv(&env, JNI_VERSION_1_2), JNI_OK);
    return static_cast<JNIEnv*>(env);
}

// A class that is not found must give null without leaving an exception behind, since a pending
// one would spoil the next JNI calls of the thread.
bool Finds(const char* name) {
    JavaFrame java(Enter());
    const bool found = qjpiFindClass(java.Env(), name) != nullptr;
    EXPECT_FALSE(java.Env()->ExceptionCheck()) << name;
    return found;
}

TEST(JavaMachine, StartsOnceForThreadsThatCallTogether) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) threads.emplace_back([] { EXPECT_TRUE(Finds("shop/Prices")); });
    // Clearing destroys the jthreads, which joins them; without it, threads still at work could be
    // counted below.
    threads.clear();
    // Those that have ended are gone in Java, too, also the one that started the machine.
    JavaFrame java(Enter());
    EXPECT_EQ(java.CallStatic<jint>(java.Class("java/lang/Thread"), "activeCount", "()I"), 1);
}

TEST(JavaMachine, IsGivenToImporters) {
    JavaVM *machine = nullptr, *own = nullptr;
    JNIEnv* env = nullptr;
    EXPECT_EQ(CImporter::CreateJavaVirtualMachine(u"/a.jar", &machine, &env), 1);
    EXPECT_EQ(env, Enter());
    EXPECT_EQ(Enter()->GetJavaVM(&own), JNI_OK);
    EXPECT_EQ(machine, own);
}

TEST(JavaClassLoaders, OfHostsAreAskedFirst) {
    JavaFrame java(Enter());
    EXPECT_FALSE(Finds("host/Part"));
    const jclass host = java.Class("com/korvane/relaydock/classloading/bootstrap/Bootstrap");
    const jmethodID getClasses = java.Checked(java.Env()->GetStaticMethodID(
        host, "getClasses", "([Ljava/lang/String;Ljava/lang/ClassLoader;)[Ljava/lang/Class;"));
    const jobject loader = java.CallStatic<jobject>(java.Class("java/lang/ClassLoader"), "getSystemClassLoader",
                                                    "()Ljava/lang/ClassLoader;");
    // Global references, because the loader is used beyond this frame and from another thread,
    // where local references are void. A method id needs none.
    const QJPI_CLASS_LOADER given{getClasses, java.Env()->NewGlobalRef(loader),
                                  static_cast<jclass>(java.Env()->NewGlobalRef(host))};
    qjpiSetCustomClassLoader(given.method, given.loader, given.owner);
    QJPI_CLASS_LOADER known{};
    qjpiGetCustomClassLoader(&known);
    EXPECT_EQ(known.loader, given.loader);

    const auto check = [] {
        EXPECT_TRUE(Finds("host/Part"));
        EXPECT_TRUE(Finds("shop/Prices"));
        EXPECT_FALSE(Finds("host/Broken"));
        EXPECT_FALSE(Finds("com/korvane/skyloom/vrx/q4java"));
    };
    check();
    std::thread(check).join();  // finds the host's shared loader by itself
}

TEST(JavaClassLoaders, OfTheStudioAreAlwaysTheLatest) {
    // Takes away the loader that a test before may have left in this process.
    qjpiSetCustomClassLoader(nullptr, nullptr, nullptr);
    qjpiEnableEclipseClassLoader(Enter());
    for (const char* name : {"studio/Part2", "studio/Part3", "studio/Part4"}) EXPECT_TRUE(Finds(name)) << name;
    // Part4 was found a moment ago; the second request for the same name must fail, while
    // shop/Prices is still found.
    EXPECT_FALSE(Finds("studio/Part4"));
    EXPECT_TRUE(Finds("shop/Prices"));
}

TEST(JavaMachine, HasNoCurrentFolderOnItsClassPath) {
    // Java takes an empty entry of the class path for the current folder. Here one leads, one
    // stands in the middle and one ends the text; all three must go, and weftmaker.jar and the
    // test's jar follow the two named here.
    SetVariable("CLASSPATH", ":/a.jar::/b.jar:");
    char* path = qjpiGetINIClassPath();
    const std::string text = path;
    BlockFree(path);
    EXPECT_TRUE(text.starts_with("/a.jar:/b.jar:")) << text;
    EXPECT_EQ(text.find("::"), text.npos) << text;
    EXPECT_NE(text.find("weftmaker.jar:" WEFT_TEST_JAR), text.npos) << text;
    EXPECT_FALSE(text.ends_with(':')) << text;
}

}  // namespace
}  // namespace weft::test
