/*
 * Writes the tags, attributes and escaped values around the engine's groups and items, a piece at
 * each call. SelectCard goes first and clears everything when another card or a new document
 * begins; after that StartGroup, Item and EndGroup have to come nested, since groups_ is a stack
 * and state_ carries what the open tags have declared. Markup is put together in UTF-8 and passes
 * through Encoded before a Place copies it into the engine's buffer. Values take their own path
 * through WriteValue, which checks, renames, escapes and converts them.
 */
#include "xml/objects/markup_writer.h"

#include <algorithm>

#include "host/texts.h"
#include "xml/parse/escapes.h"
#include "xml/parse/tag_places.h"

namespace weft::xml {
namespace {

constexpr std::string_view kLineEnd = "\r\n";
constexpr std::string_view kInstance = "http://www.w3.org/2001/XMLSchema-instance";
constexpr std::string_view kXml = "http://www.w3.org/XML/1998/namespace";
constexpr std::string_view kEncoding = "encoding";

// Also refuses U+FFFE and U+FFFF, which are valid UTF-8 but forbidden in XML; their bytes are EF
// BF BE and EF BF BF. Control characters pass here, and Encode looks for them.
bool IsWholeUtf8(std::string_view text) {
    if (std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; })) return true;
    return IsUtf8(text) && text.find("\xEF\xBF\xBE") == text.npos && text.find("\xEF\xBF\xBF") == text.npos;
}

}  // namespace

// Takes two spellings, "urn:a&p" and "urn:a p", the latter followed by a blank or an ampersand.
// The prefix xmlns stands for names without a prefix and is kept as an empty one.
CardNameSpaces::CardNameSpaces(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r\n";
    for (;;) {
        text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
        if (text.empty()) return;
        std::string_view entry = text.substr(0, text.find_first_of(kBlanks));
        text.remove_prefix(entry.size());
        std::string_view prefix;
        // The last ampersand divides, as the namespace may hold others: "urn:x?a&b&p" gives
        // "urn:x?a&b" and p.
        if (const size_t divider = entry.rfind('&'); divider != entry.npos) {
            prefix = entry.substr(divider + 1);
            entry = entry.substr(0, divider);
        } else {
            text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
            prefix = text.substr(0, text.find_first_of(" \t\r\n&"));
            text.remove_prefix(std::min(prefix.size() + 1, text.size()));
        }
        // The first entry of a namespace wins; a second prefix for it is dropped.
        if (!entry.empty() && !PrefixOf(entry))
            entries_.push_back({std::string(entry), prefix == "xmlns" ? std::string() : std::string(prefix)});
    }
}

// Null means that the card does not know the namespace, an empty text that it is the one of names
// without a prefix. The pointer leads into entries_ and ends with them.
const std::string* CardNameSpaces::PrefixOf(std::string_view nameSpace) const {
    const auto found = std::ranges::find(entries_, nameSpace, &Entry::nameSpace);
    return found == entries_.end() ? nullptr : &found->prefix;
}

bool CardNameSpaces::Has(std::string_view prefix) const {
    return std::ranges::find(entries_, prefix, &Entry::prefix) != entries_.end();
}

/// One of the engine's buffers; absent for the half of a tag that was not asked for.
class MarkupWriter::Place {
  public:
    // The length starts at zero, so a buffer into which nothing is put reads as empty and not as
    // what the last call left.
    Place(char* buffer, uint32_t* length) : buffer_(buffer), length_(length) {
        if (length_) *length_ = 0;
    }
    /// A text that does not fit must not go missing.
    void Put(std::string_view text) {
        if (!buffer_ || !length_) return;
        // The subtraction cannot go below zero: the length starts at 0 and grows only by what has
        // passed this test.
        if (text.size() > XML_EXIT_BUFFER_SIZE - *length_) {
            hasFailed_ = true;
            return;
        }
        text.copy(buffer_ + *length_, text.size());
        *length_ += static_cast<uint32_t>(text.size());
    }
    Result Outcome() const { return hasFailed_ ? kInvalid : kValid; }

  private:
    char* buffer_;
    uint32_t* length_;
    bool hasFailed_ = false;
};

MarkupWriter::MarkupWriter(const CompiledMap& map, const TypeModel::FactsOf& factsOf, const MarkupForm& form,
                           CharsetCode native)
    : map_(map), factsOf_(factsOf), form_(form), items_(native) {}

void MarkupWriter::SelectCard(ServiceTable& services) {
    // In the middle of a document the rest must not run, as it would forget the open groups and
    // the encoding.
    if (card_ == services.wCard && !services.xml.bNewCard) return;
    card_ = services.wCard;
    state_ = {};
    groups_.clear();
    tags_.clear();
    declaring_.clear();
    named_.reset();
    encoding_ = Encoding(std::string("UTF-8"));
    const CardRecord& card = map_.Cards()[services.wCard];
    nameSpaces_ = CardNameSpaces(map_.Text(Pool::XmlTexts, card.xmlNamespaces));
    const uint16_t metadata = map_.Types()[card.type].metadata;
    // With a DTD no namespaces are declared at all. keepsNameSpaces_ asks for more: a schema, and
    // names that tell their form or a card that lists namespaces.
    hasNameSpaces_ = metadata != XML_VALIDATE_DTD;
    keepsNameSpaces_ = metadata == XML_VALIDATE_SCHEMA && (form_.namesTellForm || !nameSpaces_.Entries().empty());
}

