/*
 * Builds a card's document from pieces that a data handler tells one by one, lays their bytes in
 * the card's stream and passes them to the object builder with their places in it. ToldDocuments
 * keeps the handlers that were set and, while Read runs one, files the document under the address
 * of its parameters, where the telling functions find it. ToldDocument holds a start tag back
 * until something other than an attribute follows, since only then is the tag whole. One lock
 * makes documents take turns; another guards the tables for moments only, so pieces can be told
 * while a handler runs.
 */
#include "xml/schemahandler/told_documents.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "host/immortal.h"
#include "host/texts.h"
#include "platform/cards.h"
#include "platform/maps.h"
#include "xml/objects/xml_classes.h"
#include "xml/parse/escapes.h"

namespace weft::xml {
namespace {

std::u16string TextOf(const char* text) {
    return text ? ToUtf16(text) : std::u16string();
}

bool HoldsText(const ItemInformationRecord& about) {
    return (about.dataType >= 2 && about.dataType <= 5) || (about.dataType >= 8 && about.dataType <= 11);
}

/// Months and days have them in the places of what they leave out: "--05-01". A year before the first has a sign.
void DropDashes(std::u16string& text) {
    constexpr size_t kSignAndYear = 5;
    // A mark other than a digit before index 5, looked for from index 1, means that no signed year
    // stands in front. --05-01 has one at 1 and becomes 05-01; 2024-05-01 has one at 4 but no
    // leading dashes to lose; -0044-03-15 has its first at 5 and keeps the sign.
    if (text.find_first_not_of(u"0123456789", 1) < kSignAndYear)
        text.erase(0, std::min(text.find_first_not_of(u'-'), text.size()));
    text.erase(text.find_last_not_of(u'-') + 1);
}

/// As it stands in markup. Characters that no document may hold stay: maps may have a use for them.
std::string Escaped(std::u16string_view text, bool isAttribute) {
    std::u16string escaped;
    escaped.reserve(text.size());
    for (const char16_t c : text) {
        const char* const reference = ReferenceTo(c, isAttribute);
        if (reference) {
            AppendAscii(reference, escaped);
        } else {
            escaped += c;
        }
    }
    return ToUtf8(escaped);
}

std::string Qualified(std::u16string_view prefix, std::u16string_view local) {
    return (prefix.empty() ? std::string() : ToUtf8(prefix) + ":") + ToUtf8(local);
}

/// Types of a tree that is no document's are told by their own names. The card's own may be told, or its parts at once.
TypeModel::FactsOf FactsOfPlain(uint16_t root) {
    return [root](const CompiledMap& map, uint16_t type) {
        const TypeRecord& record = map.Types()[type];
        const bool isGroup = record.IsGroup();
        TypeFacts facts;
        facts.role = Role::Element;
        if (isGroup && record.group.flags.Has(GroupFlag::Choice)) facts.order = PartOrder::Choice;
        if (isGroup && record.group.flags.Has(GroupFlag::Unordered)) facts.order = PartOrder::Any;
        facts.name = map.TypeName(TypeId{type});
        facts.charset = isGroup ? record.group.syntaxCharset : record.item.charset;
        facts.standsForParts = isGroup && type == root;
        return facts;
    };
}

}  // namespace

// ----------------------------------------------------------------------------------------------------------- prefixes

const ToldPrefixes::Declaration* ToldPrefixes::Find(std::u16string_view prefix) const {
    // From the back, so that an inner declaration hides an outer one of the same prefix.
    const auto found = std::find_if(declarations.rbegin(), declarations.rend(),
                                    [&](const Declaration& one) { return one.prefix == prefix; });
    return found == declarations.rend() ? nullptr : &*found;
}

std::u16string_view ToldPrefixes::NameSpaceOf(std::u16string_view prefix) const {
    const Declaration* found = Find(prefix);
    return found ? std::u16string_view(found->nameSpace) : std::u16string_view();
}

std::vector<DocumentEvents::Prefixes::Binding> ToldPrefixes::All() const {
    std::vector<Binding> all;
    // One that Find does not give back is hidden by a later one of its prefix. With p for a
    // outside and p for b inside, only the second is listed.
    for (const Declaration& one : declarations)
        if (Find(one.prefix) == &one) all.push_back({one.prefix, one.nameSpace});
    return all;
}

// ----------------------------------------------------------------------------------------------------------- document

ToldDocument::ToldDocument(ServiceTable& services, const TypeModel& model, const ObjectForm& form, Reports& reports,
                           QPIOBJ* stream, bool hasMarkup)
    : stream_(stream),
      hasMarkup_(hasMarkup),
      cardEncoding_(hasMarkup ? Encoding(std::string("UTF-8"))
                              : Encoding(static_cast<CharsetCode>(services.wNativeCharset))),
      encodings_(static_cast<CharsetCode>(services.wNativeCharset)),
      map_(*static_cast<const CompiledMap*>(services.lpMap)),
      data_(services, 0),
      reports_(reports),
      objects_(services, model, form, cardEncoding_, data_, reports) {
    objects_.prefixes = &prefixes_;
}

ToldDocument::OwnName ToldDocument::NameOf(const ItemInformationRecord& about) {
    return {TextOf(about.typeName), TextOf(about.typeUri),
            ToUtf16(TextView(about.typePrefix, sizeof about.typePrefix))};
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
    // A tag still held back has to be laid before anything is closed. Elements that the handler
    // left open are then closed from the innermost outwards.
    TellTag();
    while (!open_.empty()) CloseElement();
    state_ = State::Ended;
    objects_.EndDocument(size_);
    return true;
}

bool ToldDocument::StartElement(const ItemInformationRecord& about) {
    constexpr int32_t kDeclaration = 2;
    if (state_ != State::Open || isAttribute_) return false;
    OwnName name = NameOf(about);
    const bool isAttribute = about.isAttribute == kElementOrAttribute
                                 ? hasTag_ && objects_.IsRatherAttribute(name.View())
                                 : about.isAttribute != 0;
    if (isAttribute) {
        const bool isDeclaration = about.isAttribute == kDeclaration;
        const bool namesType = std::ranges::any_of(
            attributes_, [](const ToldAttribute& one) { return Attribute{.name = one.name.View()}.IsType(); });
        if (open_.empty() || !bytes_.empty() || !text_.empty()) return false;  // behind a text of its element
        if (hasTag_ && !isDeclaration && !objects_.TakesAttribute(name.View(), namesType)) return false;
        // Without a held tag this is a late attribute: those in the list have been dealt with
        // already, and EndElement takes the last one.
        if (!hasTag_) attributes_.clear();
        attributes_.push_back({std::move(name), {}, isDeclaration});
        isAttribute_ = true;
        return true;
    }
    // The tag before is told first, since Takes judges by where the objects stand, and they learn
    // of the parent only here.
    TellTag();
    if (open_.empty() ? hasRoot_ : open_.back().isDeclaration) return false;
    const bool isDeclaration = hasMarkup_ && size_ == 0 && objects_.TakesDeclaration(name.local);
    if (!isDeclaration && !objects_.Takes(name.View())) return false;
    // The text in front is laid before the new tag. `before_` looks into `taken_`, so nothing may
    // call TakeText until TellTag has used it; attribute values go through TakeValue, which leaves
    // `taken_` alone.
    before_ = TakeText();
    tag_ = std::move(name);
    attributes_.clear();
    hasTag_ = true;
    // Without markup this stays false, so a plain tree can be told as several parts side by side.
    // An XML declaration is no root either.
    hasRoot_ = hasMarkup_ && !isDeclaration;
    open_.push_back({isDeclaration, {}, prefixes_.declarations.size()});
    return true;
}

bool ToldDocument::EndElement() {
    if (state_ != State::Open || open_.empty()) return false;
    if (!std::exchange(isAttribute_, false)) {
        TellTag();
        CloseElement();
        return true;
    }
    ToldAttribute& attribute = attributes_.back();
    attribute.value = TakeValue();
    // The value waits for TellTag while the tag is held back. A late attribute goes to the objects
    // at once; it has no bytes in the card, so its extents are empty.
    if (hasTag_) return true;
    const Extent here{size_, size_};
    return objects_.AddLateAttribute({attribute.name.View(), attribute.value, here, here});
}

/// The prefix that stands for the name's namespace here. The open tag declares it, if nothing does yet.
std::u16string ToldDocument::PrefixFor(const OwnName& name, bool isAttribute, size_t outerDeclarations) {
    std::vector<ToldPrefixes::Declaration>& all = prefixes_.declarations;
    const ToldPrefixes::Declaration* known = prefixes_.Find(name.prefix);
    if (name.nameSpace.empty()) {
        // What the handler declares also holds for names that it tells without their namespace.
        const bool isInNone = !isAttribute && name.prefix.empty() && known && !known->isTold;
        // A default namespace that was added here, not told by the handler, would also take in an
        // element told without one. An empty declaration brings it out again.
        if (isInNone && !known->nameSpace.empty()) all.push_back({});
        return name.prefix;
    }
    if (name.nameSpace == u"http://www.w3.org/XML/1998/namespace") return u"xml";
    const bool mayBePlain = !isAttribute || !name.prefix.empty();
    if (known && mayBePlain && known->nameSpace == name.nameSpace) return name.prefix;
    if (!mayBePlain) {
        for (const ToldPrefixes::Binding& one : prefixes_.All())
            if (!one.prefix.empty() && one.nameSpace == name.nameSpace) return one.prefix;
    }
    // Positions from outerDeclarations on belong to the tag in hand, where declaring the prefix a
    // second time would give the tag the same attribute twice. An outer declaration may be hidden
    // by a new one. This is asked before push_back, which can move the list and leave `known`
    // dangling.
    const bool isTaken = known && known >= all.data() + outerDeclarations;  // in the same tag
    std::u16string prefix = name.prefix;
    // The number comes from the length of the list: with two declarations in it the new prefix is
    // own3.
    if (!mayBePlain || isTaken)
        prefix = name.nameSpace == kInstanceNameSpace ? u"xsi" : ToUtf16("own" + std::to_string(all.size() + 1));
    all.push_back({prefix, name.nameSpace});
    return prefix;
}

/// The start tag is whole: something else than an attribute follows.
void ToldDocument::TellTag() {
    if (!std::exchange(hasTag_, false)) return;
    StartTag tag;
    tag.name = tag_.View();
    tag.tag = tag.attributeArea = {size_, size_};
    std::vector<Attribute> attributes;
    if (hasMarkup_) {
        std::vector<ToldPrefixes::Declaration>& declarations = prefixes_.declarations;
        const size_t outer = open_.back().declarations;
        // What the handler declared goes in first, so that PrefixFor finds it and adds only what
        // is lacking.
        for (const ToldAttribute& one : attributes_)
            if (one.isDeclaration) declarations.push_back({one.name.local, one.value, true});
        const bool isDeclaration = open_.back().isDeclaration;
        const std::string name = isDeclaration ? "?xml" : Qualified(PrefixFor(tag_, false, outer), tag_.local);
        std::vector<std::string> names;
        // All prefixes are settled before the tag is written, because PrefixFor may add
        // declarations and these stand ahead of the attributes. Declarations of the handler get an
        // empty name here, to keep the indices equal to those of attributes_.
        for (const ToldAttribute& one : attributes_)
            names.push_back(one.isDeclaration ? "" : Qualified(PrefixFor(one.name, true, outer), one.name.local));

        std::string markup = "<" + name;
        const auto add = [&](const Name& called, const std::string& shown, std::u16string_view value) {
            markup += ' ';
            // Counted from the start of the card, as Lay will put the markup at size_. With size_
            // 10 and an element a, a first attribute b of value c begins at 13, the value runs
            // from 16 to 17, and the whole ends at 18.
            const auto begin = static_cast<uint32_t>(size_ + markup.size());
            markup += shown + "=\"";
            const auto valueBegin = static_cast<uint32_t>(size_ + markup.size());
            markup += Escaped(value, true);
            const auto valueEnd = static_cast<uint32_t>(size_ + markup.size());
            markup += '"';
            attributes.push_back({called, value, {begin, valueEnd + 1}, {valueBegin, valueEnd}});
        };
        for (size_t i = outer; i < declarations.size(); ++i) {
            const ToldPrefixes::Declaration& one = declarations[i];
            const bool isPlain = one.prefix.empty();
            add(isPlain ? Name{u"xmlns", {}, {}} : Name{one.prefix, {}, u"xmlns"},
                isPlain ? "xmlns" : "xmlns:" + ToUtf8(one.prefix), one.nameSpace);
        }
        for (size_t i = 0; i < attributes_.size(); ++i)
            if (!attributes_[i].isDeclaration) add(attributes_[i].name.View(), names[i], attributes_[i].value);
        if (isDeclaration) return objects_.Declaration(attributes, Lay(markup + "?>"));
        open_.back().endTag = "</" + name + ">";
        tag.tag = Lay(markup + ">");
        tag.attributes = attributes;
        tag.attributeArea = {tag.tag.end, tag.tag.end};
        if (!attributes.empty()) tag.attributeArea = {attributes.front().whole.begin, attributes.back().whole.end};
    }
    objects_.StartElement(tag, before_);
    data_.KeepFrom(size_);
}

void ToldDocument::CloseElement() {
    if (open_.back().isDeclaration) return open_.pop_back();
    const TextRun text = TakeText();
    objects_.EndElement(Lay(open_.back().endTag), text);
    // What this element declared loses its force, but only once the objects have dealt with its
    // end, as they look prefixes up in this list.
    prefixes_.declarations.resize(open_.back().declarations);
    open_.pop_back();
    data_.KeepFrom(size_);
}

bool ToldDocument::IsDate(uint16_t type) const {
    const TypeRecord& record = map_.Types()[type];
    return record.IsOfSchema() && record.IsItem() && record.item.format.Has(ItemFormat::DateTime);
}

bool ToldDocument::AddText(const ItemInformationRecord& about, std::string_view bytes) {
    if (state_ != State::Open || open_.empty()) return false;
    if (!isAttribute_) TellTag();
    if (!isAttribute_ && open_.back().isDeclaration) return false;
    if (bytes.empty()) return true;
    const bool hasCharset = HoldsText(about) && about.codePage > 0 && about.codePage <= UINT8_MAX;
    const auto charset = static_cast<CharsetCode>(hasCharset ? about.codePage : 0);
    // Bytes of one charset are gathered undecoded, since a character may be split between two
    // calls: C3 and A4 make one ä in UTF-8 and nothing whole apart. A change of charset settles
    // what came before.
    if (charset != charset_) Decode();
    charset_ = charset;
    bytes_ += bytes;
    return true;
}

void ToldDocument::Decode() {
    encodings_.Of(charset_).Decode(bytes_, text_);
    bytes_.clear();
}

std::u16string ToldDocument::TakeValue() {
    Decode();
    return std::exchange(text_, {});
}

/// Valid until the next one.
TextRun ToldDocument::TakeText() {
    taken_ = TakeValue();
    if (!taken_.empty() && IsDate(objects_.CurrentType())) DropDashes(taken_);
    if (hasMarkup_) return {taken_, Lay(Escaped(taken_, false))};
    std::string laid;
    cardEncoding_.Encode(taken_, laid);
    return {taken_, Lay(laid)};
}

/// Behind what the card has so far.
Extent ToldDocument::Lay(std::string_view bytes) {
    constexpr size_t kMost = std::numeric_limits<int>::max();
    const uint32_t begin = size_;
    if (bytes.empty()) return {begin, begin};
    // The stream counts in int, so the sum is tested before the casts. The seek puts the bytes
    // behind the last ones wherever the stream stood.
    const bool isLaid = size_ + bytes.size() <= kMost &&
                        qpiStreamSeek(stream_, static_cast<int>(size_), QPI_SEEK_START) == QPI_SUCCESS &&
                        qpiStreamWrite(stream_, bytes.data(), static_cast<int>(bytes.size())) == QPI_SUCCESS;
    if (!isLaid) throw ParseFailure{kUnexpected, "The card's data cannot be written."};
    data_.Add(bytes);
    size_ += static_cast<uint32_t>(bytes.size());
    return {begin, size_};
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
    // The old handler goes first, so if a step below fails the card has none rather than one that
    // was to be replaced. Each step needs the object of the one before, and the first negative
    // result is returned.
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
    // Documents are read one at a time. This needs a lock apart from lock_, since the handler
    // calls functions that reach Of, which takes lock_ and could not get it if it were held here
    // throughout.
    const std::lock_guard alone(reading_);
    Source source{};
    {
        // It serves this document alone: the next one is asked for with another call to the adapter.
        const std::lock_guard lock(lock_);
        // extract takes the entry out even if it has no traverseInput. `source` then holds the
        // handler's owner until this returns.
        const auto found = sources_.extract({services.instance, services.wCard});
        if (!found || !found.mapped().handler.traverseInput) return false;
        source = std::move(found.mapped());
    }
    const uint16_t type = services.validation.wType;
    const TypeRecord& record = models.Map().Types()[type];
    const bool isPlain = record.documentType == 0;
    std::optional<TypeModel> own;
    if (isPlain) own.emplace(models.Map(), type, FactsOfPlain(type));
    if (!isPlain && !record.IsOfSchema()) own.emplace(models.Map(), type, FactsOfClass);
    ObjectForm told = record.IsOfSchema() ? form : kFormOfClasses;
    // The engine counts what is missing.
    told.matching = {.comparesNameSpaces = record.metadata == XML_VALIDATE_SCHEMA, .needsRequired = false};
    ToldDocument document(services, own ? *own : models.ModelOf(type), told, reports, source.stream, !isPlain);
    {
        const std::lock_guard lock(lock_);
        documents_[&parameters] = &document;
    }
    InputTraversal call{services.instance, &parameters, source.handler.handler};
    source.handler.traverseInput(&call);
    {
        const std::lock_guard lock(lock_);
        // Of hands out the bare pointer, so the entry has to go before `document` does.
        documents_.erase(&parameters);
    }
    // A missing end is reported only if no error was, since a document that broke off earlier has
    // no end as a matter of course.
    if (!document.HasEnded() && !reports.HasErrors()) reports.Add(kInvalid, "The document has no end.");
    services.validation.dwEnd = document.Size();
    return true;
}

}  // namespace weft::xml
