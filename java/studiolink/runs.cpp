// Natives of RunQuil: maps run, are profiled and debugged. Runs need no lock, and may last long.

#include <atomic>
#include <chrono>
#include <filesystem>
#include <memory>

#include "com_korvane_skyloom_vrx_mapsdb_Mapsdb.h"
#include "com_korvane_skyloom_vrx_runquil_RunQuil.h"
#include "formats/resource_names.h"
#include "host/blocks.h"
#include "host/immortal.h"
#include "host/process.h"
#include "host/texts.h"
#include "java/calls/shown_rules.h"
#include "java/studiolink/native.h"
#include "java/studiolink/records.h"
#include "maprun/maprun.h"
#include "platform/maps.h"

using namespace weft;
using namespace weft::studio;

// Lets Java run, profile and debug maps. RunMap, ProfileMap and DebugMap go through RunWatched,
// which fills in the call record and makes a Receiver current on the calling thread, so that the
// run library's callbacks can find the Java object to tell. A debug session spans several calls:
// CreateDebugInstance hands out a number, the breakpoint and mode natives look the session up by
// it, and DebugMap uses it up. Debuggers can ask about rule code by the addresses that they were
// told, through ShownRules. Tables of resource aliases are kept under numbers too.
#define NATIVE(name) Java_com_korvane_skyloom_vrx_runquil_RunQuil_##name

FORWARD(InitPAPI)

jint NATIVE(ExitPAPI)(JNIEnv*, jclass) {
    ExitPAPI();
    return 0;
}

jstring NATIVE(GetQuilvaraDirectory)(JNIEnv* env, jclass) {
    return WithoutLock([&] { return ToJavaText(env, HomeFolder()); });
}

// The current folder belongs to the whole process, so the change is felt by all its threads and
// their relative paths. When the change fails the old folder stays, and Java isn't told.
void NATIVE(SetCurrentDirectory)(JNIEnv* env, jclass, jstring folder) {
    std::error_code ignored;
    WithoutLock([&] { std::filesystem::current_path(ResolvePath(FromJavaText(env, folder)), ignored); });
}

// ---------------------------------------------------------------------------------------------------- Whom a run tells

namespace {

#define RUNQUIL "com/korvane/skyloom/vrx/runquil/"
#define STRING "Ljava/lang/String;"

constexpr RecordField kStatus[] = {
    NUMBER(MAPSTATUS, nInputCards),    NUMBER(MAPSTATUS, nCurInputCard),  NUMBER(MAPSTATUS, nOutputCards),
    NUMBER(MAPSTATUS, nCurOutputCard), NUMBER(MAPSTATUS, dwObjectsFound), NUMBER(MAPSTATUS, dwObjectsBuilt),
    NUMBER(MAPSTATUS, nWarnings),      NUMBER(MAPSTATUS, nErrors),        NUMBER(MAPSTATUS, nCallInterval),
    FLAG(MAPSTATUS, bInput),           FLAG(MAPSTATUS, b2ndPass),
};

/// The Java object that hears of this thread's run.
class Receiver {
  public:
    // Making one puts it in current_ and remembers what was there; the destructor puts that back.
    // So a run that is started from within a run on the same thread has its own receiver, and the
    // outer run finds its own again afterwards.
    Receiver(JNIEnv* env, jobject object, CQpiMap* debugged)
        : env_(env), object_(object), debugged_(debugged), outer_(std::exchange(current_, this)) {}
    // The destructor of a copy would reset current_ while the original's run still goes on.
    Receiver(const Receiver&) = delete;
    ~Receiver() { current_ = outer_; }

    /// 0 ends the run.
    static int32_t TellStatus(void*, const char* text, MAPSTATUS* status) {
        // The receiver is taken from current_, which is set only on the thread that called
        // RunWatched. On another thread it would be null, so the callback has to come on that one.
        WithoutLock([&] { current_->Tell(text, *status); });
        // In a debug run the debugged map decides whether to go on; a plain or profiled run isn't
        // ended from here.
        return current_->debugged_ ? current_->debugged_->StatusProcedure() : 1;
    }
    static void TellDebugger(QPIOBJ*, int kind, int i1, int i2, int i3, int i4, int i5, int i6, const char* text1,
                             const char* text2);

