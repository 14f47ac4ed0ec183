// The binding's own result codes and its trace, which the INI file switches on.
#pragma once

#include "java/calls/calls.h"
#include "platform/results.h"
#include "platform/trace.h"

namespace weft::binding {

enum {
    kNoEnvironment = -301,
    kNoMachine = -302,
    kMethodFailed = -303,
    kNoReference = -304,
    kJavaException = JavaError::kFailed,
    kNoHomeFolder = -306
};

/// The text of one of the codes above; null for all others.
const char* BindingText(int code);
/// With the texts of the codes above and of the platform API's.
CQpiException ErrorOf(int code, const char* function);
[[noreturn]] void Fail(int code, const char* function);
void TraceThrown(const JavaError& error);
/// What Java threw becomes an exception of the platform API.
[[noreturn]] void Fail(const JavaError& error);

/// Closed, so that it takes no lines, unless the settings open it. Lines without a level are always taken.
CQpiTrace& Trace();
void QjpiTraceException(CQpiTrace& trace, const CQpiException& exception);

/// What the body throws as the platform API's exception: its callers know no other.
template <class Body>
auto ForPlatform(Body&& body) {
    try {
        return body();
    } catch (const JavaError& error) {
        Fail(error);
    }
}

/// The frame of an exported function: 0, the body's own result, or the code of what it threw.
template <class Body>
int Answer(Body&& body) {
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
            ForPlatform(body);
            return QPI_SUCCESS;
        } else {
            return ForPlatform(body);
        }
    } catch (const CQpiException& exception) {
        QjpiTraceException(Trace(), exception);
        return exception.GetRC();
    } catch (const std::exception&) {
        Trace().Printf("*ERR: Unknown exception occurred");
        return QPI_EXCEPTION;
    }
}

}  // namespace weft::binding
