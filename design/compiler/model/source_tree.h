// A type tree as the compiler reads it from the store: records with texts of their own.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "design/treestore/text_buffers.h"
#include "design/treestore/treestore.h"
#include "formats/charsets.h"
#include "formats/record_ids.h"

namespace weft::compiler {

/// An initiator, terminator, release character, empty value or delimiter.
struct SyntaxObject {
    std::u16string text;  ///< of a variable one: what it is while its item has no value
    uint16_t item = 0;    ///< gives the value of a variable one
    bool isVariable = false;
    bool takesLast = false;  ///< of a variable one: the last value in the data counts
    bool ignoresCase = false;
    uint8_t language = 0;
    CharsetCode charset = 0;
    uint8_t emptyFlags = 0;
};

struct Delimiter {
    SyntaxObject syntax;
    uint8_t place = 0;  ///< 0 before, 1 between, 2 after the components
    bool isExplicit = false;
    uint16_t commentType = 0;
};

struct Component {
    std::u16string name, rule;
    uint16_t type = 0;  ///< 0 for a name that denotes none
    int32_t minimum = 0, maximum = 0;
    bool isIdentifier = false, recovers = false, isSized = false, includesSelf = false;
    bool byInitiator = false, byContent = false;
};

struct Restriction {
    std::u16string low, high;  ///< a single value has no high end
    bool excludesLow = false, excludesHigh = false;
};

/// Types are the store's numbers, from 1.
class SourceTree {
  public:
    enum class Handle { Owned, Borrowed };
    SourceTree(std::string file, TypeTreeHandle handle, Handle ownership = Handle::Owned);
    ~SourceTree();
    SourceTree(const SourceTree&) = delete;

    const std::string file;  ///< as this machine finds it
    const TypeTreeHandle handle;
    StructLanguageAttributes language{};

    /// The compiled map's type for each type of the tree; 0 for those that are not there yet.
    std::vector<TypeId> compiled;
    bool usesGetAndSet = false;  ///< a component rule compiled lately calls GETANDSET

    std::optional<StructTypeInfo> Info(uint16_t type) const;
    std::u16string Name(uint16_t type) const;
    std::u16string FullName(uint16_t type) const;  ///< from the type up to the root
    std::vector<uint16_t> Subtypes(uint16_t type) const;
    /// Types on the only way from the context to the named type, which is the last one; empty when there is no such
    /// way.
    std::vector<uint16_t> Route(uint16_t context, const std::u16string& name) const;

    /// All types of the name that can occur inside the context.
    std::vector<uint16_t> Inside(uint16_t context, const std::u16string& name) const;

    std::optional<SyntaxObject> Control(uint16_t type, ControlKind kind) const;
    std::optional<Delimiter> DelimiterOf(uint16_t group) const;
    std::vector<Component> Components(uint16_t group) const;
    std::vector<Restriction> Restrictions(uint16_t item) const;
    std::vector<uint8_t> ParsedRule(uint16_t group, size_t component) const;
    std::u16string TypeString(uint16_t type, uint16_t kind) const;

  private:
    const Handle ownership_;
};

}  // namespace weft::compiler