const TypeFacts& MarkupWriter::FactsOf(uint16_t type) {
    const auto [place, isNew] = facts_.try_emplace(type);
    if (isNew) place->second = factsOf_(map_, type);
    return place->second;
}

/// Empty when the encoding lacks a character, as names have no other way to hold it.
std::string MarkupWriter::Encoded(std::string_view text) {
    if (encoding_.IsUtf8()) return std::string(text);
    std::string out;
    return encoding_.Encode(ToUtf16(text), out) ? out : std::string();
}

// An empty answer may mean the default namespace, one that the card does not list, or a card with
// a DTD. The prefix xml is bound by the standard and needs no declaration.
std::string MarkupWriter::PrefixOf(const TypeFacts& facts) const {
    if (facts.nameSpace == kXml) return "xml";
    const std::string* prefix = hasNameSpaces_ ? nameSpaces_.PrefixOf(facts.nameSpace) : nullptr;
    return prefix ? *prefix : std::string();
}

std::string MarkupWriter::NameOf(const TypeFacts& facts) const {
    const std::string prefix = PrefixOf(facts);
    return prefix.empty() ? facts.name : prefix + ":" + facts.name;
}

// `all` asks for the whole list of the card; without it only a change of the default is written.
// `plain` is the default in force, read and then updated. It looks into nameSpaces_ or into the
// facts, which therefore have to outlive it.
std::string MarkupWriter::Declarations(const TypeFacts& facts, bool all, std::string_view& plain) const {
    const bool choosesPlain = keepsNameSpaces_ && PrefixOf(facts).empty();
    std::string out;
    for (const CardNameSpaces::Entry& entry : nameSpaces_.Entries()) {
        // A default of the card that is not the namespace of this element is left out, as a tag
        // can hold only one xmlns. With urn:a as default, p for urn:b and an unprefixed element in
        // urn:c the result is xmlns:p="urn:b" xmlns="urn:c".
        if (!all || (choosesPlain && entry.prefix.empty() && entry.nameSpace != facts.nameSpace)) continue;
        out += (entry.prefix.empty() ? " xmlns" : " xmlns:" + entry.prefix) + InQuotes(entry.nameSpace);
        if (entry.prefix.empty()) plain = entry.nameSpace;
    }
    // Also reached by inner elements: one in no namespace below a default gets xmlns="".
    if (choosesPlain && plain != facts.nameSpace) {
        out += " xmlns" + InQuotes(facts.nameSpace);
        plain = facts.nameSpace;
    }
    return out;
}

// Tags are kept as bytes of the current encoding with the prefixes of the current card, which is
// why Use and SelectCard clear them.
const MarkupWriter::Tags& MarkupWriter::TagsOf(uint16_t type) {
    const auto [place, isNew] = tags_.try_emplace(type);
    if (!isNew) return place->second;
    const std::string name = NameOf(FactsOf(type));
    place->second = {Encoded("<" + name + ">"), Encoded("</" + name + ">")};
    return place->second;
}

/// What was kept with the object that is copied.
TagNote MarkupWriter::NoteOf(const XmlExitCallBlock& call) const {
    if (!form_.namesTellForm) return {};  // in such documents prefixes are parts of names
    TagNote note = TagNote::Read({call.lpNote, call.dwNoteLength});
    // The attributes belong to the type that they were read with, while the prefixes are needed by
    // the value wherever it goes.
    if (!call.bNoteIsOfType) note.attributes.clear();
    return note;
}

/// What a prefix of another document is called in the open tag. Adds its declaration, where there is none. `nameSpace`:
/// ="urn:p", as declarations have it.
std::string MarkupWriter::PrefixHere(const std::string& prefix, const std::string& nameSpace,
                                     std::string& declarations) {
    constexpr std::string_view kOwn = "own";
    const auto ofCard = std::ranges::find(nameSpaces_.Entries(), prefix, &CardNameSpaces::Entry::prefix);
    const bool isOfCard = ofCard != nameSpaces_.Entries().end();
    // The prefix of the card serves only when it means the same and its declaration already stands
    // in an open tag.
    if (isOfCard && !prefix.empty() && InQuotes(ofCard->nameSpace) == nameSpace && state_.hasDeclarations)
        return prefix;
    const auto ofTag = std::ranges::find(state_.kept, prefix, &Binding::prefix);
    const bool isOfTag = ofTag != state_.kept.end();
    if (isOfTag && ofTag->nameSpace == nameSpace) return prefix;
    // An empty prefix counts as taken, since declaring it would move the element itself. Prefixes
    // that begin with own are replaced as well, or they could meet one that OwnPrefix makes later
    // for the same tag. If the card has p for urn:a, a p for urn:x becomes own1 with
    // xmlns:own1="urn:x".
    const bool isTaken = prefix.empty() || isOfCard || isOfTag || prefix == "xsi" || prefix.starts_with(kOwn);
    const std::string here = isTaken ? OwnPrefix() : prefix;
    declarations += " xmlns:" + here + nameSpace;
    state_.kept.push_back({here, nameSpace});
    return here;
}

