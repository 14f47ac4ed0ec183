#include "engine/entry/handles.h"

#include "host/immortal.h"

namespace weft::engine {

HandleTable<OpenMap, MapContext>& Maps() {
    static Immortal<HandleTable<OpenMap, MapContext>> maps;
    return *maps;
}

HandleTable<Instance, InstanceContext>& Instances() {
    static Immortal<HandleTable<Instance, InstanceContext>> instances;
    return *instances;
}

}  // namespace weft::engine