  private:
    void Tell(const char* text, const MAPSTATUS& status) {
        if (!object_) return;
        JavaFrame java(env_);
        const jmethodID show = java.Method(object_, "showStatus", "(L" RUNQUIL "MapStatus;)V");
        const jobject told = java.New(java.Class(RUNQUIL "MapStatus"), "()V");
        RecordTexts::Write(java, told, &status, kStatus);
        if (text) java.Set(told, "statusMessage", STRING, std::string(text));
        java.Set(told, "elapsedTime", STRING, ElapsedTime());
        java.Call(object_, show, told);
    }

    // The time since the Receiver was made, with hours only from the first full hour on: 65
    // seconds give "01:05", and 3,725 give "01:02:05" (3,725 / 3,600 is 1, the rest of 125 / 60 is
    // 2, and 5 remain). Empty when the last status was told in the same second.
    std::string ElapsedTime() {
        constexpr int64_t kMinute = 60, kHour = 60 * kMinute;
        const int64_t seconds =
            std::chrono::floor<std::chrono::seconds>(std::chrono::steady_clock::now() - begin_).count();
        // told_ starts at -1, so the first status in second 0 still gets "00:00".
        if (std::exchange(told_, seconds) == seconds) return "";
        const auto twoDigits = [](int64_t value) { return (value < 10 ? "0" : "") + std::to_string(value); };
        return (seconds < kHour ? "" : twoDigits(seconds / kHour) + ":") + twoDigits(seconds % kHour / kMinute) + ":" +
               twoDigits(seconds % kMinute);
    }

    static thread_local Receiver* current_;

    JNIEnv* const env_;
    const jobject object_;
    CQpiMap* const debugged_;
    Receiver* const outer_;
    const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
    int64_t told_ = -1;
};
thread_local Receiver* Receiver::current_ = nullptr;

// Turns an event of the debugged map into the call that the Java debugger knows. The names don't
// correspond: QPI_DEBUG_VALUE becomes StartDebugRule and QPI_DEBUG_RULE becomes StopDebugRule. The
// numbers change places too, so a signature and its arguments have to be changed together. What
// the debugger answers is dropped, and a kind without a case tells Java nothing.
void Receiver::TellDebugger(QPIOBJ*, int kind, int i1, int i2, int i3, int i4, int i5, int i6, const char* text1,
                            const char* text2) {
    constexpr jlong kNone = 0;
    // For some kinds text2 is the place of rule code and not a text to show. Java gets the address
    // as a number, and can hand it back to ObjectIsBreakable and GetStackPos.
    const auto code = reinterpret_cast<jlong>(text2);
    // Comes before Java is told, so that the debugger can ask about the code from within the very
    // call that it gets.
    if (kind == QPI_DEBUG_RULE || kind == QPI_DEBUG_BEGINS) ShownRules::Add(current_->debugged_, text2);
    JavaFrame java(current_->env_);
    const jobject debugger = current_->object_;
    switch (kind) {
        case QPI_DEBUG_VALUE:
            java.Call<bool>(debugger, "StartDebugRule", "(III" STRING "I" STRING ")Z", i1, jint(TextView(text2).size()),
                            i4, text1, i2, text2);
            break;
        case QPI_DEBUG_RULE:
            java.Call<bool>(debugger, "StopDebugRule", "(III" STRING "IIJ)Z", i1, i2, i3, text1, i6, i4, code);
            break;
        case QPI_DEBUG_RESULT:
            java.Call<bool>(debugger, "StartDebugFunction", "(IJI" STRING "I" STRING ")Z", i1, kNone, i5, text2, i4,
                            text1);
            break;
        case QPI_DEBUG_CALL:
            java.Call<bool>(debugger, "StopDebugFunction", "(IJ" STRING "J)Z", i1, kNone, text1, code);
            break;
        case QPI_DEBUG_BEGINS:
            java.Call(debugger, "InitializeStack", "(J)V", code);
            break;
    }
}

struct Result {
    int32_t code = 0;
    std::string message;
};

// Does one run on the calling thread and brings back its return code and message. `run` is the
// library call to make with the filled EXITPARAM. The run reaches the command line, the caller
// record and the status through pointers to locals, so they have to stay in place until it
// returns.
template <class Run>
Result RunWatched(JNIEnv* env, jstring commandLine, jobject object, CQpiMap* debugged, Run run) {
    std::string command = FromJavaText(env, commandLine);
    RunCallerRecord caller = {.lpfnStatus = Receiver::TellStatus, .bOwnStatus = object || debugged};
    MAPSTATUS status = {};
    caller.lpStatus = &status;
    EXITPARAM parameters = {.dwSize = EXITPARAM_SIZE, .lpv = &caller, .lpDataToApp = command.data()};
    parameters.byCallerFlags = EXIT_CALLER_MAP_GIVEN;
    const Receiver receiver(env, object, debugged);
    run(&parameters);
    // Java doesn't get the data that the run hands back; the block is taken over only so that it
    // doesn't stay behind.
    const Block data = Block::Adopt(parameters.lpDataFromApp);
    return {parameters.nReturn, std::string(TextView(parameters.szErrMsg, sizeof parameters.szErrMsg))};
}

}  // namespace

