// What the run library calls of the platform API and of the resource manager. Both are loaded when the first card or
// rule needs an adapter: a run without one starts faster.

#pragma once

#include "platform/api.h"
#include "platform/cards.h"
#include "platform/maps.h"
#include "platform/properties.h"
#include "platform/streams.h"
#include "resources/resourcehub.h"

namespace weft::maprun {

#define WEFT_ADAPTER_API(ENTRY)          \
    ENTRY(qpiMapCreateAllObjects)        \
    ENTRY(qpiMapUnload)                  \
    ENTRY(qpiMapGetInputCardObject)      \
    ENTRY(qpiMapGetOutputCardObject)     \
    ENTRY(qpiMapAttachCard)              \
    ENTRY(qpiMapDetachCard)              \
    ENTRY(qpiCardGetAdapterObject)       \
    ENTRY(qpiPropertySetInteger)         \
    ENTRY(qpiPropertySetText)            \
    ENTRY(qpiPropertyAttachExternalText) \
    ENTRY(qpiPropertySetPtr)             \
    ENTRY(qpiPropertyGetInteger)         \
    ENTRY(qpiPropertyGetText)            \
    ENTRY(qpiPropertyGetObject)          \
    ENTRY(qpiStreamWrite)                \
    ENTRY(qpiStreamSeek)                 \
    ENTRY(qpiStreamRead)                 \
    ENTRY(qpiStreamGetSize)              \
    ENTRY(qpiStreamSetSize)              \
    ENTRY(qpiStreamToFile)               \
    ENTRY(qpiSetVRXINI)                  \
    ENTRY(InitTable)                     \
    ENTRY(DestroyTable)                  \
    ENTRY(RMSetCallbacks)                \
    ENTRY(RMInitTriggers)                \
    ENTRY(RMPauseTrigger)                \
    ENTRY(RMContinueTrigger)             \
    ENTRY(RMGetResource)                 \
    ENTRY(RMPutResource)                 \
    ENTRY(RMEndRun)                      \
    ENTRY(RMGetLastError)

struct AdapterApi {
#define WEFT_ENTRY(name) decltype(&::name) name;
    WEFT_ADAPTER_API(WEFT_ENTRY)
#undef WEFT_ENTRY
};

/// Null when the resource manager is not installed.
const AdapterApi* FindAdapterApi();
/// A map has ended, with all those that it called.
void EndAdapterRun(int32_t instance);

}  // namespace weft::maprun
