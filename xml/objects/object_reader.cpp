/*
 * Turns the events of an XML parse into nested objects and items for the host, through the calls
 * of a service table. A tag, attribute or text is looked up with the matcher; Enter then closes
 * what the match does not go through and opens the layers on its way, and HandOver or Close
 * reports the result and takes it off the stack of open nodes. That stack is shared by nearly all
 * methods, as is last_, the offset where layers closed on the way end. While skipping_ is set,
 * tags are only counted, or written into rebuilt_, until the element that began it ends.
 * StartDocument has to come first, and EndDocument closes what is still open.
 */
#include "xml/objects/object_reader.h"

#include <algorithm>

#include "host/texts.h"
#include "xml/objects/tag_note.h"
#include "xml/parse/escapes.h"
#include "xml/parse/tag_places.h"

namespace weft::xml {

namespace {

constexpr std::u16string_view kXmlns = u"xmlns", kXmlNameSpace = u"http://www.w3.org/XML/1998/namespace";

// The bounds also hold for a text of blanks alone. For two blanks begin is 2 and the last position
// wraps to 0, so the length becomes huge and substr cuts it to nothing. For " ab " begin is 1 and
// the length 3 - 1 = 2.
std::u16string_view Trimmed(std::u16string_view text) {
    constexpr std::u16string_view kBlanks = u" \t\r\n";
    const size_t begin = std::min(text.find_first_not_of(kBlanks), text.size());
    return text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}

// An empty prefix gives the declaration of the default namespace, without a colon.
std::u16string DeclarationOf(const DocumentEvents::Prefixes::Binding& binding) {
    return u"xmlns" + (binding.prefix.empty() ? std::u16string() : u':' + binding.prefix) +
           ToUtf16(InQuotes(ToUtf8(binding.nameSpace)));
}

}  // namespace

/// For the run log. Its texts are made only when there is one.
template <class... Pieces>
void ObjectReader::Comment(const Pieces&... pieces) {
    if (!watcher_) return;
    // The overloads let UTF-8 and UTF-16 pieces stand in one call. Each returns the text itself,
    // which the fold needs to go on with the next piece.
    struct Text : std::string {
        Text& operator<<(std::string_view piece) { return append(piece), *this; }
        Text& operator<<(std::u16string_view piece) { return append(ToUtf8(piece)), *this; }
    } text;
    (text << ... << pieces);
    watcher_->Comment(text);
}

ObjectReader::ObjectReader(ServiceTable& services, const TypeModel& model, const ObjectForm& form,
                           Encoding& documentEncoding, CardStream& stream, Reports& reports, ObjectWatcher* watcher)
    : services_(services),
      model_(model),
      form_(form),
      documentEncoding_(documentEncoding),
      stream_(stream),
      reports_(reports),
      watcher_(watcher),
      matcher_(form.matching),
      encodings_(static_cast<CharsetCode>(services.wNativeCharset)) {}

// ------------------------------------------------------------------------------------------------------------ objects

void ObjectReader::RefuseType(uint16_t type) {
    constexpr size_t kMostLevels = 255;  // of objects, which count them in a byte
    // The refused node is on the stack already. So with 256 entries the depth is named as the
    // cause, with 255 still the type. Both ways throw, and callers need no path for a return.
    if (Open().size() > kMostLevels)
        throw ParseFailure{kTypeHasErrors, FormatTemplate("More than %d objects lie within each other.", kMostLevels)};
    throw ParseFailure{kTypeHasErrors, FormatTemplate("Type %d is not taken here.", type)};
}

// A partitioned node is an entry on the stack only. Close makes the same test, and the two must
// agree, or the host gets an end without a begin.
void ObjectReader::Begin(OpenNode& node) {
    if (node.node->isPartitioned) return;
    if (services_.beginObject(&services_, node.node->type, node.begin, 0) == 0) RefuseType(node.node->type);
}

/// Opens what leads to the match but the last `without` parts of the way, and closes what it does not go through.
void ObjectReader::Enter(const Match& match, uint32_t begin, size_t without) {
    // The node at match.from stays open and those behind it go. With four open nodes and from = 1,
    // the entries 3 and 2 are closed.
    CloseTo(match.from + 1);
    // With three parts and without = 1 the first two are opened and the last is left to the
    // caller. The sum on the left avoids a difference of unsigned numbers, which would wrap if
    // without were larger than the way.
    for (size_t i = 0; i + without < match.parts.size(); ++i) {
        OpenNode& node = matcher_.Enter(match.parts[i], begin);
        // A node that is no group is not begun here; HandOver does that once the value is known.
        if (node.node->isGroup) Begin(node);
    }
}

void ObjectReader::Close(uint32_t end) {
    OpenNode& node = Open().Top();
    if (node.node->isPartitioned) return Open().Pop();
    // An end before the begin gives an empty extent. With begin 40 and end 30 it is 40 to 40,
    // where a plain difference would wrap.
    const Extent extent{node.begin, std::max(end, node.begin)};
    // A fault found earlier is kept. A nil element may lack its layers, so it gets no fault for
    // that.
    if (node.fault == 0 && node.node->isGroup && !isNil_ && Matcher::MissesLayer(node))
        node.fault = SERVICE_FAULT_PARTS;
    // Mark and note belong to the object that is still open, so they go out before endObject. A
    // nil object is marked even when its fault is 0.
    if (node.fault != 0 || isNil_) services_.markObject(&services_, node.fault);
    if (!node.note.empty()) services_.noteObject(&services_, node.note.data(), static_cast<uint32_t>(node.note.size()));
    services_.endObject(&services_, node.node->type, extent.Length(), 1);
    if (watcher_) {
        // The parent is read from the entry below the top, so the pop has to wait until the
        // watcher has been told.
        const size_t size = Open().size();
        watcher_->Object(*node.node, size > 1 ? Open()[size - 2].node : nullptr, size - 1, extent);
    }
    Open().Pop();
}

// The given number of nodes stays open: CloseTo(1) leaves the root. Set last_ before calling this,
// directly or through Enter, as the closed nodes end there.
void ObjectReader::CloseTo(size_t size) {
    while (Open().size() > size) Close(last_);
}

// Expects the item to be the innermost open node, and HandOver takes it off the stack. Afterwards
// the reference no longer stands for an open node.
void ObjectReader::AddItem(OpenNode& item, std::u16string_view value, Extent extent) {
    if (item.node->trimsBlanks) value = Trimmed(value);
    Encoding& encoding = encodings_.Of(item.node->charset);
    const std::string_view bytes = stream_.View(extent);
    // When the card's bytes at the extent are the same ASCII text, they are handed over without
    // being encoded.
    if (encoding.HoldsAscii() && IsSameAscii(value, bytes)) return HandOver(item, bytes, extent, true);
    value_.clear();
    // A value that cannot be encoded is not dropped: what is in value_ goes out with the fault. An
    // entity shows why the bytes are compared below: the value "a&b" stands in the card as
    // "a&amp;b", so it does not count as being there.
    if (!encoding.Encode(value, value_)) item.fault = SERVICE_FAULT_PRESENTATION;
    HandOver(item, value_, extent, bytes == value_);
}

void ObjectReader::AddItem(OpenNode& item, const TextRun& text, Extent extent) {
    // The card's bytes can stand for the run only if the item covers exactly its extent and
    // nothing is to be trimmed from it.
    const bool isThere = text.place != TextRun::Place::Text && extent == text.extent && !item.node->trimsBlanks;
    if (isThere && encodings_.Of(item.node->charset).HoldsAscii())
        return HandOver(item, stream_.View(extent), extent, true);
    // The other overload takes UTF-16. A run that lies in the card is therefore widened from its
    // bytes there, as ASCII, before it can be trimmed or encoded.
    if (text.place != TextRun::Place::Card) return AddItem(item, text.text, extent);
    std::u16string whole;
    AppendAscii(stream_.View(text.extent), whole);
    AddItem(item, whole, extent);
}

/// The document's own bytes, in the item's character set.
void ObjectReader::AddMarkup(OpenNode& item, Extent extent) {
    const std::string_view bytes = stream_.View(extent);
    const bool isRebuilt = !rebuilt_.empty();
    const bool hasEntities = !isRebuilt && prefixes && prefixes->HasEntities();
    // The bytes go out unchanged only if nothing has to be added, expanded, rebuilt or converted.
    // One of these is enough to take the longer way below.
    if (outerPrefixes_.empty() && !hasEntities && !isRebuilt &&
        encodings_.Of(item.node->charset).IsSameAs(documentEncoding_))
        return HandOver(item, bytes, extent, true);
    // Takes the rebuilt markup and leaves rebuilt_ empty, since a text left there would be taken
    // for the markup of the next item.
    decoded_ = std::exchange(rebuilt_, {});
    if (!isRebuilt) documentEncoding_.Decode(bytes, decoded_);
    if (hasEntities) prefixes->ExpandEntities(decoded_);
    std::u16string declarations;
    // Only prefixes that the markup uses are declared, so an element that needs none gains
    // nothing.
    for (const Prefixes::Binding& outer : outerPrefixes_)
        if (HoldsPrefix(decoded_, outer.prefix)) declarations += u' ' + DeclarationOf(outer);
    // The declarations go right behind the element's name, before its first blank, slash or
    // closing bracket. For a start tag of the name "ab" that is position 3. Without such a
    // character they are appended.
    decoded_.insert(std::min(decoded_.find_first_of(u" \t\r\n/>"), decoded_.size()), declarations);
    outerPrefixes_.clear();
    AddItem(item, decoded_, extent);
}

/// An element out of an entity has no markup in the card.
void ObjectReader::RebuildStart(const StartTag& tag) {
    const auto qualified = [](const Name& name) {
        return std::u16string(name.prefix) + (name.prefix.empty() ? u"" : u":") + std::u16string(name.local);
    };
    // The event of an end tag brings no name, so the names are stacked here for RebuildEnd. While
    // the stack is not empty, StartElement and EndElement go on writing markup.
    rebuiltNames_.push_back(qualified(tag.name));
    rebuilt_ += u'<' + rebuiltNames_.back();
    for (const Attribute& attribute : tag.attributes)
        if (attribute.isGiven)
            rebuilt_ += u' ' + qualified(attribute.name) + ToUtf16(InQuotes(ToUtf8(attribute.value)));
    rebuilt_ += u'>';
}

// The text before the end tag is written first, which keeps the order of the document. Text before
// a nested start tag is added by StartElement in the same way.
void ObjectReader::RebuildEnd(const TextRun& before) {
    Escape(std::u16string(before.text), false, rebuilt_);
    rebuilt_ += u"</" + rebuiltNames_.back() + u'>';
    rebuiltNames_.pop_back();
}

/// What an element of any name may need from around it, so that it means the same elsewhere.
void ObjectReader::KeepOuterPrefixes(const StartTag& tag) {
    outerPrefixes_ = prefixes->All();
    // A prefix that the tag declares itself must go, as a second declaration would give the tag
    // the same attribute twice. With a and b known around it and b declared by the tag, only a is
    // left.
    std::erase_if(outerPrefixes_, [&](const Prefixes::Binding& binding) {
        return binding.nameSpace.empty() || binding.prefix == u"xml" || binding.prefix == kXmlns ||
               std::ranges::any_of(tag.attributes, [&](const Attribute& own) {
                   return own.name.IsDeclaration() && own.name.DeclaredPrefix() == binding.prefix;
               });
    });
}

/// The innermost one that a tag has opened.
OpenNode& ObjectReader::Element() {
    // Stops at entry 0 even if no tag opened that one, so there is a result whenever the stack is
    // not empty. On an empty stack the index would wrap.
    size_t element = Open().size() - 1;
    while (element > 0 && !Open()[element].isOfTag) --element;
    return Open()[element];
}

/// What prefixes in the item's value stand for, so that it means the same elsewhere. Only its type tells whether it
/// holds names, but no other one is harmed by that.
void ObjectReader::KeepPrefixes(OpenNode& item, std::u16string_view value, bool holdsNames) {
    // A rough test for characters of a name: ASCII letters, digits, '_', '-' and '.', and
    // everything from 0x80 on.
    const auto isOfName = [](char16_t c) {
        return c >= 0x80 || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
               c == '-' || c == '.';
    };
    if (!form_.keepsNotes || !prefixes) return;
    for (size_t colon = 0; (colon = value.find(u':', colon)) != value.npos; ++colon) {
        size_t begin = colon;
        while (begin > 0 && isOfName(value[begin - 1])) --begin;
        const std::u16string_view prefix = value.substr(begin, colon - begin);
        if (prefix.empty() || prefix == u"xml" || colon + 1 == value.size() || !isOfName(value[colon + 1])) continue;
        const std::u16string_view nameSpace = prefixes->NameSpaceOf(prefix);
        if (!nameSpace.empty()) TagNote::AddPrefix(item.note, prefix, nameSpace);
    }
    if (!holdsNames) return;
    ForEachName(value, [&](size_t, size_t prefix) {
        // Names with a prefix were dealt with in the loop above; here only the default namespace
        // matters.
        if (prefix != 0) return;
        const std::u16string_view nameSpace = prefixes->NameSpaceOf({});
        // Only the element can say that names without a prefix are in no namespace.
        TagNote::AddPrefix(nameSpace.empty() ? Element().note : item.note, {}, nameSpace);
    });
}

/// One that the element's type does not have.
void ObjectReader::KeepAttribute(const Attribute& attribute) {
    // Of the attributes in the instance namespace only type and nil are kept. Those not given in
    // the document and the declarations are left out.
    const bool isOfInstance = attribute.name.nameSpace == kInstanceNameSpace;
    if (!form_.keepsNotes || !attribute.isGiven || attribute.name.IsDeclaration() ||
        (isOfInstance && !attribute.IsType() && !attribute.IsNil()))
        return;
    // The attribute has no item of its own, so both its prefixes and its value go into the note of
    // the element.
    KeepPrefixes(Element(), attribute.value, attribute.IsType());
    TagNote::AddAttribute(Element().note, attribute.name, attribute.value);
}

/// `isThere`: the card holds the value at its place.
void ObjectReader::HandOver(OpenNode& item, std::string_view value, Extent extent, bool isThere) {
    const uint16_t type = item.node->type;
    const auto length = static_cast<uint32_t>(value.size());
    item.begin = extent.begin;
    // An item without fault or note whose value lies in the card takes a single call. It is
    // neither begun nor ended, so the watcher is told and the node popped here instead of in
    // Close.
    if (item.fault == 0 && isThere && item.note.empty()) {
        if (services_.addItem(&services_, type, value.data(), extent.begin, length) == 0) RefuseType(type);
        if (watcher_) {
            const size_t size = Open().size();
            watcher_->Object(*item.node, size > 1 ? Open()[size - 2].node : nullptr, size - 1, extent);
        }
        Open().Pop();
        return;
    }
    // A fault or a note can only be given between begin and end, so this way opens the object,
    // passes the data and lets Close send both.
    Begin(item);
    // Data of another form have to lie in the card as they are.
    if (!services_.itemData(&services_, value.data(), extent.begin, length, 0, 0) && item.node->isGroup)
        item.fault = SERVICE_FAULT_PRESENTATION;
    Close(extent.end);
}

// --------------------------------------------------------------------------------------------------------- the prolog

void ObjectReader::StartDocument(uint32_t begin) {
    // Expects no objects left open from a document before: the stack is emptied without ending
    // them for the host.
    Open().Clear();
    // The entries are known by the address of their text, which holds for one document only. Kept
    // longer, an address used again could yield the id of another name.
    knownNames_.fill({});
    last_ = begin;
    skipping_ = Skipping::Nothing;
    rebuilt_.clear();
    rebuiltNames_.clear();
    OpenNode& root = Open().Push(model_.Root(), begin);
    // A root that is a group begins before any tag is seen. One that is an item waits for its
    // element and is handed over at its end.
    if (root.node->isGroup) Begin(root);
    elementNames_.clear();
    Comment("Start of document");
}

void ObjectReader::Declaration(std::span<const Attribute> attributes, Extent extent) {
    const auto named = std::ranges::find(attributes, u"encoding", [](const Attribute& one) { return one.name.local; });
    if (named != attributes.end()) Comment("Input document encoding=\"", named->value, "\"");
    const Match& match = matcher_.Find({kDeclarationName, {}});
    // Layers that Enter closes now end where the declaration begins.
    last_ = extent.begin;
    if (match) {
        // The index that the declaration's own node will have: with from = 0 and one part it is 1.
        // It is taken now because looking up the attributes overwrites the match.
        const size_t outer = match.from + match.parts.size();
        Enter(match, extent.begin);
        StartTag tag;
        tag.tag = extent;
        if (!attributes.empty()) tag.attributeArea = {attributes.front().whole.begin, attributes.back().whole.end};
        if (Open().Top().node->isGroup) {
            for (const Attribute& attribute : attributes) TakeAttribute(attribute, tag);
            last_ = std::max(last_, tag.attributeArea.end);
            // First goes what the attributes opened inside the declaration, then the declaration
            // itself, which ends with its tag.
            CloseTo(outer + 1);
            Close(extent.end);
        } else {
            AddMarkup(Open().Top(), extent);
        }
    }
    last_ = extent.end;
}

/// One with parts is taken apart by its own syntax, like data of another form inside an element.
void ObjectReader::DocumentType(Extent extent) {
    const Match& match = matcher_.Find({kDocumentTypeName, {}});
    if (match) {
        // The last part is entered without being begun. HandOver begins it, and a group would
        // otherwise be begun twice.
        Enter(match, extent.begin, 1);
        AddMarkup(matcher_.Enter(match.parts.back(), extent.begin), extent);
    }
    last_ = extent.end;
}

// ----------------------------------------------------------------------------------------------------------- elements

/// The parser has one text for all elements of a name, as long as the document lasts.
NameId ObjectReader::IdOf(std::u16string_view name) {
    constexpr uint64_t kSpreadsAllBits = 0x9E3779B97F4A7C15;
    const size_t hash = TypeModel::Hash()(name);
    // Each name has one slot, chosen from the upper bits of the product, and a newcomer replaces
    // what is there.
    KnownName& known = knownNames_[(hash * kSpreadsAllBits >> 32) % knownNames_.size()];
    // The address tells the text but not its length, so the hash is compared too. Names that no
    // type has are remembered as well. The text must stay in place during the document; attribute
    // names are looked up in the model directly.
    if (known.text != name.data() || known.hash != hash) known = {name.data(), hash, model_.Find(name)};
    return known.id;
}

/// A type's own name may hold the prefix that documents use: "soap:Body". Unknown where no type has it.
NameId ObjectReader::IdWithPrefix(const Name& name) {
    if (name.prefix.empty() || !model_.HasPrefixes()) return kUnknownName;
    // For the prefix "soap" and the name "Body" this looks for "soap:Body". The buffer is a member
    // so that its memory serves again.
    qualified_.assign(name.prefix).append(u":").append(name.local);
    return model_.Find(qualified_);
}

// A type without a name takes any element. Namespaces are not compared here.
bool ObjectReader::IsNamed(const TypeNode& node, const Name& name) {
    return node.name == kUnknownName || node.name == model_.Find(name.local) || node.name == IdWithPrefix(name);
}

// From the narrowest to the widest: the name with its prefix, the local name in its namespace,
// then a type for any element. The order matters, as a type for any element would otherwise take
// what has a type of its own. The result is the matcher's and is overwritten by its next search;
// without a find it is empty.
const Match& ObjectReader::FindElement(const Name& name) {
    if (const NameId id = IdWithPrefix(name); id != kUnknownName)
        if (const Match& match = matcher_.Find({id, {}})) return match;
    if (const Match& match = matcher_.Find({IdOf(name.local), name.nameSpace})) return match;
    return matcher_.Find({kAnyElement, name.nameSpace});
}

/// Tells the run log how an element was looked for.
void ObjectReader::TellSearch(const Name& name, const Match& match) {
    if (!watcher_) return;
    size_t around = Open().size() - 1;
    while (around > 0 && !Open()[around].isOfTag) --around;
    const std::u16string& parent = Open()[around].node->localName;
    // A type without a name was found as one for any element, and the log tells of it as a second
    // search.
    const bool isAny = match && matcher_.PartOf(match).node->name == kUnknownName;
    const bool isNamed = match && !isAny;
    Comment("Finding Element ", name.local, " with namespace ", name.nameSpace, " in ", parent);
    Comment(name.local, isNamed ? " Element is found under " : " Element is not found under ", parent);
    if (isNamed) return;
    Comment("Searching for any Element in ", parent);
    Comment(isAny ? " Any Element is found under " : " Any Element is not found under ", parent);
}

void ObjectReader::StartElement(const StartTag& tag, const TextRun& before) {
    constexpr uint32_t kAskEvery = 64;
    // Asks at the elements 0, 64, 128 and so on, to spare the call for the others.
    if (elements_++ % kAskEvery == 0) stream_.StopIfAsked();
    TellText(before);
    Comment("Received StartElement : ", tag.name.local);
    // Filled only with a watcher; EndElement takes names off under the same condition.
    if (watcher_) elementNames_.emplace_back(tag.name.local);
    if (skipping_ != Skipping::Nothing) {
        // Counts the depth below the element that began the skipping, so that its own end tag can
        // be told from those inside. Refused with one child, the count goes 1, 2, 1, 0.
        ++skipped_;
        if (rebuiltNames_.empty()) return;
        Escape(std::u16string(before.text), false, rebuilt_);
        return RebuildStart(tag);
    }
    if (!EnterElement(tag, before)) {
        RefuseElement(tag.name);
        skipping_ = Skipping::Unknown;
        // The refused element counts itself. Nothing was opened for it, so its end tag has nothing
        // to close.
        skipped_ = 1;
        return;
    }
    OpenNode& element = Open().Top();
    // Has to be set before the attributes are taken, because Element() finds the node for their
    // notes by it.
    element.isOfTag = true;
    last_ = tag.tag.end;
    const bool isOfAnyName = element.node->name == kUnknownName;
    // An item of any name keeps its markup and begins at the tag; another one holds only its
    // content and begins behind it.
    if (!element.node->isGroup) element.begin = isOfAnyName ? tag.tag.begin : tag.tag.end;
    if (element.node->isGroup) {
        TakeAttributes(tag, element.begin);
    } else if (!isOfAnyName) {
        for (const Attribute& attribute : tag.attributes) KeepAttribute(attribute);
    }
    // Looks at the top again, since the attributes may have opened a chosen type inside the
    // element.
    if (isOfAnyName && !Open().Top().node->isGroup) {
        // The elements inside belong to the markup and get no types. They are only counted until
        // EndElement hands over the whole.
        skipping_ = Skipping::Markup;
        skipped_ = 1;
        stream_.Hold(element.begin);
        KeepOuterPrefixes(tag);
        // A tag of length 0 has no place in the card, so its markup is written anew from here on.
        if (tag.tag.Length() == 0) RebuildStart(tag);
    }
}

/// Opens the element's type, and the layers on the way.
bool ObjectReader::EnterElement(const StartTag& tag, const TextRun& before) {
    // For a tag from 10 to 30 with attributes from 13 to 29, a node begins at 10 if groups begin
    // at the tag, at 13 if it takes attributes, and else at 30.
    const auto beginOf = [&](const TypeNode& node) {
        if (form_.groupsBeginAtTag) return tag.tag.begin;
        return node.takesAttributes && tag.attributeArea.Length() != 0 ? tag.attributeArea.begin : tag.tag.end;
    };
    OpenNode& root = Open()[0];
    // Holds for the first element only, as StartElement then marks the root as opened by a tag.
    if (root.node->role == Role::Element && !root.isOfTag && Open().size() == 1) {
        // The card's type is the document's element.
        const bool isIt = IsNamed(*root.node, tag.name);
        // Another name fails here, unless the root merely stands for its parts; then the element
        // is looked for among these.
        if (isIt || !root.node->standsForParts) return isIt;
    }
    const Match* match = &FindElement(tag.name);
    TellSearch(tag.name, *match);
    // Text before the tag is placed first and may close layers or use up a part, so the element
    // has to be looked for again.
    if (!before.text.empty() && PlaceText(before, match)) match = &FindElement(tag.name);
    if (!*match) return false;
    // Marks the element around the new one. KeepsBlanks reads this at its end tag, where blanks
    // behind a child do not count as content.
    for (size_t i = Open().size(); i-- > 0;) {
        if (!Open()[i].isOfTag) continue;
        Open()[i].hasElements = true;
        break;
    }
    const uint16_t part = match->parts.back();
    Enter(*match, tag.tag.begin, 1);
    // Where the node begins depends on its type, so 0 stands in until the node is known. Begin
    // reads the value and has to come after.
    OpenNode& element = matcher_.Enter(part, 0);
    element.begin = beginOf(*element.node);
    if (element.node->isGroup) Begin(element);
    return true;
}

/// The type that xsi:type names lies among the parts of its element.
void ObjectReader::EnterChosenType(const StartTag& tag, uint32_t begin) {
    for (const Attribute& attribute : tag.attributes) {
        if (!attribute.IsType()) continue;
        const size_t colon = attribute.value.find(u':');
        // In "x:Foo" the local name is "Foo". A colon at the very end does not count, and the
        // whole value is taken as the name. Without a prefix the namespace of the element is used.
        const bool hasPrefix = colon != attribute.value.npos && colon + 1 < attribute.value.size();
        const std::u16string_view local = hasPrefix ? attribute.value.substr(colon + 1) : attribute.value;
        const std::u16string_view nameSpace =
            hasPrefix ? prefixes->NameSpaceOf(attribute.value.substr(0, colon)) : tag.name.nameSpace;
        const size_t element = Open().size() - 1;
        const NameId type = model_.Find(local);
        if (type == kUnknownName) return;
        const Match& match = matcher_.Find({type | kTypeBit, nameSpace});
        // Only a type below the element's own node is entered. A match further out would make
        // Enter close the element itself. If nothing fits, the element simply stays without a
        // chosen type.
        if (match && match.from == element) Enter(match, begin);
        return;
    }
}

void ObjectReader::TakeAttributes(const StartTag& tag, uint32_t begin) {
    if (tag.attributes.empty()) return;
    // What belongs to the element itself comes before its type, which would have to end for it. So does the type's own
    // name before the attributes of what is named.
    for (const Attribute& attribute : tag.attributes) {
        if (!attribute.IsNil()) continue;
        isNil_ = attribute.IsTrue();
        TakeAttribute(attribute, tag);
    }
    EnterChosenType(tag, begin);
    for (const Attribute& attribute : tag.attributes)
        if (attribute.IsType()) TakeAttribute(attribute, tag);
    // They come in any order, while a layer for some of them is there once.
    std::vector<const Attribute*> outside;
    for (const Attribute& attribute : tag.attributes) {
        if (attribute.IsNil() || attribute.IsType()) continue;
        // Such an attribute would close the layer, and a later one that belongs there would find
        // it used up. If a and c lie in the layer and b outside, the document's order a, b, c is
        // taken as a, c, b.
        if (Open().Top().node->takesNothingElse && !FitsHere(attribute)) {
            outside.push_back(&attribute);
        } else {
            TakeAttribute(attribute, tag);
        }
    }
    for (const Attribute* attribute : outside) TakeAttribute(*attribute, tag);
    last_ = tag.tag.end;
    while (Open().Top().node->role == Role::Attributes) Close(std::max(tag.attributeArea.end, Open().Top().begin));
}

// Foretells what EnterElement would find, without opening or closing anything. The type is left in
// awaited_, which TakesAttribute and IsRatherAttribute read, so this or TakesDeclaration has to
// come before them. While elements are skipped it stays null, and TakesAttribute then agrees to
// everything.
bool ObjectReader::Takes(const Name& element) {
    awaited_ = nullptr;
    if (skipping_ != Skipping::Nothing) return true;
    const OpenNode& root = Open()[0];
    const bool isRoot = root.node->role == Role::Element && !root.isOfTag && Open().size() == 1;
    if (isRoot && IsNamed(*root.node, element)) {
        awaited_ = root.node;
        return true;
    }
    if (isRoot && !root.node->standsForParts) return false;
    const Match& match = FindElement(element);
    if (match) awaited_ = matcher_.PartOf(match).node;
    return awaited_ != nullptr;
}

// On a failure awaited_ keeps what it held.
bool ObjectReader::TakesDeclaration(std::u16string_view name) {
    const Match& match = matcher_.Find({kDeclarationName, {}});
    if (!match || matcher_.PartOf(match).node->localName != name) return false;
    awaited_ = matcher_.PartOf(match).node;
    return true;
}

// The search is not exact: an attribute in no namespace may also match a type that is in one.
bool ObjectReader::HasAttribute(const TypeNode& element, const Name& name) {
    const NameId withPrefix = IdWithPrefix(name), local = model_.Find(name.local);
    return (withPrefix != kUnknownName && matcher_.MayHold(element, {withPrefix | kAttributeBit, {}, false})) ||
           (local != kUnknownName && matcher_.MayHold(element, {local | kAttributeBit, name.nameSpace, false}));
}

bool ObjectReader::TakesAttribute(const Name& attribute, bool namesType) {
    if (!awaited_ || attribute.nameSpace == kInstanceNameSpace) return true;
    // A type without parts has no place for attributes, except for the one that names a type, or
    // when it keeps the whole markup of any element.
    if (!awaited_->isGroup) return namesType || awaited_->name == kUnknownName;
    // The types that it may choose lie among its parts, and in layers of these.
    std::vector<const TypeNode*> types = {awaited_};
    // The list grows while it is walked, hence the index. Each type enters it once, which ends the
    // walk even when types contain each other.
    for (size_t i = 0; i < types.size(); ++i) {
        const TypeNode& type = *types[i];
        if (HasAttribute(type, attribute) || matcher_.MayHold(type, {kAnyAttribute, {}, false})) return true;
        for (const TypePart& part : type.parts) {
            const bool isOfTag = part.node && (type.partsAreTypes || part.node->isChosenByType ||
                                               (part.node->IsLayer() && part.node->role != Role::Element));
            if (isOfTag && std::ranges::find(types, part.node) == types.end()) types.push_back(part.node);
        }
    }
    return false;
}

// When the awaited type can hold both an element and an attribute of the name, the element wins.
bool ObjectReader::IsRatherAttribute(const Name& name) {
    if (name.nameSpace == kInstanceNameSpace) return true;
    if (!awaited_) return false;
    const NameId local = model_.Find(name.local);
    const bool isElement = local != kUnknownName && matcher_.MayHold(*awaited_, {local, name.nameSpace, false});
    return !isElement && HasAttribute(*awaited_, name);
}

// For an attribute that comes after its start tag was dealt with. It is wrapped into a tag of its
// own, whose extents are those of the attribute. False means that nothing was taken, because
// elements are being skipped or no type fits.
bool ObjectReader::AddLateAttribute(const Attribute& attribute) {
    if (skipping_ != Skipping::Nothing || (!FindAttribute(attribute.name) && !matcher_.Find({kAnyAttribute, {}})))
        return false;
    StartTag tag;
    tag.attributes = {&attribute, 1};
    tag.tag = tag.attributeArea = attribute.whole;
    TakeAttributes(tag, attribute.whole.begin);
    return true;
}

/// By its name alone; null without a type for it.
const Match* ObjectReader::FindAttribute(const Name& name) {
    const auto find = [&](NameId id, std::u16string_view nameSpace) -> const Match* {
        const Match* match = id == kUnknownName ? nullptr : &matcher_.Find({id | kAttributeBit, nameSpace});
        return match && *match ? match : nullptr;
    };
    if (const Match* match = find(IdWithPrefix(name), {})) return match;
    // The local part of "xmlns:a" is "a", and without this test the declaration would be taken for
    // an attribute of that name.
    return name.prefix == kXmlns ? nullptr : find(model_.Find(name.local), name.nameSpace);
}

bool ObjectReader::FitsHere(const Attribute& attribute) {
    const Match* known = FindAttribute(attribute.name);
    const Match& match = known ? *known : matcher_.Find({kAnyAttribute, {}});
    // True if nothing has to be closed for it: with three open nodes the match has to start at
    // index 2.
    return match && match.from + 1 == Open().size();
}

void ObjectReader::TakeAttribute(const Attribute& attribute, const StartTag& tag) {
    const Name& name = attribute.name;
    const Match* match = FindAttribute(name);
    const bool isKnown = match != nullptr;
    if (!isKnown) {
        // Declarations and attributes of the instance namespace are no errors without a type. They
        // go into the note, if anywhere, and not to a type for any attribute.
        if (name.IsDeclaration() || name.nameSpace == kInstanceNameSpace) return KeepAttribute(attribute);
        match = &matcher_.Find({kAnyAttribute, {}});
    }
    if (!*match) {
        return Refuse(
            kNoAttributeType,
            FormatTemplate("No type to assign attribute data was found \n[element name: %s, namespace: %s, "
                           "attribute name: %s, current input data offset: %d]",
                           tag.name.local, tag.name.nameSpace, name.local, tag.tag.begin),
            FormatTemplate("the card has no type for the attribute '%s' of '%s'", name.local, tag.name.local));
    }
    const uint16_t part = match->parts.back();
    // The layers around begin where the tag's attributes begin, since others may join them; the
    // node itself begins at its own attribute. One without a place in the card lends its position
    // to both.
    Enter(*match, attribute.whole.Length() != 0 ? tag.attributeArea.begin : attribute.whole.begin, 1);
    OpenNode& node = matcher_.Enter(part, attribute.whole.begin);
    if (node.node->isGroup) return AddParts(attribute, isKnown);
    // A writer names the types of its own card.
    if (!attribute.IsType()) KeepPrefixes(node, attribute.value, node.node->holdsNames);
    if (isKnown) return AddItem(node, attribute.value, attribute.valueExtent);
    // One of any name keeps it.
    const std::u16string prefix = PrefixOf(name);
    // Without a prefix, or with "xml", the attribute means the same anywhere, and its bytes in the
    // card will do.
    const bool isDeclared = prefix.empty() || prefix == u"xml";
    if (isDeclared && attribute.whole.Length() != 0) return AddMarkup(node, attribute.whole);
    std::u16string markup;
    // With another prefix the value has to carry the declaration. For p:a it is the declaration of
    // p, a blank, and then p:a with its quoted value.
    if (!isDeclared) markup = DeclarationOf({prefix, std::u16string(name.nameSpace)}) + u' ';
    if (!prefix.empty()) markup += prefix + u':';
    AddItem(node, markup.append(name.local) + ToUtf16(InQuotes(ToUtf8(attribute.value))), attribute.whole);
}

/// One that the document leaves out has none there.
std::u16string ObjectReader::PrefixOf(const Name& attribute) {
    // Only an attribute in a namespace but without a prefix needs one made up. When PrefixFor
    // knows none for the namespace, "own" serves.
    if (!attribute.prefix.empty() || attribute.nameSpace.empty()) return std::u16string(attribute.prefix);
    if (attribute.nameSpace == kXmlNameSpace) return u"xml";
    const std::string prefix = PrefixFor(ToUtf8(attribute.nameSpace));
    return prefix.empty() ? u"own" : ToUtf16(prefix);
}

/// An attribute may have its value in a part of its own, and one of any name its name in another one before.
void ObjectReader::AddParts(const Attribute& attribute, bool isKnown) {
    Begin(Open().Top());
    const size_t count = Open().Top().node->parts.size();
    const Extent nameExtent{attribute.whole.begin,
                            attribute.whole.begin + static_cast<uint32_t>(attribute.name.local.size())};
    const auto add = [&](size_t part, std::u16string_view text, Extent extent) {
        // The top is read anew on each call, because entering a part pushes a node and may move
        // the entries. A part that is absent or is a group is passed over in silence.
        const TypeNode* node = part < count ? Open().Top().node->parts[part].node : nullptr;
        if (node && !node->isGroup) AddItem(matcher_.Enter(static_cast<uint16_t>(part), extent.begin), text, extent);
    };
    // A known attribute has its value in part 0; one of any name has its name in part 0 and its
    // value in part 1.
    if (!isKnown) add(0, attribute.name.local, nameExtent);
    add(isKnown ? 0 : 1, attribute.value, attribute.valueExtent);
    Close(attribute.whole.end);
}

void ObjectReader::EndElement(Extent tag, const TextRun& before) {
    TellText(before);
    if (watcher_) {
        Comment("Received EndElement : ", elementNames_.back());
        elementNames_.pop_back();
    }
    // Comes before the count below, as the end tags of nested elements belong to the markup too.
    if (!rebuiltNames_.empty()) RebuildEnd(before);
    if (skipping_ != Skipping::Nothing && --skipped_ > 0) return;
    // Of the skipped elements only one kept as markup has an open node, and it goes on to be
    // handed over.
    if (std::exchange(skipping_, Skipping::Nothing) == Skipping::Unknown) return;
    OpenNode& top = Open().Top();
    if (!top.node->isGroup) {
        const bool isMarkup = top.node->name == kUnknownName;
        // Markup reaches to the end of the end tag, other content to its beginning.
        const Extent content{top.begin, std::max(isMarkup ? tag.end : tag.begin, top.begin)};
        stream_.Release();
        // Asked now, because handing over the item takes it off the stack. For the root that
        // leaves the stack empty, and EndDocument closes nothing more.
        const bool isRoot = Open().size() == 1;
        if (isMarkup) {
            AddMarkup(top, content);
        } else {
            KeepPrefixes(top, before.text, top.node->holdsNames);
            AddItem(top, before, content);
        }
        if (isRoot) end_ = tag.end;
        last_ = tag.end;
        return;
    }
    if (before.text.empty()) {
        AddMissingText(tag.begin);
    } else {
        PlaceText(before, nullptr);
    }
    while (!Open().Top().isOfTag) Close(Open().Top().node->role == Role::Element ? tag.begin : last_);
    // Close reads isNil_, so it is reset only afterwards. For the root it stays set, since that
    // one is closed by EndDocument.
    if (Open().size() > 1) {
        Close(tag.begin);
        isNil_ = false;
    } else {
        Open().Top().isOfTag = false;  // the card's own object ends with the document
    }
    last_ = tag.end;
}

// What is inside the root ends at last_, the root itself at the end of the document. The stack is
// empty already if the root was an item.
void ObjectReader::EndDocument(uint32_t end) {
    if (Open().size() > 1) CloseTo(1);
    if (!Open().empty()) Close(end);
    end_ = end;
    Comment("End of document");
}

// -------------------------------------------------------------------------------------------------------------- texts

/// Blanks count in mixed content, and when an element holds nothing else.
bool ObjectReader::KeepsBlanks(const Match* next) const {
    // A null next means an end tag follows. From the inside out, a mixed layer decides for the
    // blanks; at the first node opened by a tag they count only if an end tag follows and no
    // element came before.
    const OpenNodes& open = matcher_.Open();
    if (next && *next && matcher_.Holds(*next).isMixed) return true;
    for (size_t i = open.size(); i-- > 0;) {
        if (open[i].node->isMixed) return true;
        if (open[i].isOfTag) return !next && !open[i].hasElements;
    }
    return false;
}

/// False when nothing has changed.
bool ObjectReader::PlaceText(const TextRun& text, const Match* next) {
    const bool isBlank = IsBlank(text.text);
    // Leaves before any search, so the match the caller holds is still good. This is the one way
    // to return false.
    if (isBlank && !KeepsBlanks(next)) return false;
    // A text type right before the found element takes the text, and the way to the element leads
    // there too. Its part is one less than the element's.
    if (next && *next && matcher_.TextBefore(*next)) {
        const auto part = static_cast<uint16_t>(next->parts.back() - 1);
        Enter(*next, text.extent.begin, 1);
        AddText(part, text);
        return true;
    }
    // This search overwrites the match that next may point to. From here on the result is true
    // even if the text finds no place, so that the caller searches again.
    const Match& match = matcher_.Find({kTextName, {}});
    if (match) {
        const uint16_t part = match.parts.back();
        Enter(match, text.extent.begin, 1);
        AddText(part, text);
        return true;
    }
    if (!isBlank) Refuse(kNoType, "type for mixed data not found", "there is text where the card has no type for it");
    return true;
}

void ObjectReader::AddText(uint16_t part, const TextRun& text) {
    // Read before the text is entered, which makes another node the top.
    const bool isMixed = Open().Top().node->isMixed;
    OpenNode& item = matcher_.Enter(part, text.extent.begin);
    // Behind an element, a text can no longer bring declarations for the tag before both.
    KeepPrefixes(isMixed ? Element() : item, text.text, item.node->holdsNames);
    AddItem(item, text, text.extent);
    last_ = text.extent.end;
}

/// Tells the run log of a text that the card holds in another form.
void ObjectReader::TellText(const TextRun& text) {
    if (!watcher_ || text.text.empty()) return;
    constexpr std::u16string_view kEscaped = u"&<>`'\"";
    const bool isMarked = stream_.View(text.extent).find("<![CDATA[") != std::string_view::npos;
    // Of escaped characters only one at the start of the text is noticed, and it is told in the
    // same words as a CDATA section.
    if (isMarked || kEscaped.find(text.text[0]) != kEscaped.npos) Comment("CDATA detected");
}

/// An element without text has an empty one, when its type wants one.
void ObjectReader::AddMissingText(uint32_t at) {
    // Spares the search when the element's own type leads to no text at all.
    if (Open().Top().isOfTag && Open().Top().node->WaysTo(kTextName).empty()) return;
    const Match& match = matcher_.Find({kTextName, {}});
    // Mixed content and a text that may be left out need no empty item.
    if (!match || matcher_.Holds(match).isMixed || matcher_.PartOf(match).minimum == 0) return;
    const uint16_t part = match.parts.back();
    Enter(match, at, 1);
    // The empty run lies at the end tag with length 0.
    AddText(part, {{}, {at, at}});
}

// ------------------------------------------------------------------------------------------------------------- errors

/// The innermost part that may be passed over takes the error; the card's own object never is one.
bool ObjectReader::PassesOver(uint8_t fault) {
    OpenNodes& open = Open();
    // Ends one above the index of the node sought, and at 1 if only the root is left. The result
    // is then false, and no fault is set.
    size_t restart = open.size();
    while (restart > 1 && !open[restart - 1].isRestart) --restart;
    if (restart <= 1) return false;
    // With four open nodes and the restart at index 2, node 2 gets the component fault and node 3,
    // the top, the given one. If the top is the restart itself, it alone is marked.
    for (size_t i = restart - 1; i + 1 < open.size(); ++i) open[i].fault = SERVICE_FAULT_COMPONENT;
    open.Top().fault = fault;
    return true;
}

// The plain text goes to the report on types, with the offset last_; the other goes out with the
// code and whether an open part took the error.
void ObjectReader::Refuse(int16_t code, std::string text, std::string plain, bool isLack) {
    reports_.TellOfTypes(last_, std::move(plain), isLack);
    reports_.Add(code, std::move(text), PassesOver(SERVICE_FAULT_COMPONENT));
}

void ObjectReader::RefuseElement(const Name& name) {
    // Nothing but the root is open and no tag has opened it, so the document's first element did
    // not fit the card at all.
    if (Open().size() == 1 && !Open()[0].isOfTag) {
        return Refuse(kInvalid,
                      "There is a mismatch between the typetree and input data. All type objects are not built.",
                      FormatTemplate("the card is no document of the element '%s'", name.local));
    }
    // No way from the element's type to the name means that the card lacks it there. If there is
    // one, the type exists, and the count or the order is at fault, which calls for another
    // message.
    const bool isLack = Element().node->WaysTo(model_.Find(name.local)).empty();
    Refuse(kNoType,
           FormatTemplate("No type to assign data was found \n[element name: %s, namespace: %s, current input "
                          "data offset: %d]",
                          name.local, name.nameSpace, last_),
           isLack ? FormatTemplate("the card has no type for the element '%s' there", name.local)
                  : FormatTemplate("the element '%s' is there too often, or one before it is missing", name.local),
           isLack);
}

}  // namespace weft::xml