jstring NATIVE(RunMap)(JNIEnv* env, jclass, jstring commandLine, jlong window, jobject receiver) {
    return WithoutLock([&]() -> jstring {
        if (!commandLine) return nullptr;
        const Result result = RunWatched(env, commandLine, window ? nullptr : receiver, nullptr, RunMap);
        // With code 0 Java gets null even if the run left a message, and a failure without a
        // message gives null too.
        return result.code && !result.message.empty() ? ToJavaText(env, result.message) : nullptr;
    });
}

void NATIVE(ProfileMap)(JNIEnv* env, jclass, jstring commandLine, jobject profile, jlong window, jobject receiver) {
    constexpr auto kNumber = RecordField::Kind::Number;
    // Written out and not made with NUMBER and FLAG, because the Java names differ from those of
    // the members: wfnOn is wFunctionsOn.
    static constexpr RecordField kProfile[] = {
        {"wfnOn", kNumber, RECORD_PLACE(ProfileSettings, wFunctionsOn)},
        {"wtypeOn", kNumber, RECORD_PLACE(ProfileSettings, wTypesOn)},
        {"wfnVal", kNumber, RECORD_PLACE(ProfileSettings, wFunctionThreshold)},
        {"wtypeVal", kNumber, RECORD_PLACE(ProfileSettings, wTypeThreshold)},
        {"wfnSum", kNumber, RECORD_PLACE(ProfileSettings, wFunctionSummary)},
        {"wtypeSum", kNumber, RECORD_PLACE(ProfileSettings, wTypeSummary)},
        {"bdelim", RecordField::Kind::Flag, RECORD_PLACE(ProfileSettings, bDelimited)},
    };
    WithoutLock([&] {
        if (!commandLine || !profile) return;
        JavaFrame java(env);
        // settings holds only a pointer to these characters, so file has to outlive the run.
        const std::string file = FromJavaText(env, java.Get<jstring>(profile, "lpszprofFile", STRING));
        JavaRecord<ProfileSettings> settings(kProfile, {.lpszFile = file.c_str()});
        settings.Read(java, profile);
        RunWatched(env, commandLine, window ? nullptr : receiver, nullptr,
                   [&](EXITPARAM* parameters) { ProfileMap(parameters, &settings); });
    });
}

// ----------------------------------------------------------------------------------------------------------- Debugging

namespace {

struct DebugTurn {
    /// Nothing runs it: it turns the run library's events into those that debuggers know.
    CQpiMap map{nullptr};
    std::atomic_flag isTaken;  ///< by the one DebugMap that it is for
};

Numbered<DebugTurn>& Sessions() {
    static Immortal<Numbered<DebugTurn>> sessions;
    return *sessions;
}

// Calls body with the session's map, or does nothing when the number is unknown, as it is once
// DebugMap is done. The shared_ptr keeps the map alive through the call even if DebugMap ends on
// another thread meanwhile and removes the number.
template <class Body>
void OnSession(jlong number, Body body) {
    WithoutLock([&] {
        if (const std::shared_ptr<DebugTurn> session = Sessions().Find(number)) body(session->map);
    });
}

}  // namespace

jlong NATIVE(CreateDebugInstance)(JNIEnv*, jclass, jobject) {
    return WithoutLock([] {
        const auto session = std::make_shared<DebugTurn>();
        session->map.InitDebugCallBacks();
        session->map.RegisterDebugMethod(Receiver::TellDebugger);
        return Sessions().Add(session);
    });
}

jstring NATIVE(DebugMap)(JNIEnv* env, jclass, jlong number, jstring commandLine, jlong, jobject debugger) {
    return WithoutLock([&]() -> jstring {
        const std::shared_ptr<DebugTurn> session = Sessions().Find(number);
        // test_and_set comes last, so a call that lacks an argument doesn't use up the session. Of
        // two complete calls for one session, the second finds the flag set and gets null.
        if (!session || !commandLine || !debugger || session->isTaken.test_and_set()) return nullptr;
        CQpiMap& map = session->map;
        const Result result = RunWatched(env, commandLine, debugger, &map,
                                         [&](EXITPARAM* parameters) { DebugMap(parameters, &map.Session()); });
        // The rule code is forgotten while the map still exists. The local pointer session keeps
        // the map alive until this native returns, even after its number is removed.
        ShownRules::Forget(&map);
        Sessions().Remove(number);
        // Unlike RunMap, this hands back the message whatever the return code is.
        return ToJavaText(env, result.message);
    });
}

