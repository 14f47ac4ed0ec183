#include "maprun/map_object.h"

#include <atomic>

#include "host/immortal.h"
#include "host/libraries.h"

namespace weft::maprun {

MapObjectCalls& PlatformCalls() {
    static MapObjectCalls calls = [] {
        static Immortal<Library> platform("platformapi");
        return MapObjectCalls{platform->Find<int32_t(void*, int32_t, int32_t, int32_t)>("qpiMapReportEvent"),
                              platform->Find<int32_t(void*)>("qpiMapStatusProcedure"),
                              platform->Find<int32_t(void*, int32_t, int32_t, int32_t*)>("qpiPropertyGetInteger"),
                              platform->Find<int32_t(void*, int32_t, int32_t, int32_t)>("qpiPropertySetInteger")};
    }();
    return calls;
}

void MapObject::NumberInstance() const {
    constexpr int32_t kInstance = 101;
    static std::atomic<int32_t> instances = 0;
    if (!object_) return;
    const MapObjectCalls& calls = PlatformCalls();
    if (!calls.getNumber || !calls.setNumber) return;
    int32_t number = 0;
    if (calls.getNumber(object_, kInstance, 0, &number) != 0 || number == 0)
        calls.setNumber(object_, kInstance, 0, ++instances);
}

}  // namespace weft::maprun
