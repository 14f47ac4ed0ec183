// The frame of every exported function of the platform API: exceptions become result codes and the last error.
//
//   int qpiCardGetAdapterType(QPIOBJ* card, int* type) {
//       return WithObject<CQpiCard>(card, QPI_KIND_CARD, __func__, [&](CQpiCard& c) {
//           Require(type, __func__) = c.GetAdapterType();
//       });
//   }
#pragma once

#include <cxxabi.h>

#include <new>
#include <type_traits>

#include "platform/objects.h"
#include "platform/results.h"

namespace weft::platform {

[[noreturn]] inline void Fail(int code, const char* function) {
    throw CQpiException(code, function);
}

/// What a required pointer points to.
template <typename T>
T& Require(T* pointer, const char* function) {
    if (!pointer) Fail(QPI_NULL_ARGUMENT, function);
    return *pointer;
}
inline void Require(const void* pointer, const char* function) {
    if (!pointer) Fail(QPI_NULL_ARGUMENT, function);
}

/// Runs the body, which returns nothing (then the result is 0) or a result code of its own.
template <typename Body>
int Enter(const char* function, Body&& body) {
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
            body();
            return QPI_SUCCESS;
        } else {
            return body();
        }
    } catch (const CQpiException& exception) {
        QpiSetLastException(exception);
        return exception.GetRC();
    } catch (const std::bad_alloc&) {
        QpiSetLastException(CQpiException(QPI_NO_MEMORY, function));
        return QPI_NO_MEMORY;
    } catch (const abi::__forced_unwind&) {
        throw;  // the thread ends
    } catch (...) {
        QpiSetLastException(CQpiException(QPI_EXCEPTION, function));
        return QPI_EXCEPTION;
    }
}

/// The same for functions on a handle: the body gets the object, which is of the given kind.
template <typename Object, typename Body>
int WithObject(CQpiBase* handle, int kind, const char* function, Body&& body) {
    return Enter(function, [&] {
        if (int code = QpiCheckObjectValid(handle, kind)) Fail(code, function);
        return body(static_cast<Object&>(*handle));
    });
}

}  // namespace weft::platform
