// The values that an item allows, made ready for being asked once for every item of the data.

#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "engine/values/text_compare.h"

namespace weft::engine {

class ValueList {
  public:
    ValueList(const Charset& set, Case mode) : set_(&set), mode_(mode) {}

    void Add(std::string_view coded);

    /// Whether the text is one of the values, which `pad` may follow any number of times.
    bool Has(TextState& state, std::string_view text, std::string_view pad) const;
    /// Length of the longest value that the text begins with, 0 when it begins with none.
    size_t Longest(TextState& state, std::string_view text) const;
    /// For messages: the value that has most of the text's beginning. Empty without values.
    std::string Nearest(std::string_view text) const;

  private:
    struct Hash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    /// The text as plain_ has it. Uses `folded` when letters have to change.
    std::string_view Key(std::string_view text, std::string& folded) const;
    bool HasPlain(std::string_view text) const;

    const Charset* set_;
    Case mode_;
    std::unordered_set<std::string, Hash, std::equal_to<>> plain_;  // values for which comparing bytes is enough
    std::vector<size_t> lengths_;                                   // of those, the longest first
    std::vector<SyntaxLiteral> others_;
};

}  // namespace weft::engine
