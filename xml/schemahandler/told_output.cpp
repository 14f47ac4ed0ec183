#include "xml/schemahandler/told_output.h"

#include <algorithm>
#include <iterator>
#include <mutex>

#include "formats/compiled_map_reader.h"
#include "formats/xml_constructs.h"
#include "host/texts.h"
#include "platform/cards.h"
#include "platform/maps.h"
#include "platform/platform.h"
#include "xml/objects/markup_writer.h"
#include "xml/parse/texts.h"

namespace weft::xml {
namespace {

/// The engine tells everything it has built; the handler gets what shows in a document, with prefixes and declarations.
class Teller {
  public:
    Teller(ServiceTable& services, EXITPARAM& parameters, const DataHandler& handler, HandlerKind kind, bool wantsUtf16)
        : to_(handler),
          nameSpaces_(Namespaces(services)),
          encodings_(static_cast<CharsetCode>(services.wNativeCharset)),
          isNative_(kind == HandlerKind::Native),
          wantsUtf16_(isNative_ && wantsUtf16) {
        from_ = {
            .instance = services.instance,
            .parameters = &parameters,
            .handler = this,
            .startDocument = Forward<&DataHandler::startDocument>,
            .endDocument = ForwardEnd<&DataHandler::endDocument>,
            .startProlog = Forward<&DataHandler::startProlog>,
            .endProlog = ForwardEnd<&DataHandler::endProlog>,
            .startElement = [](DataHandler* record,
                               ItemInformationRecord* about) { return Of(record).StartElement(*record, *about); },
            .endElement = [](DataHandler* record,
                             ItemInformationRecord* about) { return Of(record).EndElement(*record, *about); },
            .docCharacters =
                [](DataHandler* record, ItemInformationRecord* about, const void* bytes, int32_t length, int32_t flag) {
                    return Of(record).AddText(*record, *about,
                                              {static_cast<const char*>(bytes), static_cast<size_t>(length)}, flag);
                },
        };
    }
    Teller(const Teller&) = delete;

    DataHandler& Record() { return from_; }

  private:
    static CardNameSpaces Namespaces(const ServiceTable& services) {
        const auto& map = *static_cast<const CompiledMap*>(services.lpMap);
        return CardNameSpaces(map.Text(Pool::XmlTexts, map.Cards()[services.wCard].xmlNamespaces));
    }
    static Teller& Of(DataHandler* record) { return *static_cast<Teller*>(record->handler); }

    /// The handler finds what is its own in the record meanwhile.
    template <class Function, class... Arguments>
    int32_t Call(Function function, DataHandler& record, Arguments... arguments) {
        if (!function) return 0;
        record.handler = to_.handler;
        int32_t result = 0;
        if constexpr (std::is_void_v<decltype(function(&record, arguments...))>) {
            function(&record, arguments...);
        } else {
            result = function(&record, arguments...);
        }
        record.handler = this;
        return result;
    }
    template <auto Function>
    static int32_t Forward(DataHandler* record, ItemInformationRecord* about) {
        Teller& teller = Of(record);
        return teller.Call(teller.to_.*Function, *record, about);
    }
    template <auto Function>
    static void ForwardEnd(DataHandler* record, ItemInformationRecord* about) {
        Forward<Function>(record, about);
    }

    static bool Shows(int32_t kind) {
        constexpr int32_t kShown[] = {0, 1, 2, 3, 4, 14, 38, 39, 40, 258, 259, 260, 270, 294, 295, 296};
        return std::ranges::find(kShown, kind) != std::end(kShown);
    }
    static bool IsElement(const ItemInformationRecord& about) {
        return about.kind == static_cast<int32_t>(XmlClass::Element) ||
               about.kind == static_cast<int32_t>(SchemaKind::Element);
    }

