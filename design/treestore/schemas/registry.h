// The schema registry: an object of Java that turns XML schemas into type trees. It builds ordinary trees, or keeps a
// tree itself and answers every question about it; such a tree has a handle below 598.
//
//     uint16_t count = AskRegistry([&](JavaFrame& java, jobject registry) {
//         return java.Call<jint>(registry, "GetTypeCount", "(I)I", tree);
//     });

#pragma once

#include <type_traits>
#include <utility>

#include "java/calls/java_machine.h"

namespace weft::treestore {

/// Made when it is first asked for, and kept as long as the process. Throws JavaError when it cannot be had.
jobject SchemaRegistry(JavaFrame& java);

/// Whether it was made: before that it keeps no tree.
bool HasSchemaRegistry();

/// Empty when this machine has no Java, no registry, or the call throws.
template <class Work>
auto AskRegistry(Work&& work) -> std::invoke_result_t<Work, JavaFrame&, jobject> {
    try {
        if (const JavaEntry entry = EnterJava()) {
            JavaFrame java(entry.env, entry.findClass);
            return work(java, SchemaRegistry(java));
        }
    } catch (const JavaError&) {
        // The registry's own error codes tell more, if there is a tree to ask them for.
    }
    return {};
}

/// The same for trees that are said to be open, without starting Java where none can be.
template <class Work>
auto AskKeptTree(Work&& work) -> std::invoke_result_t<Work, JavaFrame&, jobject> {
    if (!HasSchemaRegistry()) return {};
    return AskRegistry(std::forward<Work>(work));
}

}  // namespace weft::treestore