/// Any prefix does for an attribute, while only some values tell that they hold names.
std::string MarkupWriter::PrefixOfAttribute(const std::string& prefix, const std::string& nameSpace,
                                            std::string& declarations) {
    // Searches by namespace, so two attributes of one namespace share a declaration.
    const auto same = std::ranges::find(state_.kept, nameSpace, &Binding::nameSpace);
    return same == state_.kept.end() ? PrefixHere(prefix, nameSpace, declarations) : same->prefix;
}

/// The declarations that a copied value needs, where its prefixes are not those of here. Names whose prefix is taken
/// get another one.
std::string MarkupWriter::KeptPrefixes(const TagNote& note) {
    std::string kept;
    // Renamings hold for the value that is written next; those of the last one would change its
    // names wrongly.
    renamings_.clear();
    for (const auto& [prefix, nameSpace] : note.prefixes) {
        // Names without a prefix need nothing when they are in no namespace or in the default that
        // is in force here.
        if (prefix.empty() && (nameSpace.empty() || nameSpace == state_.plainNameSpace)) continue;
        const std::string here = PrefixHere(prefix, InQuotes(nameSpace), kept);
        // Kept with the colon, so that one replacement serves both cases: "p:" becomes "own1:",
        // and the empty prefix of a default becomes "own1:" too.
        if (here != prefix) renamings_.push_back({prefix.empty() ? prefix : prefix + ":", here + ":"});
    }
    return kept;
}

/// From here on names without a prefix are in no namespace, which the element itself may have to be in.
void MarkupWriter::LeaveNameSpace(const TypeFacts& facts, std::string& name, std::string& declarations) {
    const std::string plain = " xmlns" + InQuotes(state_.plainNameSpace);
    // The tag may already declare the default that is being left, and a second xmlns would make it
    // ill-formed.
    if (const size_t at = declarations.find(plain); at != declarations.npos) declarations.erase(at, plain.size());
    // An element without a prefix would leave its namespace together with the value, so it gets
    // one: <a xmlns="urn:a"> becomes <own1:a xmlns:own1="urn:a" xmlns="">.
    if (PrefixOf(facts).empty()) {
        const std::string own = OwnPrefix();
        declarations += " xmlns:" + own + InQuotes(facts.nameSpace);
        name = own + ":" + name;
        // The end tag has to repeat the new name, which the one from TagsOf does not have.
        ownEnd_ = Encoded("</" + name + ">");
    }
    declarations += " xmlns=\"\"";
    state_.plainNameSpace = {};
}

/// Those that the element's type does not have.
std::string MarkupWriter::KeptAttributes(const TagNote& note, bool isNil) {
    std::string kept;
    for (const TagNote::Attribute& attribute : note.attributes) {
        const bool isOfInstance = attribute.nameSpace == kInstance;
        // StartElement has written nil itself, and an attribute may stand only once in a tag.
        if (isNil && isOfInstance && attribute.name == "nil") continue;
        const std::string* const known = nameSpaces_.PrefixOf(attribute.nameSpace);
        // The card's prefix is of use only once its declarations are out; otherwise the attribute
        // has to bring one.
        std::string prefix = known && state_.hasDeclarations ? *known : std::string();
        if (attribute.nameSpace == kXml) {
            prefix = "xml";
        } else if (prefix.empty() && isOfInstance) {
            prefix = "xsi";
            if (!state_.declaresInstance) kept += " xmlns:xsi" + InQuotes(kInstance);
            state_.declaresInstance = true;
        } else if (prefix.empty() && !attribute.nameSpace.empty()) {
            prefix = PrefixOfAttribute(attribute.prefix, InQuotes(attribute.nameSpace), kept);
        }
        // The value of xsi:type is a name with a prefix of the other document. It is changed by
        // renamings_, so KeptPrefixes has to run before this method.
        const bool isName = isOfInstance && attribute.name == "type";
        kept += " " + (prefix.empty() ? std::string() : prefix + ":") + attribute.name +
                InQuotes(isName ? WithPrefixesOfHere(attribute.value) : attribute.value);
    }
    return kept;
}

