#include "maprun/map_object.h"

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

namespace {
constexpr int32_t kInstance = 101;  // the property
}

int32_t MapObject::Instance() const {
    int32_t number = 0;
    if (object_ && PlatformCalls().getNumber) PlatformCalls().getNumber(object_, kInstance, 0, &number);
    return number;
}

void MapObject::NumberInstance(int32_t number) const {
    if (object_ && PlatformCalls().setNumber && Instance() == 0)
        PlatformCalls().setNumber(object_, kInstance, 0, number);
}

}  // namespace weft::maprun
