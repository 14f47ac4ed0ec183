// No exception leaves an exported function.

#pragma once

#include <exception>
#include <new>

#include "engine/base/abort.h"
#include "formats/compiled_map_reader.h"

namespace weft::engine {

/// Runs `body`; what it throws becomes a run code for `fail`, whose answer is the result.
template <class Body, class Fail>
auto Guarded(Body&& body, Fail&& fail) -> decltype(body()) {
    try {
        return body();
    } catch (const MapLoadError& error) {
        return fail(error.Code());
    } catch (const RunAbort& abort) {
        return fail(abort.code);
    } catch (const std::bad_alloc&) {
        return fail(kMapNoMemory);
    } catch (const std::exception&) {
        return fail(kMapInternalError);
    }
}

/// For functions that answer with a run code.
template <class Body>
uint16_t CodeOf(Body&& body) {
    return Guarded([&]() -> uint16_t { return body(); }, [](RunCode code) -> uint16_t { return code; });
}

}  // namespace weft::engine