// Replaces prefixes and copies all between them: with "p:" renamed to "own1:", "p:a q:b" becomes
// "own1:a q:b".
std::string MarkupWriter::WithPrefixesOfHere(std::string_view names) const {
    std::string renamed;
    size_t copied = 0;
    ForEachName(names, [&](size_t at, size_t length) {
        // The colon is taken along; a length of 0 gives the empty prefix, which finds the renaming
        // of a default.
        const std::string_view prefix = names.substr(at, length == 0 ? 0 : length + 1);
        const auto found = std::ranges::find(renamings_, prefix, &Renaming::prefix);
        if (found == renamings_.end()) return;
        renamed.append(names.substr(copied, at - copied)).append(found->own);
        copied = at + prefix.size();
    });
    return renamed.append(names.substr(copied));
}

Result MarkupWriter::StartElement(const XmlExitCallBlock& call, bool breaksLine, Place& start, bool isNil) {
    const uint16_t type = call.wType;
    const TypeFacts& facts = FactsOf(type);
    // What follows belongs to one tag. Left over from the last one, it would hide declarations
    // that this tag needs.
    ownEnd_.clear();
    state_.kept.clear();
    state_.declaresInstance = false;
    state_.ownPrefixes = 0;
    if (breaksLine) start.Put(Encoded(kLineEnd));
    const bool isQualified = !facts.nameSpace.empty() && nameSpaces_.PrefixOf(facts.nameSpace);
    // The card's declarations go on the outermost element that calls for them; as long as
    // hasDeclarations is set, the elements inside leave them out.
    const bool declares = !state_.hasDeclarations && hasNameSpaces_ && !nameSpaces_.Entries().empty() &&
                          (form_.declaresAlways || isQualified);
    std::string declarations = Declarations(facts, declares, state_.plainNameSpace);
    if (isNil) {
        const std::string* prefix = nameSpaces_.PrefixOf(kInstance);
        // An empty prefix will not do, because the default namespace does not reach attributes.
        const bool isDeclared = prefix && !prefix->empty();
        if (!isDeclared) declarations += " xmlns:xsi" + InQuotes(kInstance);
        declarations += " " + (isDeclared ? *prefix : "xsi") + ":nil=\"true\"";
        state_.declaresInstance = !isDeclared;
    }
    state_.elementNameSpace = facts.nameSpace;
    if (declares) {
        state_.hasDeclarations = true;
        // Remembered for Syntax, which has to show the declarations of a type that was written
        // with them.
        declaring_.insert(type);
    }
    std::string name = NameOf(facts);
    if (call.lpNote) {
        const TagNote note = NoteOf(call);
        // Such an entry says that the copied value has names that are in no namespace.
        const bool isPlain = std::ranges::any_of(note.prefixes, [](const TagNote::Prefix& prefix) {
            return prefix.prefix.empty() && prefix.nameSpace.empty();
        });
        // Goes before KeptPrefixes, which compares with the default in force; that in turn fills
        // renamings_ and the prefixes that KeptAttributes uses.
        if (isPlain && !state_.plainNameSpace.empty()) LeaveNameSpace(facts, name, declarations);
        declarations += KeptPrefixes(note);
        declarations += KeptAttributes(note, isNil);
    }
    // The kept tag is right when nothing is declared: where LeaveNameSpace changes the name, it
    // adds declarations too.
    const std::string tag = declarations.empty() ? TagsOf(type).start : Encoded("<" + name + declarations + ">");
    // The name has a character that the encoding lacks.
    if (tag.empty()) return kInvalid;
    start.Put(tag);
    return start.Outcome();
}

Result MarkupWriter::StartGroup(ServiceTable& services) {
    XmlExitCallBlock& call = services.xml;
    SelectCard(services);
    Place start(call.lpStart, call.lpdwStartLength);
    const TypeFacts& facts = FactsOf(call.wType);
    const bool isAroundMixed = IsMixedHere();
    // Saves the state as it was before the tag, for EndGroup to return to. A group without a tag
    // takes over whether the text around it is mixed, as its parts stand directly in that text.
    groups_.push_back(
        {call.wType, state_, facts.isMixed || (!facts.hasTag && isAroundMixed), facts.role == Role::Attribute});
    if (facts.role == Role::Declaration) {
        // Has to come before the first markup, so that "<?xml" is already in the encoding of the
        // declaration.
        if (Encoding own(facts.charset); facts.charset != kCharsetNative && own) Use(std::move(own));
        start.Put(Encoded("<?xml"));
        state_.isInDeclaration = true;
        return start.Outcome();
    }
    if (facts.role == Role::Attribute) {
        state_.attributeParts = 0;
        // The closing quote has to wait for EndGroup, so what StartAttribute puts at the end goes
        // nowhere.
        Place none(nullptr, nullptr);
        return StartAttribute(call, start, none);
    }
    if (!facts.hasTag) return kValid;
    // A break is written in front of a first child only, since elements end with one of their own.
    // Inside mixed text it would become content.
    const Result result = StartElement(call, state_.breaksBefore && !isAroundMixed, start);
    // Copied to the group, as the next element inside clears ownEnd_.
    groups_.back().end = ownEnd_;
    state_.breaksBefore = true;
    return result;
}

