// What an XML card's types say, ready for matching a document against them. Made once for a card of a loaded map; never
// changes, so all runs of the map share it.
//
// The tree of types has layers that no document shows: a document's body, an element's complex type, its content, a
// sequence inside another one. An element is found through them, whether or not they are open yet: each node knows the
// names that can be reached through each of its parts.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "formats/compiled_map_reader.h"

namespace weft::xml {

enum class Role : uint8_t {
    None,  ///< matches nothing
    Element,
    Attribute,
    Text,
    Group,        ///< a layer that the document does not show
    Attributes,   ///< one around the attributes of an element
    Declaration,  ///< <?xml ... ?>
    DocumentType,
    Prolog,  ///< around these two
};

enum class PartOrder : uint8_t { Sequence, Choice, Any };

/// What an item is when it has to be there and has no value: the empty text, or xsi:nil where its type has no empty
/// text.
enum class WithoutValue : uint8_t { Empty, Nil, Impossible };

/// What a library reads out of its types.
struct TypeFacts {
    Role role = Role::None;
    PartOrder order = PartOrder::Sequence;
    std::string name;       ///< empty: an element or attribute of any name, taken with its markup
    std::string nameSpace;  ///< of an element of any name: those that it may be in, as XmlTypeInfo tells them
    bool isMixed = false;
    bool standsForParts = false;  ///< an abstract element: those below it may stand in its place
    bool isChosenByType = false;  ///< found only by the name that an xsi:type gives
    bool partsAreTypes = false;   ///< so are its parts
    WithoutValue withoutValue = WithoutValue::Empty;
    bool hasTag = false;       ///< an element that is written as one
    bool trimsBlanks = false;  ///< of a value; those around it mean nothing
    bool holdsNames = false;   ///< a value is a name that may be in a namespace, or a list of them
    uint8_t charset = 0;       ///< of an item's values, or of a declaration

    bool HoldsMarkup() const { return name.empty() && (role == Role::Element || role == Role::Attribute); }
};

struct TypeNode;

struct TypePart {
    const TypeNode* node = nullptr;
    uint32_t minimum = 0;
    uint32_t maximum = 0;  ///< 0 no limit
    bool isRestart = false;
};

using NameId = uint32_t;
inline constexpr NameId kUnknownName = 0, kAnyElement = 1, kAnyAttribute = 2, kTextName = 3, kDeclarationName = 4,
                        kDocumentTypeName = 5, kFirstName = 16;
/// An attribute never has the id of an element of its name.
inline constexpr NameId kAttributeBit = 0x80000000;
/// Nor has a type that an element chooses with xsi:type.
inline constexpr NameId kTypeBit = 0x40000000;

struct TypeNode {
    uint16_t type = 0;
    Role role = Role::None;
    PartOrder order = PartOrder::Sequence;
    bool isGroup = false;
    bool isMixed = false;
    bool standsForParts = false;
    bool isPartitioned = false;  ///< what the engine gets is the partition alone
    bool isChosenByType = false;
    bool partsAreTypes = false;
    bool mayBeEmpty = false;       ///< nothing has to stand in the document for it
    bool needsAttributes = false;  ///< one of them has to stand there
    bool takesAttributes = false;
    bool takesNothingElse = false;
    bool trimsBlanks = false;
    bool holdsNames = false;
    uint8_t charset = 0;  ///< of an item
    NameId name = kUnknownName;
    std::u16string nameSpace;
    std::u16string localName;
    std::vector<TypePart> parts;

    /// Through which part a name can be reached, ordered by name and part.
    struct Way {
        NameId name;
        uint16_t part;
        auto operator<=>(const Way&) const = default;
    };
    std::vector<Way> ways;
    std::span<const Way> WaysTo(NameId name) const;

    /// Matches are looked for inside it as if its parts stood in its place.
    bool IsLayer() const {
        return role == Role::Group || role == Role::Attributes || role == Role::Prolog || standsForParts;
    }
};

class TypeModel {
  public:
    using FactsOf = std::function<TypeFacts(const CompiledMap&, uint16_t type)>;
    struct Hash {
        using is_transparent = void;
        /// Names of one document differ in these, and every element asks.
        size_t operator()(std::u16string_view text) const {
            const size_t size = text.size();
            return size == 0 ? 0 : size ^ size_t { text[0] } << 5 ^ size_t { text[size / 2] } << 13 ^ size_t {
                text[size - 1]
            } << 21;
        }
    };

    TypeModel(const CompiledMap& map, uint16_t root, const FactsOf& factsOf);
    TypeModel(const TypeModel&) = delete;
    TypeModel& operator=(const TypeModel&) = delete;

    const TypeNode& Root() const { return *root_; }
    /// Whether names of types hold prefixes.
    bool HasPrefixes() const { return hasPrefixes_; }
    NameId Find(std::u16string_view local) const {
        const auto found = names_.find(local);
        return found == names_.end() ? kUnknownName : found->second;
    }

  private:
    const TypeNode* Node(uint16_t type);
    void AddParts(TypeNode& node);
    NameId Id(std::u16string_view local);
    NameId OwnName(const TypeNode& node) const;
    void FindWays();
    void FindEmptiness();
    void FindNeeds();

    const CompiledMap& map_;
    const FactsOf& factsOf_;
    std::unordered_map<uint16_t, std::unique_ptr<TypeNode>> nodes_;
    std::vector<TypeNode*> order_;
    std::unordered_map<std::u16string, NameId, Hash, std::equal_to<>> names_;
    bool hasPrefixes_ = false;
    const TypeNode* root_;
};

}  // namespace weft::xml
