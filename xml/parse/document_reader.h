// Parses the document of a card and tells where each part of it lies in the card's data.
//
//     DocumentReader reader({.location = "orders.xsd", .mapPath = "/maps/orders.qmc"});   // once for many documents
//     CardStream stream(services, start);
//     reader.Read(stream, events, reports);
//
// Schemas are read with the first document that needs them and kept with the reader.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "xml/parse/card_stream.h"
#include "xml/parse/extent.h"
#include "xml/parse/reports.h"
#include "xml/parse/texts.h"

namespace weft::xml {

enum class Verification : uint8_t {
    Schema,  ///< against the card's schema; without one, against what the document finds in the map's folder
    Dtd,
    WellFormed,  ///< neither
};

/// Which values the types of a schema take.
enum class ValueRules : uint8_t {
    Schema,   ///< as XML Schema has it
    Classic,  ///< doubles have no exponent, and a union keeps its blanks unless each of its members drops them
};

struct ParseSettings {
    Verification verification = Verification::Schema;
    std::string location;  ///< of the schema or DTD, as the card or its type names it; see SchemaLocation
    std::string mapPath;   ///< its folder is where relative locations begin

    ValueRules values = ValueRules::Schema;
    bool readsPlainly = true;  ///< what neither a schema nor a DTD describes is read the short way

    bool operator==(const ParseSettings&) const = default;
};

struct Name {
    std::u16string_view local, nameSpace, prefix;

    bool IsSameAs(const Name& other) const { return local == other.local && nameSpace == other.nameSpace; }
    /// Of an attribute that says what a prefix stands for.
    bool IsDeclaration() const { return prefix == u"xmlns" || (prefix.empty() && local == u"xmlns"); }
    std::u16string_view DeclaredPrefix() const { return prefix.empty() ? prefix : local; }
};

inline constexpr std::u16string_view kInstanceNameSpace = u"http://www.w3.org/2001/XMLSchema-instance";

struct Attribute {
    Name name;
    std::u16string_view value;
    Extent whole, valueExtent;  ///< both empty, at the end of the tag, when the schema or DTD supplied it
    bool isGiven = true;

    bool IsNil() const { return name.local == u"nil" && name.nameSpace == kInstanceNameSpace; }
    bool IsType() const { return name.local == u"type" && name.nameSpace == kInstanceNameSpace; }
    bool IsTrue() const { return value.find(u"true") != value.npos || value.find(u'1') != value.npos; }
};

struct StartTag {
    Name name;
    std::span<const Attribute> attributes;
    Extent tag;
    Extent attributeArea;  ///< from the first attribute to the last; empty without any
};

/// All text between two tags as one; its extent may hold references, comments and the like.
struct TextRun {
    enum class Place : uint8_t {
        Text,  ///< `text` is all of it
        Both,  ///< ... and the card has the same there, in ASCII
        Card,  ///< only the card has all of it, as it is large: `text` is its beginning, which is not blank
    };
    std::u16string_view text;
    Extent extent;
    Place place = Place::Text;
};
inline constexpr size_t kLargeText = 1 << 20;

/// What is found, in the order of the document. Views live until the call returns. An exception ends the parse.
class DocumentEvents {
  public:
    virtual ~DocumentEvents() = default;
    virtual void StartDocument(uint32_t begin) = 0;
    /// Version, encoding and standalone as far as they are given.
    virtual void Declaration(std::span<const Attribute> attributes, Extent extent) = 0;
    virtual void DocumentType(Extent extent) = 0;
    virtual void StartElement(const StartTag& tag, const TextRun& before) = 0;
    virtual void EndElement(Extent tag, const TextRun& before) = 0;
    virtual void EndDocument(uint32_t end) = 0;

    /// An error that does not end the parse lies in the innermost open element; `fault` is a SERVICE_FAULT_... Whether
    /// it may be passed over with a part of the card.
    virtual bool PassesOver(uint8_t fault) = 0;
    /// What prefixes stand for at the start tag that is told, its own declarations included. Set for the length of a
    /// parse.
    class Prefixes {
      public:
        virtual ~Prefixes() = default;
        virtual std::u16string_view NameSpaceOf(std::u16string_view prefix) const = 0;
        struct Binding {
            std::u16string prefix, nameSpace;
        };
        virtual std::vector<Binding> All() const = 0;
        /// Whether the document declares entities; markup that goes elsewhere has to stand without them.
        virtual bool HasEntities() const { return false; }
        virtual void ExpandEntities(std::u16string&) const {}
    };
    const Prefixes* prefixes = nullptr;
};

class DocumentReader {
  public:
    explicit DocumentReader(const ParseSettings& settings);
    ~DocumentReader();

    const ParseSettings& Settings() const;
    /// `readsBehind`: comments and the like behind the root element belong to the document.
    void Read(CardStream& stream, bool readsBehind, DocumentEvents& events, Reports& reports);
    /// Of the document that is being read; known with its first event.
    Encoding& DocumentEncoding();

  private:
    class Handler;
    std::unique_ptr<Handler> handler_;
};

}  // namespace weft::xml
