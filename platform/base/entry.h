// The frame of every exported function of the platform API: exceptions become result codes and the last error.
//
//   int qpiCardGetAdapterType(QPIOBJ* card, int* type) {
//       return WithObject<CQpiCard>(card, QPI_KIND_CARD, __func__, [&](CQpiCard& c) {
//           Require(type) = c.GetAdapterType();
//       });
//   }
//
// Refuse, Require and Count are for these functions only: what they throw gets the function's name in the frame.
// Members of classes throw a CQpiException with a name of their own (Fail).
#pragma once

#include <cxxabi.h>

#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>

#include "platform/objects.h"
#include "platform/results.h"

namespace weft::platform {

[[noreturn]] inline void Fail(int code, const char* function) {
    throw CQpiException(code, function);
}

struct Refusal {
    int code;
};

[[noreturn]] inline void Refuse(int code) {
    throw Refusal{code};
}

/// What a required pointer points to.
template <class T>
T& Require(T* pointer) {
    if (!pointer) Refuse(QPI_NULL_ARGUMENT);
    return *pointer;
}
inline void Require(const void* pointer) {
    if (!pointer) Refuse(QPI_NULL_ARGUMENT);
}

/// A size, count or position that a C caller gave.
inline uint32_t Count(int number) {
    if (number < 0) Refuse(QPI_INVALID_ARGUMENT);
    return static_cast<uint32_t>(number);
}

inline int Report(const CQpiException& exception) {
    QpiSetLastException(exception);
    return exception.GetRC();
}

/// Runs the body, which returns nothing (then the result is 0) or a result code of its own.
template <class Body>
int Enter(const char* function, Body&& body) {
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
            body();
            return QPI_SUCCESS;
        } else {
            return body();
        }
    } catch (const Refusal& refusal) {
        return Report(CQpiException(refusal.code, function));
    } catch (const CQpiException& exception) {
        return Report(exception);
    } catch (const std::bad_alloc&) {
        return Report(CQpiException(QPI_NO_MEMORY, function));
    } catch (const abi::__forced_unwind&) {
        throw;  // the thread ends
    } catch (...) {
        return Report(CQpiException(QPI_EXCEPTION, function));
    }
}

/// For functions that make an object: `make` gives a unique_ptr. The out handle is null when memory is short.
template <class Object, class Make>
int Create(Object** out, const char* function, Make&& make) {
    return Enter(function, [&] {
        Object*& made = Require(out);
        try {
            made = make().release();
        } catch (const std::bad_alloc&) {
            made = nullptr;
            throw;
        }
    });
}

/// The object behind a handle that a C caller gave, which must be of the given kind.
template <class Object>
Object& Checked(CQpiBase* handle, int kind) {
    if (int code = QpiCheckObjectValid(handle, kind)) Refuse(code);
    return static_cast<Object&>(*handle);
}

/// Takes over what belongs to a C caller, to destroy or keep it. Parts of other objects are refused.
template <class Object>
std::unique_ptr<Object> TakeOver(Object& object) {
    if (object.IsPart()) Refuse(QPI_ILLEGAL_CALL);
    return std::unique_ptr<Object>(&object);
}

/// For functions on a handle: the body gets the object, which is of the given kind.
template <class Object, class Body>
int WithObject(CQpiBase* handle, int kind, const char* function, Body&& body) {
    return Enter(function, [&] { return body(Checked<Object>(handle, kind)); });
}

}  // namespace weft::platform
