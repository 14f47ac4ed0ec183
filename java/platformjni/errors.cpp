#include "java/platformjni/errors.h"

#include <algorithm>
#include <iterator>

#include "host/immortal.h"

namespace weft::binding {
namespace {

constexpr QPI_ERR_MSG kErrors[] = {
    {kNoEnvironment, "Failed to get JVM environment"},
    {kNoMachine, "Failed to create JVM"},
    {kMethodFailed, "Java method failed"},
    {kNoReference, "Failed to create Java object global reference"},
    {kJavaException, "Java exception occured"},
    {kNoHomeFolder, "$QUIL_HOME_DIR is not defined"},
};

}  // namespace

const char* BindingText(int code) {
    const auto* found = std::ranges::find(kErrors, code, &QPI_ERR_MSG::code);
    return found == std::end(kErrors) ? nullptr : found->text;
}

CQpiException ErrorOf(int code, const char* function) {
    return CQpiException(code, function, kErrors, std::size(kErrors));
}

void Fail(int code, const char* function) {
    throw ErrorOf(code, function);
}

void TraceThrown(const JavaError& error) {
    const bool isNamed = error.Code() != JavaError::kFailed;
    const char* text = *error.what() ? error.what() : "Java exception thrown";
    Trace().Printf(isNamed ? "*ERR: MException - %s" : "*ERR: %s", text);
}

void Fail(const JavaError& error) {
    TraceThrown(error);
    Fail(error.Code(), "QjpiCheckJavaException");
}

CQpiTrace& Trace() {
    static Immortal<CQpiTrace> trace;
    return *trace;
}

void QjpiTraceException(CQpiTrace& trace, const CQpiException& exception) {
    const int code = exception.GetRC();
    if (code < 0) trace.Printf("*ERR: %s (%d) in %s()", exception.GetText(), code, exception.GetFunc());
    if (code > 0) trace.Printf("WARN: %s (%d) in %s()", exception.GetText(), code, exception.GetFunc());
}

}  // namespace weft::binding