Result MarkupWriter::EndGroup(ServiceTable& services) {
    SelectCard(services);
    XmlExitCallBlock& call = services.xml;
    Place end(call.lpEnd, call.lpdwEndLength);
    // Ends have to come in the reverse order of the starts; another type leaves the stack as it
    // is.
    if (groups_.empty() || groups_.back().type != call.wType) return kUnexpected;
    const Group group = groups_.back();
    groups_.pop_back();
    // The group counts as not written, so what its tag had declared is forgotten and a later
    // element declares it again.
    if (call.bDropped) {
        state_ = group.before;
        return kValid;
    }
    const TypeFacts& facts = FactsOf(call.wType);
    if (facts.role == Role::Declaration) {
        end.Put(Encoded("?>\r\n"));
        state_.isInDeclaration = false;
        // The encoding that the declaration named begins behind "?>", which is therefore put
        // before the change.
        if (named_) Use(std::move(*named_));
        named_.reset();
        return end.Outcome();
    }
    if (group.isAttribute) {
        // StartAttribute had the ">" of the start tag taken back, so it is put again. A
        // declaration has none at this point.
        end.Put(Encoded(state_.isInDeclaration ? "\"" : "\">"));
        return end.Outcome();
    }
    if (!facts.hasTag) return kValid;
    end.Put(group.end.empty() ? TagsOf(call.wType).end : group.end);
    // The group is off the stack by now, so this asks about the parent, and an empty stack means
    // that the root has ended.
    if (!IsMixedHere() && (form_.breaksBehindRoot || !groups_.empty())) end.Put(Encoded(kLineEnd));
    state_.breaksBefore = false;
    // Declarations end with their element; what follows it must not rely on them.
    state_.hasDeclarations = group.before.hasDeclarations;
    state_.plainNameSpace = group.before.plainNameSpace;
    return end.Outcome();
}

Result MarkupWriter::Item(ServiceTable& services) {
    SelectCard(services);
    const State before = state_;
    const Result result = WriteItem(services);
    // Otherwise the second call would take the first for written: xmlns:xsi would be missing, or
    // an attribute's name would count as its value.
    if (services.xml.dwWantedRoom != 0) state_ = before;  // it comes again
    return result;
}

Result MarkupWriter::WriteItem(ServiceTable& services) {
    XmlExitCallBlock& call = services.xml;
    Place start(call.lpStart, call.lpdwStartLength), end(call.lpEnd, call.lpdwEndLength);
    const TypeFacts& facts = FactsOf(call.wType);
    call.bLacksValue = facts.withoutValue == WithoutValue::Impossible && *call.lpdwItemLength == 0;
    // Asked before the role, as the parts of an attribute group are pieces of its name and value
    // whatever they are themselves.
    if (!groups_.empty() && groups_.back().isAttribute) return WriteAttributePart(services, facts, end);
    if (facts.role == Role::Attribute) {
        const Result result = StartAttribute(call, start, end);
        return result < 0 ? result : WriteValue(services, facts, true);
    }
    if (facts.role == Role::Element && facts.hasTag) {
        const State before = state_;
        const bool isNil = facts.withoutValue == WithoutValue::Nil && *call.lpdwItemLength == 0;
        Result result = StartElement(call, state_.breaksBefore && !IsMixedHere(), start, isNil);
        if (result >= 0) result = WriteValue(services, facts, false);
        // ownEnd_ is filled only when LeaveNameSpace gave the element another name.
        end.Put(ownEnd_.empty() ? TagsOf(call.wType).end : ownEnd_);
        if (!IsMixedHere()) end.Put(Encoded(kLineEnd));
        state_.breaksBefore = false;
        state_.hasDeclarations = before.hasDeclarations;
        state_.plainNameSpace = before.plainNameSpace;
        // Failures are negative, so the smaller result is the one to report. Other such calls here
        // rest on the same order.
        return std::min(result, end.Outcome());
    }
    if (call.lpNote && state_.breaksBefore) {  // behind the start tag, which can still have declarations
        const std::string declarations = KeptPrefixes(NoteOf(call));
        // Counted in bytes of the encoding: the ">" takes 1 in UTF-8 and 2 in UTF-16. It is put
        // back behind the declarations.
        if (!declarations.empty()) *call.lpdwTakenBack = static_cast<uint32_t>(Encoded(">").size());
        if (!declarations.empty()) start.Put(Encoded(declarations + ">"));
    }
    state_.breaksBefore = false;
    return WriteValue(services, facts, false);
}

