#include "adapters/common/run_context.h"
#include "host/call_messages.h"
#include "host/per_thread.h"

namespace weft::adapters {
namespace {

AdapterError& Pending() {
    return PerThread<AdapterError>::Get();
}

}  // namespace

void RecordThreadError(int32_t code, std::string_view message) {
    AdapterError& pending = Pending();
    if (pending.code < 0 || (pending.code > 0 && code > 0)) return;
    pending = {code, std::string(message)};
}

void ClearThreadError() {
    Pending() = {};
}

AdapterError WorstError(int32_t code, std::string_view message) {
    AdapterError worst{code, std::string(message)};
    AdapterError& pending = Pending();
    if (pending.code != 0 && code >= pending.code) worst = std::move(pending);
    pending = {};
    return worst;
}

void SetAdapterError(EXITPARAM* call, int32_t code, std::string_view message) {
    const AdapterError worst = WorstError(code, message);
    if (!call) return;
    call->nReturn = worst.code;
    SetMessage(call->szErrMsg, worst.message);
}

}  // namespace weft::adapters
