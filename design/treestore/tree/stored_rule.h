// The rule of a component as Pool::Rules keeps it: its text, in which the names of types are references, so that it
// follows every renaming, and the code that the parser made of it, with types in place of names.

#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "design/treestore/tree/references.h"

namespace weft::treestore {

struct StoredRule {
    /// A reference stands in the text as four bytes: this mark, the record number of the type, low byte first, and how
    /// many names it stands for.
    static constexpr char kReference = '\x01';
    static constexpr size_t kReferenceSize = 4;

    std::string text;  ///< UTF-8
    /// False for a text that the parser rejected: it is kept as it was written, without references.
    bool isParsed = false;
    std::vector<uint8_t> code;

    static StoredRule Read(std::string_view bytes);
    /// Throws TreeRefusal when a length does not fit.
    std::string Pack() const;

    /// The text from `at` up to the next reference, or the reference that stands there.
    struct Piece {
        std::string_view plain;
        uint16_t type = 0;
        uint8_t levels = 0;  ///< above 0 for a reference
    };
    Piece PieceAt(size_t& at) const;
    static std::string Reference(uint16_t type, uint8_t levels);

    void MapTypes(const TypeMap& map);
    /// A whole rule whose names all resolved.
    bool IsComplete() const;
};

}  // namespace weft::treestore
