#include "xml/objects/markup_writer.h"

#include <algorithm>

#include "host/texts.h"

namespace weft::xml {
namespace {

constexpr std::string_view kLineEnd = "\r\n";
constexpr std::string_view kInstance = "http://www.w3.org/2001/XMLSchema-instance";
constexpr std::string_view kXml = "http://www.w3.org/XML/1998/namespace";
constexpr std::string_view kEncoding = "encoding";
constexpr std::string_view kMarkup = "&<>\"'";

/// Null for a character that stands for itself.
template <class Char>
const char* ReferenceTo(Char c, bool isAttribute) {
    switch (c) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        case '"':
            return "&quot;";
        case '\'':
            return "&apos;";
        case '\t':  // readers turn these into blanks when they stand in an attribute
            return isAttribute ? "&#9;" : nullptr;
        case '\n':
            return isAttribute ? "&#10;" : nullptr;
        case '\r':
            return "&#13;";  // readers turn a plain one into a line feed
        default:
            return nullptr;
    }
}

bool IsForbidden(char16_t c) {
    return (c < ' ' && c != '\t' && c != '\n' && c != '\r') || c >= 0xFFFE;
}
bool IsForbidden(char c) {
    return IsForbidden(static_cast<char16_t>(static_cast<unsigned char>(c)));
}

bool IsWholeUtf8(std::string_view text) {
    if (std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; })) return true;
    return IsUtf8(text) && text.find("\xEF\xBF\xBE") == text.npos && text.find("\xEF\xBF\xBF") == text.npos;
}

/// False when a character stands there that no document may hold.
template <class Text>
bool Escape(const Text& text, bool isAttribute, Text& out) {
    for (const auto c : text) {
        if (IsForbidden(c)) return false;
        if (const char* reference = ReferenceTo(c, isAttribute)) {
            while (*reference) out += static_cast<typename Text::value_type>(*reference++);
        } else {
            out += c;
        }
    }
    return true;
}

std::string InQuotes(std::string_view value) {
    std::string out = "=\"", text(value);
    Escape(text, true, out);
    return out + '"';
}

}  // namespace

CardNameSpaces::CardNameSpaces(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r\n";
    for (;;) {
        text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
        if (text.empty()) return;
        std::string_view entry = text.substr(0, text.find_first_of(kBlanks));
        text.remove_prefix(entry.size());
        std::string_view prefix;
        if (const size_t divider = entry.rfind('&'); divider != entry.npos) {
            prefix = entry.substr(divider + 1);
            entry = entry.substr(0, divider);
        } else {
            text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
            prefix = text.substr(0, text.find_first_of(" \t\r\n&"));
            text.remove_prefix(std::min(prefix.size() + 1, text.size()));
        }
        if (!entry.empty() && !PrefixOf(entry))
            entries_.push_back({std::string(entry), prefix == "xmlns" ? std::string() : std::string(prefix)});
    }
}

const std::string* CardNameSpaces::PrefixOf(std::string_view nameSpace) const {
    const auto found = std::ranges::find(entries_, nameSpace, &Entry::nameSpace);
    return found == entries_.end() ? nullptr : &found->prefix;
}

