// What the configuration records of adapters with objects of the platform API have in common.

#pragma once

#include <new>

#include "platform/objects.h"
#include "platform/results.h"

namespace weft {

/// Makes an adapter or a connection for its caller in C, whom no exception may reach.
template <class Make>
int CreateObject(QPIOBJ** object, Make&& make) {
    if (!object) return QPI_NULL_ARGUMENT;
    try {
        *object = make();
        return QPI_SUCCESS;
    } catch (const CQpiException& exception) {
        return exception.GetRC();
    } catch (const std::bad_alloc&) {
        return QPI_NO_MEMORY;
    } catch (...) {
        return QPI_EXCEPTION;
    }
}

/// For libraries that need no start and no end.
inline int DoNothing() {
    return QPI_SUCCESS;
}

}  // namespace weft
