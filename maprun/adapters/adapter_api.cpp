#include "maprun/adapters/adapter_api.h"

#include <atomic>

#include "host/immortal.h"
#include "host/libraries.h"

namespace weft::maprun {

static std::atomic<const AdapterApi*> loaded = nullptr;

const AdapterApi* FindAdapterApi() {
    static const AdapterApi* const found = []() -> const AdapterApi* {
        // It brings the platform API with it.
        static Immortal<Library> library("resourcehub");
        static AdapterApi api{
#define WEFT_ENTRY(name) reinterpret_cast<decltype(&::name)>(library->Find(#name)),
            WEFT_ADAPTER_API(WEFT_ENTRY)
#undef WEFT_ENTRY
        };
        return loaded = *library ? &api : nullptr;
    }();
    return found;
}

void EndAdapterRun(int32_t instance) {
    if (const AdapterApi* const api = loaded) api->RMEndRun(instance);
}

}  // namespace weft::maprun
