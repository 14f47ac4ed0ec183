#include "java/platformjni/java_exit.h"

#include <cstring>

#include "host/blocks.h"
#include "host/call_messages.h"
#include "host/texts.h"
#include "java/platformjni/errors.h"
#include "java/platformjni/machine.h"
#include "java/platformjni/platformjni.h"

namespace weft::binding {
namespace {

#define TEXT "Ljava/lang/String;"
constexpr size_t kTexts = 4;
constexpr const char* kDispatcher = "com/korvane/skyloom/vrx/vrxpi/MDispatchFunction";

/// What people are told where Java has no words.
struct ExitFailure {
    const char* text;
};

/// A thread that Java did not know before leaves it again, so that a map thread may end in whatever way it does.
struct Visit {
    const bool wasAttached = IsAttached();
    ~Visit() {
        if (!wasAttached) DetachOwnThread();
    }
};

std::string Dispatch(jint instance, const char* const* texts) {
    const char *first = texts[0], *second = texts[1], *third = texts[2], *fourth = texts[3];
    JavaVM* machine = nullptr;
    if (!importerCreateJavaVM(nullptr, &machine)) throw ExitFailure{"Unable to create Java Virtual Machine"};
    JNIEnv* env = QjpiThreadJniEnv();
    if (!env) throw ExitFailure{"Unable to get Java Virtual Machine environment"};
    JavaFrame java(env, qjpiFindClass);
    const jclass type = qjpiFindClass(env, kDispatcher);
    if (!type) throw ExitFailure{"Unable to find class com.korvane.skyloom.vrx.vrxpi.MDispatchFunction"};
    Trace().Printf(QPI_TRACE_INFO, "JExit: MDispatchFunction located.");
    // What rules send may be secret; its length is not.
    for (size_t i = 0; i < kTexts; ++i)
        if (texts[i])
            Trace().Printf(QPI_TRACE_INFO, "JExit: parm %d used: %d bytes.", static_cast<int>(i + 1),
                           static_cast<int>(std::strlen(texts[i])));
    if (fourth)
        return java.CallStatic<std::string>(type, "Dispatch", "(I" TEXT TEXT TEXT TEXT ")" TEXT, instance, first,
                                            second, third, fourth);
    if (third)
        return java.CallStatic<std::string>(type, "Dispatch", "(I" TEXT TEXT TEXT ")" TEXT, instance, first, second,
                                            third);
    return java.CallStatic<std::string>(type, "Dispatch", "(I" TEXT TEXT ")" TEXT, instance, first, second);
}

void Answer(EXITPARAM& parameters) {
    const Visit visit;
    const std::string answer =
        Dispatch(jint(parameters.dwMapInstance), static_cast<const char* const*>(parameters.lpv));
    Trace().Printf(QPI_TRACE_INFO, "JExit: Method called.");
    parameters.lpDataFromApp = Block::CopyOf(answer.c_str(), answer.size() + 1).Release();
    parameters.dwFromLen = static_cast<uint32_t>(answer.size());
    parameters.nReturn = 0;
}

}  // namespace
}  // namespace weft::binding

void JExit(EXITPARAM* parameters) {
    using namespace weft::binding;
    if (!parameters) return;
    const auto fail = [&](const char* text) { weft::SetMessage(parameters->szErrMsg, text); };
    parameters->nReturn = -1;
    fail("");
    try {
        Answer(*parameters);
    } catch (const ExitFailure& failure) {
        Trace().Printf("ERROR: JExit exception encountered: %s", failure.text);
        fail(failure.text);
    } catch (const weft::JavaError& error) {
        TraceThrown(error);
        fail(error.Words());
    } catch (const CQpiException& exception) {
        QjpiTraceException(Trace(), exception);
        fail(exception.GetText());
    } catch (const std::bad_alloc&) {
        fail("Memory allocation failed");
    } catch (const std::exception&) {
        fail("JExit error encountered");
    }
}
