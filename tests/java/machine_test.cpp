// The Java machine, threads that enter it, and what crosses the border.

#include <gtest/gtest.h>

#include <thread>

#include "host/texts.h"
#include "host/threads.h"
#include "java/calls/java_machine.h"
#include "tests/support/checked_java.h"

namespace weft::test {
namespace {

// Each level puts 64 KiB on the stack and adds its 1 after the inner call returns, so the frames
// stay in use together and the result equals `blocks`.
int UseStack(int blocks) {
    volatile char block[64 * 1024];
    block[0] = 1;
    return blocks == 0 ? 0 : UseStack(blocks - 1) + block[0];
}

TEST(JavaMachine, LeavesTheFirstThreadItsStack) {
    constexpr int kBlocks = 100;
    ASSERT_TRUE(EnterJava());
    // The 101 blocks of 64 KiB are about 6.3 MiB, which must still fit after the machine has been
    // entered from this thread.
    EXPECT_EQ(UseStack(kBlocks), kBlocks);
}

TEST(JavaMachine, StartsInAThreadWithLittleStack) {
    constexpr size_t kLittle = size_t{192} << 10;
    const auto enter = [] {
        EXPECT_TRUE(EnterJava());
        return 0;
    };
    Thread::Start(enter, {.stackSize = kLittle}).Join();
}

TEST(JavaMachine, IsOneForAllThreadsAndLetsThemGo) {
    const JavaEntry java = EnterJava();
    ASSERT_TRUE(java);
    JavaVM* machine = nullptr;
    ASSERT_EQ(java.env->GetJavaVM(&machine), JNI_OK);
    JavaFrame frame(java.env, java.findClass);
    const jclass threads = frame.Class("java/lang/Thread");
    const auto count = [&] { return frame.CallStatic<jint>(threads, "activeCount", "()I"); };
    const jint before = count();
    // A new thread is unknown to the machine until EnterJava attaches it, and then has an
    // environment of its own. `count` cannot be used inside, as its frame belongs to the outer
    // thread's environment.
    std::thread([&] {
        void* env = nullptr;
        EXPECT_EQ(machine->GetEnv(&env, JNI_VERSION_1_2), JNI_EDETACHED);
        const JavaEntry own = EnterJava();
        ASSERT_TRUE(own);
        EXPECT_NE(own.env, java.env);
        EXPECT_EQ(JavaFrame(own.env).CallStatic<jint>(own.findClass(own.env, "java/lang/Thread"), "activeCount", "()I"),
                  before + 1);
    }).join();
    // The count falls back only if the ended thread was detached from the machine.
    EXPECT_EQ(count(), before);
}

TEST(JavaCalls, CarryWholeTexts) {
    const JavaEntry entry = EnterJava();
    ASSERT_TRUE(entry);
    JavaFrame java(entry.env, entry.findClass);
    // The zero and the emoji are the hard ones: JNI's own form of UTF-8 writes the zero as two
    // bytes and the emoji as two halves of three bytes each. Java's length counts UTF-16 units, so
    // the emoji counts as two.
    for (const std::string& text :
         {std::string(), std::string("plain"), std::string("Käse, 日本, 😀."), std::string("a\0b", 3)}) {
        const jstring there = java.ToJava(std::string_view(text));
        EXPECT_EQ(java.Call<jint>(there, "length", "()I"), jint(ToUtf16(text).size()));
        EXPECT_EQ(FromJavaText(entry.env, there), text);
        EXPECT_EQ(FromJavaText16(entry.env, there), ToUtf16(text));
        EXPECT_EQ(FromJavaBytes(entry.env, java.BytesToJava(text)), text);
        EXPECT_EQ(java.Call<std::string>(there, "concat", "(Ljava/lang/String;)Ljava/lang/String;", text), text + text);
    }
}

TEST(JavaCalls, TellWhatWentWrong) {
    const JavaEntry entry = EnterJava();
    ASSERT_TRUE(entry);
    JavaFrame java(entry.env, entry.findClass);
    // Turns the outcome of a body into one line of code and text. No Java exception may be left
    // pending, since few JNI calls are allowed until it is cleared.
    const auto failure = [&](auto body) {
        try {
            body();
        } catch (const JavaError& error) {
            EXPECT_FALSE(entry.env->ExceptionCheck());
            return std::to_string(error.Code()) + " " + error.what();
        }
        return std::string("none");
    };
    EXPECT_EQ(failure([&] { java.Class("no/such/Type"); }), "-305 There is no class no/such/Type");
    EXPECT_EQ(failure([&] { java.Call(java.ToJava("x"), "absent", "()V"); }),
              "-305 java.lang.NoSuchMethodError: absent");
    EXPECT_EQ(failure([&] { java.Call(nullptr, "length", "()I"); }), "-305 An object is missing");
    EXPECT_EQ(failure([&] {
                  java.CallStatic<jint>(java.Class("java/lang/Integer"), "parseInt", "(Ljava/lang/String;)I", "x");
              }),
              "-305 java.lang.NumberFormatException: For input string: \"x\"");
    // This exception carries its own code, so -26 is passed on in place of -305. Throw only leaves
    // it pending; Check is what turns it into a JavaError.
    const jobject thrown =
        java.New(java.Class("com/korvane/skyloom/vrx/vrxpi/MException"), "(Ljava/lang/String;I)V", "Full", jint{-26});
    EXPECT_EQ(failure([&] {
                  entry.env->Throw(static_cast<jthrowable>(thrown));
                  java.Check();
              }),
              "-26 com.korvane.skyloom.vrx.vrxpi.MException: Full");
}

}  // namespace
}  // namespace weft::test
