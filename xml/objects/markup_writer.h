// The markup of an XML output card. The engine builds the card's objects and asks for the texts around each one.
//
// A start tag is always whole, its ">" included; an attribute takes that back, writes itself and closes the tag again.
// Lines break around elements, but never in mixed content, where that would be text.
//
// Objects may be dropped after all, when nothing stands in them: then everything is as it was before their start.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "formats/calls/service_table.h"
#include "formats/compiled_map_reader.h"
#include "xml/objects/tag_note.h"
#include "xml/objects/type_model.h"
#include "xml/parse/fragment_check.h"
#include "xml/parse/reports.h"
#include "xml/parse/texts.h"

namespace weft::xml {

/// The namespaces of a card, each with its prefix: "urn:a&a urn:b& " or "urn:a a&urn:b b". An empty prefix is the
/// default's.
class CardNameSpaces {
  public:
    CardNameSpaces() = default;
    explicit CardNameSpaces(std::string_view text);

    struct Entry {
        std::string nameSpace, prefix;
    };
    const std::vector<Entry>& Entries() const { return entries_; }
    /// Null for one that is not declared.
    const std::string* PrefixOf(std::string_view nameSpace) const;
    bool Has(std::string_view prefix) const;

  private:
    std::vector<Entry> entries_;
};

/// In what the libraries differ.
struct MarkupForm {
    bool declaresAlways = true;       ///< on the first element, whether or not it is in a namespace
    bool breaksBehindRoot = true;     ///< also when the card's own type is an element
    bool namesTellForm = false;       ///< a type has a namespace only where documents give it one
    bool anyNameHasTag = false;       ///< an element of any name is written with its own tags; else its content is
    bool inputGroupsHoldTag = false;  ///< the data of an input element with parts begin with its start tag
};

class MarkupWriter {
  public:
    MarkupWriter(const CompiledMap& map, const TypeModel::FactsOf& factsOf, const MarkupForm& form, CharsetCode native);

    /// Results below 0 mean that the object cannot be written.
    Result StartGroup(ServiceTable& services);
    Result EndGroup(ServiceTable& services);
    Result Item(ServiceTable& services);
    Result Syntax(ServiceTable& services);

  private:
    struct Binding {
        std::string prefix;
        std::string nameSpace;  ///< ="urn:p"
    };
    struct State {
        bool breaksBefore = false;          ///< a tag has opened whose line did not end
        bool hasDeclarations = false;       ///< an element around has the namespaces' declarations
        bool isInDeclaration = false;       ///< of XML
        bool declaresInstance = false;      ///< the open tag has the prefix "xsi"
        uint8_t attributeParts = 0;         ///< of the open attribute that were written
        uint32_t ownPrefixes = 0;           ///< that the open tag has for its attributes
        std::string_view elementNameSpace;  ///< of the open tag
        std::string_view plainNameSpace;    ///< of elements without a prefix
        std::vector<Binding> kept;          ///< that the open tag has for what was copied
    };
    struct Group {
        uint16_t type;
        State before;
        bool isMixed;
        bool isAttribute;  ///< its value is a part of it, behind its name when that is one too
        std::string end;   ///< of a tag that is not as its type has it
    };
    struct Renaming {
        std::string prefix, own;  ///< both with their colons, if they have any
    };
    struct Tags {
        std::string start, end;  ///< without line breaks
    };
    /// What stands where an exit's text goes.
    class Place;

    void SelectCard(ServiceTable& services);
    const TypeFacts& FactsOf(uint16_t type);
    const Tags& TagsOf(uint16_t type);
    /// Empty where a name has none.
    std::string PrefixOf(const TypeFacts& facts) const;
    std::string NameOf(const TypeFacts& facts) const;
    /// Of the element, with all of the card if so asked. `plain`: the namespace of names without a prefix, around and
    /// then in it.
    std::string Declarations(const TypeFacts& facts, bool all, std::string_view& plain) const;
    bool LosesNameSpace(const TypeFacts& attribute) const;
    std::string OwnPrefix();
    bool NamesType(const TypeFacts& attribute) const;
    void PrepareTypeName(std::string& declarations);
    std::string WithPrefixOfHere(std::string_view markup);
    std::string OutOfNameSpaceOfHere(std::string_view markup) const;
    bool IsMixedHere() const { return !groups_.empty() && groups_.back().isMixed; }

    Result WriteItem(ServiceTable& services);
    Result WriteAttributePart(ServiceTable& services, const TypeFacts& facts, Place& end);
    /// `isNil`: it says itself that it has no value.
    Result StartElement(const XmlExitCallBlock& call, bool breaksLine, Place& start, bool isNil = false);
    TagNote NoteOf(const XmlExitCallBlock& call) const;
    std::string PrefixHere(const std::string& prefix, const std::string& nameSpace, std::string& declarations);
    std::string PrefixOfAttribute(const std::string& prefix, const std::string& nameSpace, std::string& declarations);
    std::string KeptPrefixes(const TagNote& note);
    void LeaveNameSpace(const TypeFacts& facts, std::string& name, std::string& declarations);
    std::string KeptAttributes(const TagNote& note, bool isNil);
    std::string WithPrefixesOfHere(std::string_view names) const;
    Result StartAttribute(const XmlExitCallBlock& call, Place& start, Place& end);
    Result WriteValue(ServiceTable& services, const TypeFacts& facts, bool isAttribute);
    std::string Renamed(std::string_view value, const TypeFacts& facts, bool isAttribute, bool isCopied);
    enum class Escaping : uint8_t { None, Text, Attribute };
    const char* Encode(std::string_view value, Encoding& item, Escaping escaping, std::string& out);
    static Result Refuse(ServiceTable& services, const char* reason);
    bool IsWhole(std::string_view markup, Encoding& item, bool isAttribute);
    Result LearnEncoding(std::string_view value, Encoding& item);
    void Use(Encoding encoding);
    std::string Encoded(std::string_view text);

    const CompiledMap& map_;
    const TypeModel::FactsOf factsOf_;
    const MarkupForm form_;
    ItemEncodings items_;

    uint32_t card_ = UINT32_MAX;
    CardNameSpaces nameSpaces_;
    bool hasNameSpaces_ = true;
    bool keepsNameSpaces_ = false;  ///< as readers compare them; else names stand in whatever is around them
    Encoding encoding_{std::string("UTF-8")};
    State state_;
    std::vector<Group> groups_;
    std::optional<Encoding> named_;  ///< by the declaration that is being written
    FragmentCheck fragments_;
    std::string typePrefix_;           ///< with its colon, for the value of the open tag's xsi:type
    std::string ownEnd_;               ///< of the element that has begun last, when its tag is not as its type has it
    std::vector<Renaming> renamings_;  ///< of names in its values
    std::unordered_map<uint16_t, Tags> tags_;
    std::unordered_set<uint16_t> declaring_;  ///< types whose tags had the declarations
    std::unordered_map<uint16_t, TypeFacts> facts_;
};

}  // namespace weft::xml