Result MarkupWriter::StartAttribute(const XmlExitCallBlock& call, Place& start, Place& end) {
    const TypeFacts& facts = FactsOf(call.wType);
    std::string before, prefix;
    if (call.lpNote) before = KeptPrefixes(NoteOf(call));
    // The card has no prefix for this namespace, so xsi is used and is declared once in a tag.
    const bool isInstance = facts.nameSpace == kInstance && !nameSpaces_.PrefixOf(facts.nameSpace);
    if (isInstance) {
        if (!state_.declaresInstance) before += " xmlns:xsi" + InQuotes(kInstance);
        state_.declaresInstance = true;
        prefix = "xsi:";
    } else if (LosesNameSpace(facts)) {
        // With q as the prefix proposed for urn:b, and free here, the attribute n becomes
        // xmlns:q="urn:b" q:n.
        prefix = PrefixOfAttribute(PrefixFor(facts.nameSpace), InQuotes(facts.nameSpace), before) + ":";
    }
    // The declaration has to be in the text before the attribute's name is added.
    if (NamesType(facts)) PrepareTypeName(before);
    before += " " + prefix;
    // Where a prefix was chosen above, the name follows without one: xsi names are taken bare, and
    // in the other case NameOf finds none.
    if (!facts.name.empty()) before += (isInstance ? facts.name : NameOf(facts)) + "=\"";
    const std::string markup = Encoded(before);
    if (markup.empty()) return kInvalid;
    start.Put(markup);
    const std::string quote = facts.name.empty() ? "" : "\"";  // one of any name has its own
    end.Put(Encoded(state_.isInDeclaration ? quote : quote + ">"));
    // The start tag is already written with its ">", which the attribute has to get in front of.
    if (!state_.isInDeclaration) *call.lpdwTakenBack = static_cast<uint32_t>(Encoded(">").size());
    return std::min(start.Outcome(), end.Outcome());
}

Result MarkupWriter::WriteAttributePart(ServiceTable& services, const TypeFacts& facts, Place& end) {
    // An attribute of any name gets that name as its first part, followed by =", and the later
    // parts are its value. StartGroup sets the count to zero.
    const bool isName = FactsOf(groups_.back().type).name.empty() && state_.attributeParts == 0;
    ++state_.attributeParts;
    if (isName) end.Put(Encoded("=\""));
    return std::min(end.Outcome(), WriteValue(services, facts, true));
}

/// For one attribute of the open tag.
std::string MarkupWriter::OwnPrefix() {
    // Numbers start again with each element and skip prefixes that the card uses: if it has own1,
    // the first is own2.
    for (;;) {
        std::string own = "own" + std::to_string(++state_.ownPrefixes);
        if (!nameSpaces_.Has(own)) return own;
    }
}

/// Whether the attribute is the xsi:type of the type that is open, whose name is in a namespace.
bool MarkupWriter::NamesType(const TypeFacts& attribute) const {
    return keepsNameSpaces_ && form_.namesTellForm && attribute.nameSpace == kInstance && attribute.name == "type" &&
           !groups_.empty();
}

/// The value's prefix is that of another document. Adds the declaration of the one here, if it needs any.
void MarkupWriter::PrepareTypeName(std::string& declarations) {
    const std::string_view nameSpace = FactsOf(groups_.back().type).nameSpace;
    typePrefix_.clear();
    // Without a prefix the name is read in the default namespace, so none is needed when that is
    // the right one.
    if (nameSpace.empty() || nameSpace == state_.plainNameSpace) return;
    const std::string* prefix = nameSpaces_.PrefixOf(nameSpace);
    const bool hasPrefix = prefix && !prefix->empty();
    // Renamed puts this in front of the value, so it has to be ready before WriteValue.
    typePrefix_ =
        (hasPrefix ? *prefix : PrefixOfAttribute(PrefixFor(nameSpace), InQuotes(nameSpace), declarations)) + ":";
}

/// An attribute of any name may bring the declaration of its prefix, which could be another one's here:
/// xmlns:p="urn:p" p:name="value".
std::string MarkupWriter::WithPrefixOfHere(std::string_view markup) {
    constexpr std::string_view kDeclaration = "xmlns:";
    // Without "=" both searches find nothing and the markup goes back as it came.
    const size_t nameEnd = markup.find('='), valueEnd = markup.find("\" ", nameEnd);
    if (!markup.starts_with(kDeclaration) || valueEnd == markup.npos) return std::string(markup);
    const std::string_view prefix = markup.substr(kDeclaration.size(), nameEnd - kDeclaration.size());
    const std::string declared(markup.substr(nameEnd, valueEnd + 1 - nameEnd));
    const std::string_view attribute = markup.substr(valueEnd + 2);
    // The declaration is for some other prefix, so nothing can be said about this attribute.
    if (!attribute.starts_with(std::string(prefix) + ":")) return std::string(markup);
    const std::string rest(attribute.substr(prefix.size()));
    // If the card has q for urn:p, xmlns:p="urn:p" p:name="value" becomes q:name="value", without
    // a declaration.
    for (const CardNameSpaces::Entry& entry : nameSpaces_.Entries())
        if (!entry.prefix.empty() && InQuotes(entry.nameSpace) == declared) return entry.prefix + rest;
    std::string declaration;
    const std::string here = PrefixOfAttribute(std::string(prefix), declared, declaration);
    // The blank in front of the declaration is dropped, as StartAttribute has already written one.
    return declaration.empty() ? here + rest : declaration.substr(1) + " " + here + rest;
}

