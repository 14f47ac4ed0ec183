#include "java/studiolink/native.h"

#include "host/immortal.h"

namespace weft::studio {

std::mutex& DesignLock() {
    static Immortal<std::mutex> lock;
    return *lock;
}

}  // namespace weft::studio
