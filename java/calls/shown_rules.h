// Rules of debugged runs: Java gets the places of their code as numbers, and may ask about these places only.
#pragma once

namespace weft {

class ShownRules {
  public:
    /// All of a rule's code; its length stands in the two bytes in front of it. `run` is whatever tells runs apart.
    static void Add(const void* run, const char* code);
    static void Forget(const void* run);
    /// Whether all bytes from `start` to `end` belong to one rule that was shown.
    static bool Hold(const void* run, const unsigned char* start, const unsigned char* end);
};

}  // namespace weft
