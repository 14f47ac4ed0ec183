/*
 * Finds the platform API's functions once for the process and uses them to pass a run's instance
 * number, restarts and card errors to its map object. Each method does nothing, or answers 0, when
 * there is no object or a function it needs was not found.
 */
#include "maprun/map_object.h"

#include "host/immortal.h"
#include "host/libraries.h"

namespace weft::maprun {

MapObjectCalls& PlatformCalls() {
    static MapObjectCalls calls = [] {
        static Immortal<Library> platform("platformapi");
        // The order must be that of the fields in MapObjectCalls. Some neighbours share a type,
        // such as getInput and getOutput, so the compiler would accept a swap.
        return MapObjectCalls{platform->Find<int32_t(void*, int32_t, int32_t, int32_t)>("qpiMapReportEvent"),
                              platform->Find<int32_t(void*)>("qpiMapStatusProcedure"),
                              platform->Find<int32_t(void*, int32_t, int32_t, int32_t*)>("qpiPropertyGetInteger"),
                              platform->Find<int32_t(void*, int32_t, int32_t, int32_t)>("qpiPropertySetInteger"),
                              platform->Find<int32_t(void*, int32_t, void**)>("qpiMapGetInputCardObject"),
                              platform->Find<int32_t(void*, int32_t, void**)>("qpiMapGetOutputCardObject"),
                              platform->Find<int32_t(void*, int32_t, const char*)>("qpiObjectSetError"),
                              platform->Find<int32_t(void*)>("qpiMapIsAborted")};
    }();
    return calls;
}

namespace {
constexpr int32_t kInstance = 101, kBurstRestart = 149;  // the properties
}

int32_t MapObject::Instance() const {
    int32_t number = 0;
    if (object_ && PlatformCalls().getNumber) PlatformCalls().getNumber(object_, kInstance, 0, &number);
    return number;
}

void MapObject::NumberInstance(int32_t number) const {
    // Without getNumber, Instance() answers 0 too, and the number is then set without knowing of
    // an earlier one.
    if (object_ && PlatformCalls().setNumber && Instance() == 0)
        PlatformCalls().setNumber(object_, kInstance, 0, number);
}

void MapObject::TellRestart(bool restarts) const {
    constexpr int32_t kFailedBurst = -1, kAsSet = 1;
    if (object_ && PlatformCalls().setNumber)
        PlatformCalls().setNumber(object_, kBurstRestart, 0, restarts ? kFailedBurst : kAsSet);
}

void MapObject::TellError(bool input, uint16_t card, int32_t code, const std::string& text) const {
    const MapObjectCalls& calls = PlatformCalls();
    const auto get = input ? calls.getInput : calls.getOutput;
    void* object = nullptr;
    // The card's object has to be fetched first; an answer other than 0 means there is none to
    // tell.
    if (object_ && get && calls.setError && get(object_, card, &object) == 0)
        calls.setError(object, code, text.c_str());
}

}  // namespace weft::maprun
