// Documents that a data handler tells piece by piece (formats/calls/data_handler.h): each piece becomes an object of
// the engine at once, and its text goes into the data of the card, which are the output stream of its adapter.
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

class ToldDocument {
  public:
    ToldDocument(ServiceTable& services, const TypeModel& model, const ObjectForm& form, Reports& reports,
                 QPIOBJ* stream);

    // False for what has no place.
    bool Start();
    bool End();
    bool StartElement(const ItemInformationRecord& about);
    bool EndElement(const ItemInformationRecord& about);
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
    class Declared : public DocumentEvents::Prefixes {
      public:
        std::u16string_view NameSpaceOf(std::u16string_view prefix) const override;
        std::vector<Binding> All() const override;
        std::map<std::u16string, std::u16string, std::less<>> nameSpaces;
    };

    static OwnName NameOf(const ItemInformationRecord& about);
    bool IsDate(uint16_t type) const;
    Extent Here() const { return {size_, size_}; }
    TextRun TakeText();

    QPIOBJ* const stream_;
    Encoding cardEncoding_;
    ItemEncodings encodings_;
    const CompiledMap& map_;
    CardStream data_;
    Reports& reports_;
    ObjectReader objects_;
    Declared declared_;

    State state_ = State::New;
    uint32_t size_ = 0;
    size_t depth_ = 0;
    bool isAttribute_ = false;  ///< one has begun and not ended
    uint32_t textBegin_ = 0;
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
