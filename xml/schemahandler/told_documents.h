// Documents that a data handler tells piece by piece (formats/calls/data_handler.h): each piece becomes an object of
// the engine at once. The data of the card, which are the output stream of its adapter, are the document as a file
// would have it, so that maps find the same in both; those of a plain tree are its texts, one behind the other.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "formats/calls/service_table.h"
#include "platform/platform.h"
#include "xml/objects/card_models.h"
#include "xml/objects/object_reader.h"

namespace weft::xml {

/// ItemInformationRecord::isAttribute of handlers that cannot tell: an attribute where no element has the name.
inline constexpr int32_t kElementOrAttribute = -1;

/// What prefixes stand for.
class ToldPrefixes : public DocumentEvents::Prefixes {
  public:
    struct Declaration {
        std::u16string prefix, nameSpace;
        bool isTold = false;  ///< by the handler; else a name needed it
    };
    std::u16string_view NameSpaceOf(std::u16string_view prefix) const override;
    std::vector<Binding> All() const override;
    const Declaration* Find(std::u16string_view prefix) const;

    std::vector<Declaration> declarations;  ///< from the outermost element to the innermost one
};

class ToldDocument {
  public:
    /// `hasMarkup`: see above.
    ToldDocument(ServiceTable& services, const TypeModel& model, const ObjectForm& form, Reports& reports,
                 QPIOBJ* stream, bool hasMarkup);

    // False for what has no place.
    bool Start();
    bool End();
    bool StartElement(const ItemInformationRecord& about);
    bool EndElement();
    bool AddText(const ItemInformationRecord& about, std::string_view bytes);

    /// Nothing more is taken.
    void Fail(const ParseFailure& failure);

    bool HasEnded() const { return state_ == State::Ended; }
    uint32_t Size() const { return size_; }

  private:
    enum class State : uint8_t { New, Open, Ended };
    /// What an attribute or element is called, as long as it is being told.
    struct OwnName {
        std::u16string local, nameSpace, prefix;
        Name View() const { return {local, nameSpace, prefix}; }
    };
    struct ToldAttribute {
        OwnName name;
        std::u16string value;
        bool isDeclaration = false;
    };
    struct OpenElement {
        bool isDeclaration = false;  ///< <?xml ... ?>
        std::string endTag;
        size_t declarations = 0;  ///< around it
    };

    static OwnName NameOf(const ItemInformationRecord& about);
    bool IsDate(uint16_t type) const;
    void Decode();
    std::u16string TakeValue();
    TextRun TakeText();
    void TellTag();
    std::u16string PrefixFor(const OwnName& name, bool isAttribute, size_t outerDeclarations);
    void CloseElement();
    Extent Lay(std::string_view bytes);

    QPIOBJ* const stream_;
    const bool hasMarkup_;
    Encoding cardEncoding_;
    ItemEncodings encodings_;
    const CompiledMap& map_;
    CardStream data_;
    Reports& reports_;
    ObjectReader objects_;
    ToldPrefixes prefixes_;

    State state_ = State::New;
    uint32_t size_ = 0;
    std::vector<OpenElement> open_;
    bool hasRoot_ = false;  ///< a document has one; a plain tree may be told in several parts

    // The element that began last waits for its attributes, with the text before it.
    bool hasTag_ = false;
    OwnName tag_;
    std::vector<ToldAttribute> attributes_;
    TextRun before_;
    bool isAttribute_ = false;  ///< the last of these has not ended

    // The text since the last tag, or of the open attribute. A character may come in two pieces.
    std::string bytes_;
    CharsetCode charset_{};
    std::u16string text_, taken_;
};

/// The handlers of the cards that are being read, and the documents that they tell.
class ToldDocuments {
  public:
    /// 0, or a code of the platform. The owner lives as long as the handler is used.
    int32_t SetHandler(const EXITPARAM& parameters, const DataHandler& handler,
                       std::shared_ptr<const void> owner = nullptr);
    void Forget(const ServiceTable& services);

    /// Lets the card's handler tell its document. False when there is none.
    bool Read(EXITPARAM& parameters, CardModels& models, const ObjectForm& form, Reports& reports);

    /// The document that is told with these parameters, if there is one. Handlers may hold on to old ones.
    ToldDocument* Of(const EXITPARAM* parameters);

  private:
    using CardKey = std::pair<const InstanceContext*, uint16_t>;
    struct Source {
        DataHandler handler;
        QPIOBJ* stream;
        std::shared_ptr<const void> owner;
    };

    std::mutex lock_;
    std::recursive_mutex reading_;  ///< one document at a time; a handler may run maps
    std::map<CardKey, Source> sources_;
    std::map<const EXITPARAM*, ToldDocument*> documents_;
};

ToldDocuments& TheDocuments();

}  // namespace weft::xml
