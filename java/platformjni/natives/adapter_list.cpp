// Natives of MAdapterList and MAdapterDetail.

#include <vector>

#include "com_korvane_skyloom_vrx_vrxpi_MAdapterDetail.h"
#include "com_korvane_skyloom_vrx_vrxpi_MAdapterList.h"
#include "formats/adapters.h"
#include "java/platformjni/natives/native.h"

using namespace weft;
using namespace weft::binding;

namespace {

/// The adapter at a place of the list, which never changes while the process runs.
uint16_t AdapterAt(jint index) {
    const std::vector<uint16_t> all = GetAdptValues();
    if (index < 0 || static_cast<size_t>(index) >= all.size()) Refuse(QPI_INVALID_ARGUMENT);
    return all[static_cast<size_t>(index)];
}

}  // namespace

/// The list is always ready; where its file lies is known.
STATIC_NATIVE(jint, MAdapterList_initList, jstring) {
    constexpr jint kReady = 1;
    return kReady;
}

STATIC_NATIVE(jint, MAdapterList_getNumAdapters) {
    return InNative(env, [] { return jint(GetAdptValues().size()); });
}

STATIC_NATIVE(void, MAdapterList_freeList) {}

STATIC_NATIVE(jint, MAdapterDetail_getIOType, jint index) {
    return InNative(env, [&] { return jint(AdapterAt(index)); });
}

STATIC_NATIVE(jboolean, MAdapterDetail_getBoolean, jint index, jint property) {
    constexpr jint kIsTrigger = 99;
    return InNative(env, [&]() -> jboolean {
        if (property == kIsTrigger) return AdptTestCondition(AdapterAt(index), AdapterAbility::StartsRuns);
        return AdptTestConditionByNumber(AdapterAt(index), property);
    });
}

STATIC_NATIVE(jint, MAdapterDetail_getInteger, jint index, jint property) {
    return InNative(env, [&] { return jint(AdptGetFlagsByNumber(AdapterAt(index), property)); });
}

STATIC_NATIVE(jstring, MAdapterDetail_getString, jint index, jint number) {
    return InNative(env, [&] { return GiveText(env, GetAdptStringByNumber(AdapterAt(index), number)); });
}
