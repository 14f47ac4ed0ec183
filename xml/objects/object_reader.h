// Turns the parts of a document into objects of the engine, as the types of its card say.
//
//     ObjectReader objects(services, model, form, reader.DocumentEncoding(), stream, reports);
//     reader.Read(stream, true, objects, reports);
//
// An item that is in the card just as the engine is to see it is handed over by its place; whatever reads otherwise
// there (references, other encodings, comments in a text) by its value.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "formats/calls/service_table.h"
#include "xml/objects/matcher.h"
#include "xml/parse/document_reader.h"

namespace weft::xml {

/// Is told what the reader looks for, and every object. For the run log.
class ObjectWatcher {
  public:
    virtual ~ObjectWatcher() = default;
    virtual void Comment(std::string_view text) = 0;
    virtual void Object(const TypeNode& node, const TypeNode* around, size_t level, Extent extent) = 0;
};

/// In what the libraries differ.
struct ObjectForm {
    Matcher::Rules matching;
    ValueRules values = ValueRules::Schema;
    /// An element with parts begins at its "<"; else at its attributes, or behind its start tag without any.
    bool groupsBeginAtTag = false;
    /// What a document says besides the card's types is kept with the objects: see TagNote.
    bool keepsNotes = false;
};

class ObjectReader : public DocumentEvents {
  public:
    ObjectReader(ServiceTable& services, const TypeModel& model, const ObjectForm& form, Encoding& documentEncoding,
                 CardStream& stream, Reports& reports, ObjectWatcher* watcher = nullptr);

    /// Where the document ends in the card; 0 when it did not come that far.
    uint32_t End() const { return end_; }

    // For documents that are told piece by piece.
    /// Whether an element has a type here.
    bool Takes(const Name& element);
    /// Whether the declaration of the document is called so here, and may come now.
    bool TakesDeclaration(std::u16string_view name);
    /// The same for an attribute of the element that was asked for last and is yet to begin. `namesType`: so does an
    /// xsi:type of it.
    bool TakesAttribute(const Name& attribute, bool namesType);
    /// Whether what may be an element or an attribute of that element is an attribute.
    bool IsRatherAttribute(const Name& name);
    /// An attribute that comes behind parts of its element. False without a type for it.
    bool AddLateAttribute(const Attribute& attribute);
    uint16_t CurrentType() const { return matcher_.Open().Top().node->type; }

    void StartDocument(uint32_t begin) override;
    void Declaration(std::span<const Attribute> attributes, Extent extent) override;
    void DocumentType(Extent extent) override;
    void StartElement(const StartTag& tag, const TextRun& before) override;
    void EndElement(Extent tag, const TextRun& before) override;
    void EndDocument(uint32_t end) override;
    bool PassesOver(uint8_t fault) override;

  private:
    /// Elements that are not looked into: how many are open, the outermost one included.
    enum class Skipping : uint8_t { Nothing, Markup, Unknown };

    OpenNodes& Open() { return matcher_.Open(); }

    // Objects.
    void Enter(const Match& match, uint32_t begin, size_t without = 0);
    [[noreturn]] void RefuseType(uint16_t type);
    void Begin(OpenNode& node);
    void Close(uint32_t end);
    void CloseTo(size_t size);
    void AddItem(OpenNode& item, std::u16string_view value, Extent extent);
    void AddItem(OpenNode& item, const TextRun& text, Extent extent);
    void HandOver(OpenNode& item, std::string_view value, Extent extent, bool isThere);
    void AddMarkup(OpenNode& item, Extent extent);
    void RebuildStart(const StartTag& tag);
    void RebuildEnd(const TextRun& before);
    void KeepOuterPrefixes(const StartTag& tag);
    void KeepPrefixes(OpenNode& item, std::u16string_view value, bool holdsNames);
    void KeepAttribute(const Attribute& attribute);
    OpenNode& Element();

    // Parts of a document.
    bool EnterElement(const StartTag& tag, const TextRun& before);
    NameId IdOf(std::u16string_view elementName);
    NameId IdWithPrefix(const Name& name);
    bool IsNamed(const TypeNode& node, const Name& name);
    const Match& FindElement(const Name& name);
    const Match* FindAttribute(const Name& name);
    /// Without an end of what is open.
    bool FitsHere(const Attribute& attribute);
    bool HasAttribute(const TypeNode& element, const Name& name);
    void EnterChosenType(const StartTag& tag, uint32_t begin);
    void TakeAttributes(const StartTag& tag, uint32_t begin);
    void TakeAttribute(const Attribute& attribute, const StartTag& tag);
    static std::u16string PrefixOf(const Name& attribute);
    void AddParts(const Attribute& attribute, bool isKnown);
    bool KeepsBlanks(const Match* next) const;
    /// Before an element: the text may belong to a place right in front of it.
    bool PlaceText(const TextRun& text, const Match* next);
    void AddText(uint16_t part, const TextRun& text);
    void AddMissingText(uint32_t at);

    template <class... Pieces>
    void Comment(const Pieces&... pieces);
    void TellSearch(const Name& name, const Match& match);
    void TellText(const TextRun& text);
    void Refuse(int16_t code, std::string text, std::string plain, bool isLack = true);
    void RefuseElement(const Name& name);

    ServiceTable& services_;
    const TypeModel& model_;
    const ObjectForm form_;
    Encoding& documentEncoding_;
    CardStream& stream_;
    Reports& reports_;
    ObjectWatcher* watcher_;
    Matcher matcher_;
    ItemEncodings encodings_;

    uint32_t last_ = 0;   ///< behind what was taken last
    bool isNil_ = false;  ///< the innermost element says that it has no content, whatever its type requires
    Skipping skipping_ = Skipping::Nothing;
    uint32_t skipped_ = 0;
    uint32_t elements_ = 0;
    const TypeNode* awaited_ = nullptr;  ///< of the element that was asked for last; null: taken with its markup
    uint32_t end_ = 0;
    std::string value_;
    std::u16string decoded_, qualified_;
    std::u16string rebuilt_;  ///< markup of the element of any name that is open and came out of an entity
    std::vector<std::u16string> rebuiltNames_;
    std::vector<std::u16string> elementNames_;      ///< of those that are open, for the run log
    std::vector<Prefixes::Binding> outerPrefixes_;  ///< of the element of any name that is open

    struct KnownName {
        const char16_t* text = nullptr;
        size_t hash = 0;
        NameId id = kUnknownName;
    };
    std::array<KnownName, 64> knownNames_;
};

}  // namespace weft::xml