/// An element of any name has the declarations that it needs. Without one for names without a prefix these are in no
/// namespace. Empty when nothing changes.
std::string MarkupWriter::OutOfNameSpaceOfHere(std::string_view markup) const {
    if (!keepsNameSpaces_ || state_.plainNameSpace.empty() || !markup.starts_with('<')) return {};
    const size_t nameEnd = markup.find_first_of(" \t\r\n/>");
    std::vector<AttributePlace> attributes;
    FindAttributes(markup, attributes);
    const bool isDeclared = std::ranges::any_of(attributes, [&](const AttributePlace& one) {
        return markup.substr(one.name.begin, one.name.Length()) == "xmlns";
    });
    // An element that sets its default itself, or has no names without a prefix, stays as it is.
    if (nameEnd == markup.npos || isDeclared || !HoldsPrefix(ToUtf16(markup), {})) return {};
    // Inserted right behind the name: <a>1</a> becomes <a xmlns="">1</a>.
    return std::string(markup.substr(0, nameEnd)) + " xmlns=\"\"" + std::string(markup.substr(nameEnd));
}

/// Without a prefix an attribute is in no namespace, whatever the default.
bool MarkupWriter::LosesNameSpace(const TypeFacts& attribute) const {
    // An attribute without a fixed name brings its prefix in its value, where WithPrefixOfHere
    // takes care of it.
    if (!keepsNameSpaces_ || attribute.name.empty() || attribute.nameSpace.empty()) return false;
    // Types whose names do not tell whether they are qualified have that of their element.
    return PrefixOf(attribute).empty() && (form_.namesTellForm || attribute.nameSpace != state_.elementNameSpace);
}

/// `reason`: what people are told behind the object's name and value.
Result MarkupWriter::Refuse(ServiceTable& services, const char* reason) {
    services.tellFault(&services, 0, reason);
    return kInvalid;
}

/// Markup out of a rule must not change what stands around it.
bool MarkupWriter::IsWhole(std::string_view markup, Encoding& item, bool isAttribute) {
    using Kind = FragmentCheck::Kind;
    const Kind kind = isAttribute ? Kind::Attributes : form_.anyNameHasTag ? Kind::Elements : Kind::Content;
    // The check reads UTF-8, so markup in other encodings is decoded for it first.
    if (item.IsUtf8()) return fragments_.IsWhole(markup, kind);
    std::u16string text;
    item.Decode(markup, text);
    return fragments_.IsWhole(ToUtf8(text), kind);
}

/// Hands the value back when it is not written as it is.
Result MarkupWriter::WriteValue(ServiceTable& services, const TypeFacts& facts, bool isAttribute) {
    XmlExitCallBlock& call = services.xml;
    if (!call.lpEscaped || *call.lpdwItemLength == 0) return kValid;
    const std::string_view given(static_cast<const char*>(call.lpItem), *call.lpdwItemLength);
    Encoding& item = items_.Of(facts.charset);
    // Checked before renaming, which cuts the text at quotes and brackets and relies on whole
    // markup.
    if (facts.HoldsMarkup() && !IsWhole(given, item, isAttribute))
        return Refuse(services, isAttribute ? "is no whole attribute" : "is no whole element");
    // Renaming compares bytes with ASCII signs, so it is left out for items in encodings that do
    // not hold ASCII as it is.
    const std::string renamed = item.HoldsAscii() ? Renamed(given, facts, isAttribute, call.lpNote) : std::string();
    const std::string_view value = renamed.empty() ? given : renamed;
    if (state_.isInDeclaration && facts.name == kEncoding) {
        if (const Result result = LearnEncoding(value, item); result < 0) {
            Refuse(services, "is no encoding that documents are written in; UTF-8 is one");
            // Gives the code of LearnEncoding and not the kInvalid of Refuse.
            return result;
        }
    }
    const bool isMarkup = facts.HoldsMarkup() || facts.role == Role::None || facts.role == Role::DocumentType;
    const Escaping escaping = isMarkup ? Escaping::None : isAttribute ? Escaping::Attribute : Escaping::Text;
    std::string out;
    if (const char* fault = Encode(value, item, escaping, out)) return Refuse(services, fault);
    // Nothing is handed back, so the engine's own item stands.
    if (out == given) return kValid;
    if (out.size() > call.dwEscapedRoom) {
        // Names the bytes that are needed. A number other than zero also makes Item restore the
        // state for the next attempt.
        call.dwWantedRoom = static_cast<uint32_t>(std::min<size_t>(out.size(), UINT32_MAX));
        return kInvalid;
    }
    out.copy(call.lpEscaped, out.size());
    *call.lpdwEscapedLength += static_cast<uint32_t>(out.size());
    return kValid;
}