void NATIVE(setDebugMode)(JNIEnv*, jclass, jlong session, jint mode) {
    OnSession(session, [&](CQpiMap& map) { map.setDebugMode(mode); });
}

void NATIVE(setDebugOffSet)(JNIEnv*, jclass, jlong session, jint offset) {
    OnSession(session, [&](CQpiMap& map) { map.SetDebugOffSet(offset); });
}

void NATIVE(removeAllBreakPoints)(JNIEnv*, jclass, jlong session) {
    OnSession(session, [](CQpiMap& map) { map.RemoveAllBreakPoints(); });
}

void NATIVE(addBreakPoint)(JNIEnv* env, jclass, jlong session, jstring name, jint unused, jint outputCard, jint item,
                           jint reserved, jint rule, jint countHits, jint hitCount, jint hits) {
    OnSession(session, [&](CQpiMap& map) {
        map.AddBreakPoint(JavaTextArgument(env, name), unused, outputCard, item, reserved, rule, countHits, hitCount,
                          hits);
    });
}

// ------------------------------------------------------------------------- Code of the rules that debuggers were shown

#undef NATIVE
#define NATIVE(name) Java_com_korvane_skyloom_vrx_mapsdb_Mapsdb_##name

namespace {

const unsigned char* BytesOf(const std::string& code) {
    return reinterpret_cast<const unsigned char*>(code.data());
}

}  // namespace

jshort NATIVE(ObjectIsBreakable)(JNIEnv*, jclass, jlong place) {
    return WithoutLock([&]() -> jshort {
        // The number comes from Java, so it isn't used as a pointer: ShownRules looks it up and
        // gives a copy of two bytes, or nothing, which becomes -1.
        const std::optional<std::string> code = ShownRules::CodeAt(static_cast<uintptr_t>(place), sizeof(uint16_t));
        return code ? jshort(CQpiMap::ObjectIsBreakable(BytesOf(*code))) : jshort(-1);
    });
}

jint NATIVE(GetStackPos)(JNIEnv*, jclass, jlong place, jlong rule) {
    return WithoutLock([&]() -> jint {
        // Asks for the bytes from rule up to place, because GetStackPos wants a position and the
        // start of its rule within the same memory. With rule at 1000 and place at 1012 the copy
        // has 12 bytes, and its end stands for place. place must not lie before rule, as the
        // difference is unsigned.
        const std::optional<std::string> code = ShownRules::CodeAt(
            static_cast<uintptr_t>(rule), static_cast<uintptr_t>(place) - static_cast<uintptr_t>(rule));
        return code ? CQpiMap::GetStackPos(BytesOf(*code) + code->size(), BytesOf(*code)) : -1;
    });
}

// -------------------------------------------------------------------------------------- Names that stand for resources

#undef NATIVE
#define NATIVE(name) Java_com_korvane_skyloom_vrx_runquil_RunQuil_##name

namespace {

Numbered<ResourceNames>& Tables() {
    static Immortal<Numbered<ResourceNames>> tables;
    return *tables;
}

}  // namespace

jlong NATIVE(LoadResourceNameAliases)(JNIEnv* env, jclass, jstring path, jshort, jint, jboolean) {
    return WithoutLock([&]() -> jlong {
        std::shared_ptr<ResourceNames> table = ResourceNames::Load(FromJavaText(env, path));
        return table ? Tables().Add(std::move(table)) : 0;
    });
}

jstring NATIVE(ResolveCommandLineAlias)(JNIEnv* env, jclass, jlong number, jint, jstring text, jint) {
    return WithoutLock([&] {
        const std::shared_ptr<ResourceNames> table = Tables().Find(number);
        const std::string command = FromJavaText(env, text);
        // Falls back to the text as it came, both for an unknown table and when Resolve has no
        // answer, so Java can go on with the result either way.
        return ToJavaText(env, (table ? table->Resolve(command) : std::nullopt).value_or(command));
    });
}

jboolean NATIVE(FreeResourceAliasTable)(JNIEnv*, jclass, jlong table, jint) {
    Tables().Remove(table);
    return true;
}
