// Finds the types that the names in a component's rule denote.

#pragma once

#include <string>
#include <vector>

#include "design/treestore/tree/tree.h"
#include "formats/rule_code.h"

namespace weft::treestore {

enum class NameError : uint8_t {
    None = 0,
    NoContext = 2,  ///< ":.:" with nothing behind it
    NoRoute = 3,    ///< not exactly one way leads there
    Unknown = 4,    ///< no component of that name
};

/// One part of a path, as it is written, and the type that it denotes.
struct NamedType {
    std::string name;
    uint16_t type;
};

class RuleNameResolver {
  public:
    /// The rule belongs to this component of the group, which "$" stands for. `position` counts from 0.
    RuleNameResolver(const Tree& tree, uint16_t group, size_t position)
        : tree_(tree), group_(group), position_(position) {}

    /// Rule code of the parser, with paths in one piece, becomes that of a tree. Goes on behind a name that denotes
    /// nothing, so that Names() tells all that do.
    std::vector<uint8_t> Resolve(ByteView parsed);

    const std::vector<NamedType>& Names() const { return names_; }

    struct Failure {
        NameError error = NameError::None;
        std::u16string path;        ///< the whole path as the parser gave it
        size_t begin = 0, end = 0;  ///< the part that denotes nothing
    };
    const Failure& FirstFailure() const { return failure_; }
    bool Ok() const { return failure_.error == NameError::None; }

  private:
    struct Part {
        size_t begin, end;
        char16_t relation;  ///< how it hangs on the part behind it; 0 for the last one
    };
    struct Found {
        NameError error = NameError::None;
        std::vector<uint16_t> types;  ///< from the context to the type itself
    };

    static std::vector<Part> Split(std::u16string_view path);
    std::vector<ObjectStep> ResolvePath(std::u16string_view path);
    Found FindPart(std::string_view name, char16_t relation, std::optional<uint16_t> context, bool atAnyDepth) const;
    Found FindFirst(std::string_view name) const;
    std::optional<uint16_t> FindWithin(uint16_t context, std::string_view name) const;
    std::optional<uint16_t> FindComponentAnywhere(std::u16string_view path) const;
    std::vector<uint16_t> TypesInside(uint16_t type) const;
    void Fail(NameError error, std::u16string_view path, size_t begin, size_t end);

    const Tree& tree_;
    uint16_t group_;
    size_t position_;
    std::vector<NamedType> names_;
    Failure failure_;
};

}  // namespace weft::treestore
