// The Java classes of an adapter, named after its alias in the list of adapters: "com/example/queue" has its classes in
// the package com.example.queue.
#pragma once

#include <cstdint>
#include <string>

#include "java/calls/calls.h"

namespace weft::binding {

struct AdapterClasses {
    enum class Kind {
        Own,       ///< in the alias's package
        Ejb,       ///< "ejb:" and the name of a bean, which a host's classes drive
        Discovery  ///< a resource adapter of J2EE, as its discovery class; a host's classes drive it
    };

    AdapterClasses(JNIEnv* env, std::string alias);
    /// Of an adapter by its id.
    AdapterClasses(JNIEnv* env, uint16_t adapter);

    Kind kind = Kind::Own;
    std::string alias;  ///< without "ejb:"
    std::string settings, adapter, connection;
};

}  // namespace weft::binding