/// One of the engine's buffers; absent for the half of a tag that was not asked for.
class MarkupWriter::Place {
  public:
    Place(char* buffer, uint32_t* length) : buffer_(buffer), length_(length) {
        if (length_) *length_ = 0;
    }
    /// A text that does not fit must not go missing.
    void Put(std::string_view text) {
        if (!buffer_ || !length_) return;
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
    if (card_ == services.wCard) return;
    card_ = services.wCard;
    state_ = {};
    groups_.clear();
    tags_.clear();
    declaring_.clear();
    named_.reset();
    encoding_ = Encoding(std::string("UTF-8"));
    const CardRecord& card = map_.Cards()[services.wCard];
    nameSpaces_ = CardNameSpaces(map_.Text(Pool::XmlTexts, card.xmlNamespaces));
    hasNameSpaces_ = map_.Types()[card.type].metadata != XML_VALIDATE_DTD;
}

const TypeFacts& MarkupWriter::FactsOf(uint16_t type) {
    const auto [place, isNew] = facts_.try_emplace(type);
    if (isNew) place->second = factsOf_(map_, type);
    return place->second;
}

std::string MarkupWriter::Encoded(std::string_view text) {
    if (encoding_.IsUtf8()) return std::string(text);
    std::string out;
    encoding_.Encode(ToUtf16(text), out);
    return out;
}

std::string MarkupWriter::NameOf(const TypeFacts& facts) const {
    if (facts.nameSpace == kXml) return "xml:" + facts.name;
    if (!hasNameSpaces_ || facts.nameSpace.empty()) return facts.name;
    const std::string* prefix = nameSpaces_.PrefixOf(facts.nameSpace);
    return !prefix || prefix->empty() ? facts.name : *prefix + ":" + facts.name;
}

std::string MarkupWriter::Declarations() const {
    std::string all;
    for (const CardNameSpaces::Entry& entry : nameSpaces_.Entries())
        all += (entry.prefix.empty() ? " xmlns" : " xmlns:" + entry.prefix) + InQuotes(entry.nameSpace);
    return all;
}

const MarkupWriter::Tags& MarkupWriter::TagsOf(uint16_t type) {
    const auto [place, isNew] = tags_.try_emplace(type);
    if (!isNew) return place->second;
    const std::string name = NameOf(FactsOf(type));
    place->second = {Encoded("<" + name + ">"), Encoded("</" + name + ">")};
    return place->second;
}

Result MarkupWriter::StartElement(uint16_t type, bool breaksLine, Place& start) {
    const TypeFacts& facts = FactsOf(type);
    state_.declaresInstance = false;
    if (breaksLine) start.Put(Encoded(kLineEnd));
    const bool isQualified = !facts.nameSpace.empty() && nameSpaces_.PrefixOf(facts.nameSpace);
    const bool declares = !state_.hasDeclarations && hasNameSpaces_ && !nameSpaces_.Entries().empty() &&
                          (form_.declaresAlways || isQualified);
    if (!declares) {
        start.Put(TagsOf(type).start);
        return start.Outcome();
    }
    start.Put(Encoded("<" + NameOf(facts) + Declarations() + ">"));
    state_.hasDeclarations = true;
    declaring_.insert(type);
    return start.Outcome();
}

Result MarkupWriter::StartGroup(ServiceTable& services) {
    XmlExitCallBlock& call = services.xml;
    // A document begins anew, also behind one that was given up in its middle. Elements may hold their own type.
    if (call.wType == map_.Cards()[services.wCard].type && (groups_.empty() || !FactsOf(call.wType).hasTag))
        card_ = UINT32_MAX;
    SelectCard(services);
    Place start(call.lpStart, call.lpdwStartLength);
    const TypeFacts& facts = FactsOf(call.wType);
    const bool isAroundMixed = IsMixedHere();
    groups_.push_back({call.wType, state_, facts.isMixed || (!facts.hasTag && isAroundMixed)});
    if (facts.role == Role::Declaration) {
        if (Encoding own(facts.charset); facts.charset != kCharsetNative && own) Use(std::move(own));
        start.Put(Encoded("<?xml"));
        state_.isInDeclaration = true;
        return start.Outcome();
    }
    if (!facts.hasTag) return kValid;
    const Result result = StartElement(call.wType, state_.breaksBefore && !isAroundMixed, start);
    state_.breaksBefore = true;
    return result;
}

Result MarkupWriter::EndGroup(ServiceTable& services) {
    SelectCard(services);
    XmlExitCallBlock& call = services.xml;
    Place end(call.lpEnd, call.lpdwEndLength);
    if (groups_.empty() || groups_.back().type != call.wType) return kUnexpected;
    const Group group = groups_.back();
    groups_.pop_back();
    if (call.bDropped) {
        state_ = group.before;
        return kValid;
    }
    const TypeFacts& facts = FactsOf(call.wType);
    if (facts.role == Role::Declaration) {
        end.Put(Encoded("?>\r\n"));
        state_.isInDeclaration = false;
        if (named_) Use(std::move(*named_));
        named_.reset();
        return end.Outcome();
    }
    if (!facts.hasTag) return kValid;
    end.Put(TagsOf(call.wType).end);
    if (!IsMixedHere() && (form_.breaksBehindRoot || !groups_.empty())) end.Put(Encoded(kLineEnd));
    state_.breaksBefore = false;
    state_.hasDeclarations = group.before.hasDeclarations;
    return end.Outcome();
}

Result MarkupWriter::Item(ServiceTable& services) {
    SelectCard(services);
    XmlExitCallBlock& call = services.xml;
    Place start(call.lpStart, call.lpdwStartLength), end(call.lpEnd, call.lpdwEndLength);
    const TypeFacts& facts = FactsOf(call.wType);
    if (facts.role == Role::Attribute) {
        const Result result = StartAttribute(facts, start, end, *call.lpdwTakenBack);
        return result < 0 ? result : WriteValue(services, facts, true);
    }
    if (facts.role == Role::Element && facts.hasTag) {
        const State before = state_;
        Result result = StartElement(call.wType, state_.breaksBefore && !IsMixedHere(), start);
        if (result >= 0) result = WriteValue(services, facts, false);
        end.Put(TagsOf(call.wType).end);
        if (!IsMixedHere()) end.Put(Encoded(kLineEnd));
        state_.breaksBefore = false;
        state_.hasDeclarations = before.hasDeclarations;
        return std::min(result, end.Outcome());
    }
    state_.breaksBefore = false;
    return WriteValue(services, facts, false);
}

Result MarkupWriter::StartAttribute(const TypeFacts& facts, Place& start, Place& end, uint32_t& takenBack) {
    std::string before = " ";
    const bool isInstance = facts.nameSpace == kInstance && !nameSpaces_.PrefixOf(facts.nameSpace);
    if (isInstance && !state_.declaresInstance) before += "xmlns:xsi" + InQuotes(kInstance) + " ";
    if (isInstance) before += "xsi:";
    state_.declaresInstance |= isInstance;
    if (!facts.name.empty()) before += (isInstance ? facts.name : NameOf(facts)) + "=\"";
    start.Put(Encoded(before));
    const std::string quote = facts.name.empty() ? "" : "\"";  // one of any name has its own
    end.Put(Encoded(state_.isInDeclaration ? quote : quote + ">"));
    if (!state_.isInDeclaration) takenBack = static_cast<uint32_t>(Encoded(">").size());
    return std::min(start.Outcome(), end.Outcome());
}

/// Hands the value back when it is not written as it is.
Result MarkupWriter::WriteValue(ServiceTable& services, const TypeFacts& facts, bool isAttribute) {
    XmlExitCallBlock& call = services.xml;
    if (!call.lpEscaped || *call.lpdwItemLength == 0) return kValid;
    const std::string_view value(static_cast<const char*>(call.lpItem), *call.lpdwItemLength);
    const bool holdsMarkup = facts.name.empty() && (facts.role == Role::Element || isAttribute);
    const bool escapes = !holdsMarkup && facts.role != Role::None && facts.role != Role::DocumentType;
    Encoding& item = items_.Of(facts.charset);
    if (state_.isInDeclaration && facts.name == kEncoding) {
        if (const Result result = LearnEncoding(value, item); result < 0) return result;
    }
    if (escapes && item.IsUtf8() && !IsWholeUtf8(value)) return kInvalid;
    const bool isSame = item.IsSameAs(encoding_);

    std::string out;
    if (isSame && item.HoldsAscii()) {
        const auto isPlain = [&](char c) { return !IsForbidden(c) && !ReferenceTo(c, isAttribute); };
        if (!escapes || std::ranges::all_of(value, isPlain)) return kValid;
        if (!Escape(std::string(value), isAttribute, out)) return kInvalid;
    } else {
        std::u16string text, escaped;
        item.Decode(value, text);
        if (escapes && !Escape(text, isAttribute, escaped)) return kInvalid;
        if (!encoding_.Encode(escapes ? escaped : text, out)) return kInvalid;
        if (out == value) return kValid;
    }
    if (out.size() > call.dwEscapedRoom) return kInvalid;
    out.copy(call.lpEscaped, out.size());
    *call.lpdwEscapedLength += static_cast<uint32_t>(out.size());
    return kValid;
}

/// The document goes on in the encoding that its declaration names. The declaration itself has to read the same in it.
Result MarkupWriter::LearnEncoding(std::string_view value, Encoding& item) {
    std::u16string name;
    item.Decode(value, name);
    Encoding encoding(ToUtf8(name));
    // "UTF-16" leaves the order of bytes open: it is that of the declaration.
    if (encoding && encoding.UnitSize() == encoding_.UnitSize() && encoding.UnitSize() > 1) return kValid;
    std::string declaration;
    if (!encoding || !encoding.Encode(u"<?xml ?>", declaration) || declaration != Encoded("<?xml ?>"))
        return kWrongRoot;
    named_ = std::move(encoding);
    return kValid;
}

void MarkupWriter::Use(Encoding encoding) {
    encoding_ = std::move(encoding);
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
        const bool declares = form_.declaresAlways ? declaring_.contains(call.wType) : isQualified;
        if (!holdsTag)
            start.Put(declares ? Encoded("<" + NameOf(facts) + Declarations() + ">") : TagsOf(call.wType).start);
        end.Put(TagsOf(call.wType).end);
    } else if (facts.role == Role::Attribute) {
        start.Put(Encoded(facts.name + "=\""));
        end.Put(Encoded("\""));
    } else if (facts.role == Role::Declaration) {
        start.Put(Encoded("<?xml"));
        end.Put(Encoded("?>"));
    }
    return std::min(start.Outcome(), end.Outcome());
}

}  // namespace weft::xml
