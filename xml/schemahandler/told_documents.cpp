#include "xml/schemahandler/told_documents.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "host/immortal.h"
#include "host/texts.h"
#include "platform/cards.h"
#include "platform/maps.h"

namespace weft::xml {
namespace {

std::u16string TextOf(const char* text) {
    return text ? ToUtf16(text) : std::u16string();
}

bool HoldsText(const ItemInformationRecord& about) {
    return (about.dataType >= 2 && about.dataType <= 5) || (about.dataType >= 8 && about.dataType <= 11);
}

void DropDashes(std::u16string& text, size_t from) {
    size_t count = 0;
    while (from + count < text.size() && text[from + count] == u'-') ++count;
    text.erase(from, count);
    while (text.size() > from && text.back() == u'-') text.pop_back();
}

/// Types of a tree that is no document's are told by their own names.
TypeFacts FactsOfPlain(const CompiledMap& map, uint16_t type) {
    const TypeRecord& record = map.Types()[type];
    const bool isGroup = record.IsGroup();
    TypeFacts facts;
    facts.role = Role::Element;
    if (isGroup && record.group.flags.Has(GroupFlag::Choice)) facts.order = PartOrder::Choice;
    if (isGroup && record.group.flags.Has(GroupFlag::Unordered)) facts.order = PartOrder::Any;
    facts.name = map.TypeName(TypeId{type});
    facts.charset = isGroup ? record.group.syntaxCharset : record.item.charset;
    return facts;
}

}  // namespace

// ----------------------------------------------------------------------------------------------------------- prefixes

std::u16string_view ToldDocument::Declared::NameSpaceOf(std::u16string_view prefix) const {
    const auto found = nameSpaces.find(prefix);
    return found == nameSpaces.end() ? std::u16string_view() : found->second;
}

std::vector<DocumentEvents::Prefixes::Binding> ToldDocument::Declared::All() const {
    std::vector<Binding> all;
    for (const auto& [prefix, nameSpace] : nameSpaces) all.push_back({prefix, nameSpace});
    return all;
}

// ----------------------------------------------------------------------------------------------------------- document

ToldDocument::ToldDocument(ServiceTable& services, const TypeModel& model, const ObjectForm& form, Reports& reports,
                           QPIOBJ* stream)
    : stream_(stream),
      cardEncoding_(static_cast<CharsetCode>(services.wNativeCharset)),
      encodings_(static_cast<CharsetCode>(services.wNativeCharset)),
      map_(*static_cast<const CompiledMap*>(services.lpMap)),
      data_(services, 0),
      reports_(reports),
      objects_(services, model, form, cardEncoding_, data_, reports) {
    objects_.prefixes = &declared_;
}

ToldDocument::OwnName ToldDocument::NameOf(const ItemInformationRecord& about) {
    return {TextOf(about.typeName), TextOf(about.typeUri),
            ToUtf16(TextView(about.typePrefix, sizeof about.typePrefix))};
}

TextRun ToldDocument::TakeText() {
    text_.swap(taken_);
    text_.clear();
    return {taken_, {taken_.empty() ? size_ : textBegin_, size_}};
}

void ToldDocument::Fail(const ParseFailure& failure) {
    reports_.Add(failure.code, failure.text);
    state_ = State::Ended;
}

bool ToldDocument::Start() {
    if (state_ != State::New) return false;
    state_ = State::Open;
    objects_.StartDocument(0);
    return true;
}

bool ToldDocument::End() {
    if (state_ != State::Open) return false;
    state_ = State::Ended;
    objects_.EndDocument(size_);
    return true;
}

bool ToldDocument::StartElement(const ItemInformationRecord& about) {
    if (state_ != State::Open || isAttribute_) return false;
    const OwnName name = NameOf(about);
    constexpr int32_t kDeclaration = 2;
    if (about.isAttribute) {
        if (depth_ == 0 || (about.isAttribute != kDeclaration && !objects_.Takes(name.View(), true))) return false;
        isAttribute_ = true;
        textBegin_ = size_;
        return true;
    }
    if (!objects_.Takes(name.View(), false)) return false;
    StartTag tag;
    tag.name = name.View();
    tag.tag = tag.attributeArea = Here();
    objects_.StartElement(tag, TakeText());
    ++depth_;
    return true;
}

bool ToldDocument::EndElement(const ItemInformationRecord& about) {
    if (state_ != State::Open || depth_ == 0) return false;
    if (!isAttribute_) {
        --depth_;
        objects_.EndElement(Here(), TakeText());
        return true;
    }
    isAttribute_ = false;
    const OwnName name = NameOf(about);
    const TextRun value = TakeText();
    if (about.isAttribute > 1) {
        declared_.nameSpaces[name.local] = value.text;
    } else {
        const Extent extent{std::min(textBegin_, size_), size_};
        objects_.AddAttribute({name.View(), value.text, extent, extent});
    }
    return true;
}

/// Months and days of a schema have dashes in the places of what they leave out: "--05-01".
bool ToldDocument::IsDate(uint16_t type) const {
    const TypeRecord& record = map_.Types()[type];
    return record.IsOfSchema() && record.IsItem() && record.item.format.Has(ItemFormat::DateTime);
}

bool ToldDocument::AddText(const ItemInformationRecord& about, std::string_view bytes) {
    if (state_ != State::Open || depth_ == 0) return false;
    if (bytes.empty()) return true;
    const bool hasCharset = HoldsText(about) && about.codePage > 0 && about.codePage <= UINT8_MAX;
    Encoding& from = encodings_.Of(static_cast<CharsetCode>(hasCharset ? about.codePage : 0));
    const size_t before = text_.size();
    from.Decode(bytes, text_);
    if (HoldsText(about) && !isAttribute_ && IsDate(objects_.CurrentType())) DropDashes(text_, before);

    std::string laid;
    cardEncoding_.Encode(std::u16string_view(text_).substr(before), laid);
    constexpr size_t kMost = std::numeric_limits<int>::max();
    const bool isLaid = size_ + laid.size() <= kMost &&
                        qpiStreamSeek(stream_, static_cast<int>(size_), QPI_SEEK_START) == QPI_SUCCESS &&
                        qpiStreamWrite(stream_, laid.data(), static_cast<int>(laid.size())) == QPI_SUCCESS;
    if (!isLaid) {
        text_.resize(before);
        reports_.Add(kUnexpected, "The card's data cannot be written.");
        return false;
    }
    if (before == 0) textBegin_ = size_;
    data_.KeepFrom(textBegin_);
    data_.Add(laid);
    size_ += static_cast<uint32_t>(laid.size());
    return true;
}

// ----------------------------------------------------------------------------------------------------------- handlers

ToldDocuments& TheDocuments() {
    static Immortal<ToldDocuments> documents;
    return *documents;
}

int32_t ToldDocuments::SetHandler(const EXITPARAM& parameters, const DataHandler& handler,
                                  std::shared_ptr<const void> owner) {
    if (!parameters.lpInternal || !parameters.lpMapHandle) return QPI_INVALID_ARGUMENT;
    const CardKey key(parameters.lpInternal->instance, parameters.lpInternal->wCard);
    const std::lock_guard lock(lock_);
    sources_.erase(key);
    QPIOBJ *card = nullptr, *adapter = nullptr, *stream = nullptr;
    int32_t result =
        qpiMapGetInputCardObject(static_cast<QPIOBJ*>(parameters.lpMapHandle), parameters.wCardNum + 1, &card);
    if (result >= 0) result = qpiCardGetAdapterObject(card, &adapter);
    if (result >= 0) result = qpiPropertyGetObject(adapter, QPI_ADAPT_OUTPUT_STREAM, 0, &stream);
    if (result >= 0) sources_[key] = {handler, stream, std::move(owner)};
    return result;
}

void ToldDocuments::Forget(const ServiceTable& services) {
    const std::lock_guard lock(lock_);
    std::erase_if(sources_, [&](const auto& source) { return source.first.first == services.instance; });
}

ToldDocument* ToldDocuments::Of(const EXITPARAM* parameters) {
    const std::lock_guard lock(lock_);
    const auto found = documents_.find(parameters);
    return found == documents_.end() ? nullptr : found->second;
}

bool ToldDocuments::Read(EXITPARAM& parameters, CardModels& models, const ObjectForm& form, Reports& reports) {
    ServiceTable& services = *parameters.lpInternal;
    const std::lock_guard alone(reading_);
    Source source{};
    {
        // It serves this document alone: the next one is asked for with another call to the adapter.
        const std::lock_guard lock(lock_);
        const auto found = sources_.extract({services.instance, services.wCard});
        if (!found || !found.mapped().handler.traverseInput) return false;
        source = std::move(found.mapped());
    }
    const uint16_t type = services.validation.wType;
    const bool isPlain = models.Map().Types()[type].documentType == 0;
    std::optional<TypeModel> plain;
    if (isPlain) plain.emplace(models.Map(), type, FactsOfPlain);
    ObjectForm told = form;
    told.matching = {.comparesNameSpaces = !isPlain, .needsRequired = false};  // the engine counts what is missing
    ToldDocument document(services, plain ? *plain : models.ModelOf(type), told, reports, source.stream);
    {
        const std::lock_guard lock(lock_);
        documents_[&parameters] = &document;
    }
    InputTraversal call{services.instance, &parameters, source.handler.handler};
    source.handler.traverseInput(&call);
    {
        const std::lock_guard lock(lock_);
        documents_.erase(&parameters);
    }
    if (!document.HasEnded() && !reports.HasErrors()) reports.Add(kInvalid, "The document has no end.");
    services.validation.dwEnd = document.Size();
    return true;
}

}  // namespace weft::xml