    void AddPrefix(ItemInformationRecord& about) {
        const std::string* prefix = about.typeUri ? nameSpaces_.PrefixOf(about.typeUri) : nullptr;
        CopyText(about.typePrefix, sizeof about.typePrefix, prefix ? *prefix : std::string());
    }

    int32_t StartElement(DataHandler& record, ItemInformationRecord& about) {
        if (!Shows(about.kind)) return 1;
        AddPrefix(about);
        const int32_t result = Call(to_.startElement, record, &about);
        if (isNative_ && IsElement(about) && about.typePrefix[0] != '\0' && declaring_ == 0) {
            declaring_ = about.object;
            Declare(record, about);
        }
        return result;
    }

    /// The namespaces of the card, as attributes of its first element with a prefix.
    void Declare(DataHandler& record, const ItemInformationRecord& element) {
        constexpr int32_t kDeclaration = 2;
        for (const CardNameSpaces::Entry& entry : nameSpaces_.Entries()) {
            ItemInformationRecord about{.isAttribute = kDeclaration,
                                        .dataType = ITEM_TEXT,
                                        .iteration = 1,
                                        .level = element.level + 1,
                                        .codePage = element.codePage,
                                        .typeName = entry.prefix.c_str()};
            const std::u16string nameSpace = ToUtf16(entry.nameSpace);
            Call(to_.startElement, record, &about);
            Call(to_.docCharacters, record, &about, static_cast<const void*>(nameSpace.data()),
                 static_cast<int32_t>(nameSpace.size() * sizeof(char16_t)), 0);
            Call(to_.endElement, record, &about);
        }
    }

    int32_t EndElement(DataHandler& record, ItemInformationRecord& about) {
        if (!Shows(about.kind)) return 1;
        AddPrefix(about);
        if (IsElement(about) && declaring_ == about.object) declaring_ = 0;
        return Call(to_.endElement, record, &about);
    }

    int32_t AddText(DataHandler& record, ItemInformationRecord& about, std::string_view bytes, int32_t flag) {
        AddPrefix(about);
        if (wantsUtf16_ && !bytes.empty()) {
            text_.clear();
            encodings_.Of(static_cast<CharsetCode>(about.codePage)).Decode(bytes, text_);
            bytes = {reinterpret_cast<const char*>(text_.data()), text_.size() * sizeof(char16_t)};
        }
        return Call(to_.docCharacters, record, &about, static_cast<const void*>(bytes.data()),
                    static_cast<int32_t>(bytes.size()), flag);
    }

    const DataHandler& to_;
    const CardNameSpaces nameSpaces_;
    ItemEncodings encodings_;
    const bool isNative_;
    const bool wantsUtf16_;
    DataHandler from_{};
    uint32_t declaring_ = 0;  ///< the element that has the declarations
    std::u16string text_;
};

}  // namespace

int32_t TellOutput(EXITPARAM& parameters, const DataHandler& handler, HandlerKind kind) {
    static std::recursive_mutex alone;  // a handler may run maps
    if (!parameters.lpInternal || !parameters.lpMapHandle) return QPI_INVALID_ARGUMENT;
    ServiceTable& services = *parameters.lpInternal;
    QPIOBJ* card = nullptr;
    int options = 0;
    int32_t result =
        qpiMapGetOutputCardObject(static_cast<QPIOBJ*>(parameters.lpMapHandle), parameters.wCardNum + 1, &card);
    if (result >= 0) result = qpiPropertyGetInteger(card, QPI_CARD_IS_XDS_ENABLED, 0, &options);
    if (result < 0) return result;
    constexpr int kWantsUtf16 = 0x10;
    const std::lock_guard lock(alone);
    Teller teller(services, parameters, handler, kind, (options & kWantsUtf16) != 0);
    return services.walkOutput(&services, &teller.Record()) ? static_cast<int32_t>(QPI_SUCCESS)
                                                            : static_cast<int32_t>(QPI_FUNCTION_FAILED);
}

}  // namespace weft::xml
