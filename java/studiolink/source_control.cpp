// Natives of YXSourceControl, each of them a call of the library sourcectl, which is loaded when the first one comes.

#include <algorithm>
#include <string>
#include <vector>

#include "com_korvane_skyloom_vrx_sourcecontrol_YXSourceControl.h"
#include "host/immortal.h"
#include "host/libraries.h"
#include "host/texts.h"
#include "java/sourcectl/sourcectl.h"
#include "java/studiolink/native.h"

using namespace weft;
using namespace weft::studio;

// Passes Java's source control calls on to the entries of a library that is loaded at run time.
// The macros ASK, ASK_ABOUT and ASK_FOR_ALL make the natives whose entries take nothing, one text
// or a list of files; the others are written out. The calls end in Ask, which looks the entry up
// by its name and calls it with the converted values.
#define NATIVE(name) Java_com_korvane_skyloom_vrx_sourcecontrol_YXSourceControl_##name

namespace {

// Made once, on the first call, and kept for the later ones. UnInitSourcectl is a call like the
// others and doesn't unload the library.
const Library& SourceControl() {
    static Immortal<Library> library("sourcectl");
    return *library;
}

/// 0 and null without the library.
template <class Function, class... Values>
std::invoke_result_t<Function*, Values...> Ask(const char* entry, const Values&... values) {
    Function* const function = SourceControl().Find<Function>(entry);
    if (!function) return {};
    return function(values...);
}
// A macro, since the entry is needed both as a declared function, for its type, and as text, for
// the lookup: ASK_LIBRARY(Rename, a, b) becomes Ask<decltype(::Rename)>("Rename", a, b).
// __VA_OPT__ leaves out the comma when no values follow.
#define ASK_LIBRARY(entry, ...) Ask<decltype(::entry)>(#entry __VA_OPT__(, ) __VA_ARGS__)

// Takes the smaller of count and the array's length, so a count of 5 for an array of 3 gives 3
// names. A null array or a negative count gives none.
std::vector<std::u16string> Names(JNIEnv* env, jobjectArray files, jint count) {
    const jint length = files ? env->GetArrayLength(files) : 0;
    std::vector<std::u16string> names;
    for (jint i = 0; i < std::min(count, length); ++i) {
        JavaFrame java(env);
        names.push_back(FromJavaText16(env, static_cast<jstring>(env->GetObjectArrayElement(files, i))));
    }
    return names;
}

}  // namespace

#define ASK(name)                                             \
    jint NATIVE(name)(JNIEnv*, jclass) {                      \
        return WithoutLock([] { return ASK_LIBRARY(name); }); \
    }
// The UTF-16 copy of the text is a temporary that lasts until the end of the full expression, so
// its pointer holds during the call but not after it.
#define ASK_ABOUT(name)                                                                           \
    jint NATIVE(name)(JNIEnv * env, jclass, jstring text) {                                       \
        return WithoutLock([&] { return ASK_LIBRARY(name, FromJavaText16(env, text).c_str()); }); \
    }
// The pointers are collected only when names is complete, because a growing vector may move its
// strings. The loop variable takes the macro's argument as its name, and hides the library
// function only within the loop.
#define ASK_FOR_ALL(name)                                                               \
    jint NATIVE(name)(JNIEnv * env, jclass, jobjectArray files, jint count) {           \
        return WithoutLock([&] {                                                        \
            const std::vector<std::u16string> names = Names(env, files, count);         \
            std::vector<const char16_t*> texts;                                         \
            for (const std::u16string& name : names) texts.push_back(name.c_str());     \
            return ASK_LIBRARY(name, texts.data(), static_cast<int32_t>(texts.size())); \
        });                                                                             \
    }

ASK(UnInitSourcectl)
ASK(GetProjectVersion)
ASK(AddWorkFiles)
ASK(ShowWorkFiles)
ASK(IsProjectOpened)
ASK(IsOperationsSupported)
ASK(IsSourcectlInit)

ASK_FOR_ALL(GetLatestVersion)
ASK_FOR_ALL(CheckOut)
ASK_FOR_ALL(CheckIn)
ASK_FOR_ALL(UndoCheckOut)
ASK_FOR_ALL(RemoveFiles)
ASK_FOR_ALL(AddFiles)

ASK_ABOUT(ShowProperties)
ASK_ABOUT(ShowHistory)
ASK_ABOUT(IsFileCheckedOut)
ASK_ABOUT(IsFileControlled)
ASK_ABOUT(GetFileCheckOutStatus)
ASK_ABOUT(IsStatusInvalid)
ASK_ABOUT(SetProject)
ASK_ABOUT(CreateProject)
ASK_ABOUT(OpenSCCProject)

jint NATIVE(InitSourcectl)(JNIEnv*, jclass, jint unused) {
    return WithoutLock([&] { return ASK_LIBRARY(InitSourcectl, unused); });
}

jint NATIVE(Rename)(JNIEnv* env, jclass, jstring file, jstring newName) {
    return WithoutLock(
        [&] { return ASK_LIBRARY(Rename, FromJavaText16(env, file).c_str(), FromJavaText16(env, newName).c_str()); });
}

jstring NATIVE(ShowFileDialog)(JNIEnv* env, jclass, jstring title, jstring folder, jstring filter) {
    return WithoutLock([&]() -> jstring {
        // Nothing here frees the text that comes back; it is only copied into a Java string.
        const char16_t* file = ASK_LIBRARY(ShowFileDialog, FromJavaText16(env, title).c_str(),
                                           FromJavaText16(env, folder).c_str(), FromJavaText16(env, filter).c_str());
        return file ? ToJavaText(env, TextView(file)) : nullptr;
    });
}

void NATIVE(OpenProject)(JNIEnv*, jclass, jstring) {}