/// The value with the prefixes of here. Empty when it stays as it is.
std::string MarkupWriter::Renamed(std::string_view value, const TypeFacts& facts, bool isAttribute, bool isCopied) {
    if (facts.HoldsMarkup()) return isAttribute ? WithPrefixOfHere(value) : OutOfNameSpaceOfHere(value);
    if (facts.holdsNames && isCopied && !renamings_.empty()) return WithPrefixesOfHere(value);
    // Changes what stands before the colon: with "q:" both "p:T" and "T" become "q:T". Without a
    // colon the search gives npos, and adding 1 makes it 0, so the whole value is kept.
    if (isAttribute && NamesType(facts)) return typePrefix_ + std::string(value.substr(value.find(':') + 1));
    return {};
}

/// As the document has it. Answers what is wrong with a value that cannot stand there.
const char* MarkupWriter::Encode(std::string_view value, Encoding& item, Escaping escaping, std::string& out) {
    constexpr const char* kForbidden = "has characters that no XML document may hold";
    constexpr const char* kLacking = "has characters that the document's encoding lacks";
    const bool escapes = escaping != Escaping::None, isAttribute = escaping == Escaping::Attribute;
    // Has to come first, as the short way below copies the bytes without decoding them.
    if (escapes && item.IsUtf8() && !IsWholeUtf8(value)) return kForbidden;
    // With the same encoding on both sides the bytes can stay. Only a value with a sign to escape
    // or refuse goes through Escape.
    if (item.HoldsAscii() && item.IsSameAs(encoding_)) {
        const auto isPlain = [&](char c) { return !IsForbidden(c) && !ReferenceTo(c, isAttribute); };
        if (escapes && !std::ranges::all_of(value, isPlain))
            return Escape(std::string(value), isAttribute, out) ? nullptr : kForbidden;
        out = value;
        return nullptr;
    }
    std::u16string text, escaped;
    item.Decode(value, text);
    if (!escapes) return encoding_.Encode(text, out) ? nullptr : kLacking;
    // Escaped before converting, so that the references are encoded with the rest.
    if (!Escape(text, isAttribute, escaped)) return kForbidden;
    return encoding_.EncodeValue(escaped, out) ? nullptr : kLacking;
}

/// The document goes on in the encoding that its declaration names. The declaration itself has to read the same in it.
Result MarkupWriter::LearnEncoding(std::string_view value, Encoding& item) {
    std::u16string name;
    item.Decode(value, name);
    Encoding encoding(ToUtf8(name));
    // Where the name leaves the order of bytes open, it is that of the declaration.
    if (encoding && encoding.BeginsWithMark() && encoding.UnitSize() == encoding_.UnitSize()) return kValid;
    // "<?xml" is already out and must be the same bytes in the new encoding: in a UTF-8 document
    // ISO-8859-1 passes, while UTF-16 ends in kWrongRoot.
    std::string declaration;
    if (!encoding || !encoding.Encode(u"<?xml ?>", declaration) || declaration != Encoded("<?xml ?>"))
        return kWrongRoot;
    // Waits for the end of the declaration, the rest of which still goes out in the old encoding.
    named_ = std::move(encoding);
    return kValid;
}

void MarkupWriter::Use(Encoding encoding) {
    encoding_ = std::move(encoding);
    // The kept tags are bytes of the old encoding.
    tags_.clear();
}

Result MarkupWriter::Syntax(ServiceTable& services) {
    SelectCard(services);
    XmlExitCallBlock& call = services.xml;
    Place start(call.lpStart, call.lpdwStartLength), end(call.lpEnd, call.lpdwEndLength);
    const TypeFacts& facts = FactsOf(call.wType);
    if (facts.role == Role::Element && facts.hasTag) {
        const bool holdsTag = call.bInput && form_.inputGroupsHoldTag && map_.Types()[call.wType].IsGroup();
        const bool isQualified = !facts.nameSpace.empty() && nameSpaces_.PrefixOf(facts.nameSpace);
        // With declaresAlways the answer depends on what StartElement has written so far, as it
        // alone fills declaring_.
        const bool declares = form_.declaresAlways ? declaring_.contains(call.wType) : isQualified;
        // A default of its own, so that showing a tag does not change the one in force in the
        // document.
        std::string_view plain;
        if (!holdsTag)
            start.Put(declares ? Encoded("<" + NameOf(facts) + Declarations(facts, true, plain) + ">")
                               : TagsOf(call.wType).start);
        end.Put(TagsOf(call.wType).end);
    } else if (facts.role == Role::Attribute) {
        start.Put(Encoded(facts.name + "=\""));
        end.Put(Encoded("\""));
    } else if (facts.role == Role::Declaration && !call.bInput) {
        start.Put(Encoded("<?xml"));
        end.Put(Encoded("?>"));
    }
    return std::min(start.Outcome(), end.Outcome());
}

}  // namespace weft::xml
