// Rules of debugged runs: Java gets the places of their code as numbers, and asks about these places. A run may end
// meanwhile on another thread, so that what was shown is kept as copies.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace weft {

class ShownRules {
  public:
    /// All of a rule's code; its length stands in the two bytes in front of it. `run` is whatever tells runs apart.
    static void Add(const void* run, const char* code);
    static void Forget(const void* run);
    /// The bytes that stood there, all in one rule; null when no run, or not this one, has shown them.
    static std::optional<std::string> CodeAt(uintptr_t start, size_t length, const void* run = nullptr);
};

}  // namespace weft
