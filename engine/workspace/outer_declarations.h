// What the elements of a document declare for those inside them: xmlns="urn:a", xmlns:p="urn:p". An element that leaves
// its document takes along what it uses of that.

#pragma once

#include <cstdint>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/workspace/card_data.h"
#include "formats/charsets.h"

namespace weft::engine {

class OuterDeclarations {
  public:
    /// Reads the whole document: `size` bytes.
    OuterDeclarations(CardData& data, uint32_t size);
    OuterDeclarations(const OuterDeclarations&) = delete;

    CharsetCode DocumentSet() const { return set_; }
    /// `markup`: the element whose start tag begins at `begin`, in UTF-8.
    std::string AddedTo(std::string markup, uint32_t begin) const;

  private:
    /// One that declares something and has other elements in it.
    struct Element {
        uint32_t begin, end;
        uint32_t around;  ///< the next one outwards, from 1; 0: none
        const std::string* declarations;
    };
    CharsetCode set_;
    std::vector<Element> elements_;          ///< in their order
    std::unordered_set<std::string> texts_;  ///< many have the same
};

}  // namespace weft::engine
