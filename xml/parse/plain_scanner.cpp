/*
 * Reads plain XML directly from the bytes of a CardStream and tells a DocumentEvents of start and
 * end tags, with the text in front of them. Read picks ReadMarkup or ReadText by the next byte. A
 * step gives Done, Stops for what is malformed or not handled here, or NeedsMore: then Refill
 * loads bytes and the step runs again from at_. So markup is read with a local pointer and at_
 * moves only when it is complete, while text stays collected in text_. Loops over a character
 * class check no bounds, as the NUL behind the data has no class.
 */
#include "xml/parse/plain_scanner.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <utility>

#include "host/bytes.h"

namespace weft::xml {
namespace {

constexpr std::u16string_view kXml = u"http://www.w3.org/XML/1998/namespace";
constexpr std::u16string_view kXmlns = u"http://www.w3.org/2000/xmlns/";
constexpr std::u16string_view kDeclaring = u"xmlns";  // prefix of attributes that declare others

enum CharacterClass : uint8_t {
    kName = 1,   ///< of names without accents
    kBlank = 2,  ///< between attributes
    kText = 4,   ///< stands for itself in a text
    kValue = 8,  ///< ... and in the value of an attribute
};

// What is left out of a class makes the loops halt for special care. A carriage return is in
// neither kText nor kValue because it becomes a line feed or a space, and ']' is not in kText
// because it may begin the forbidden "]]>". Bytes from 0x80 on have no class at all.
constexpr std::array<uint8_t, 256> MakeClasses() {
    std::array<uint8_t, 256> classes{};
    for (int c = ' '; c < 0x80; ++c) {
        const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        if (isLetter || (c >= '0' && c <= '9') || c == '_' || c == '-' || c == '.' || c == ':') classes[c] |= kName;
        if (c != '<' && c != '&' && c != ']') classes[c] |= kText;
        if (c != '<' && c != '&' && c != '"' && c != '\'') classes[c] |= kValue;
    }
    for (const char c : {' ', '\t', '\r', '\n'}) classes[static_cast<uint8_t>(c)] |= kBlank;
    classes['\t'] |= kText;
    classes['\n'] |= kText;
    return classes;
}
constexpr std::array<uint8_t, 256> kClasses = MakeClasses();

bool Is(char c, CharacterClass wanted) {
    return (kClasses[static_cast<uint8_t>(c)] & wanted) != 0;
}

// Digits, '-', '.' and ':' lie below 'A', so the comparison rules them out.
bool IsNameStart(char c) {
    return Is(c, kName) && (c == '_' || c >= 'A');
}

/// Names are short: to call somebody for it would take longer. What is left behind the last whole word is compared with
/// some that was before.
bool BeginsWith(std::string_view text, const std::string& name) {
    constexpr size_t kWord = sizeof(uint64_t), kHalf = sizeof(uint32_t);
    const size_t size = name.size();
    if (text.size() < size) return false;
    const char *const a = text.data(), *const b = name.data();
    if (size >= kWord) {
        // The last word may overlap the one before, so nothing is read beyond the name. With 11
        // bytes the loop compares bytes 0 to 7 and the return compares 3 to 10; with 6 bytes the
        // two halves are 0 to 3 and 2 to 5.
        for (size_t at = 0; at + kWord < size; at += kWord)
            if (LoadLe64(a + at) != LoadLe64(b + at)) return false;
        return LoadLe64(a + size - kWord) == LoadLe64(b + size - kWord);
    }
    if (size >= kHalf) return LoadLe32(a) == LoadLe32(b) && LoadLe32(a + size - kHalf) == LoadLe32(b + size - kHalf);
    size_t at = 0;
    while (at < size && a[at] == b[at]) ++at;
    return at == size;
}

void SkipBlanks(const char*& at) {
    while (Is(*at, kBlank)) ++at;
}

void Widen(const char* from, const char* to, std::u16string& out) {
    AppendAscii({from, static_cast<size_t>(to - from)}, out);
}

// Takes whole code points. The negative value that U8_NEXT gives for broken UTF-8 fails the first
// comparison.
bool IsAllowed(int32_t c) {
    return (c >= ' ' || c == '\t' || c == '\n' || c == '\r') && c != 0xFFFE && c != 0xFFFF && c <= 0x10FFFF &&
           (c < 0xD800 || c > 0xDFFF);
}

void Append(int32_t c, std::u16string& out) {
    constexpr int32_t kFirstWide = 0x10000;
    if (c < kFirstWide) {
        out += static_cast<char16_t>(c);
    } else {
        // 0xD7C0 is 0xD800 less the 0x40 that 0x10000 leaves after the shift. U+1F600 gives 0xD7C0
        // + 0x7D = 0xD83D, then 0xDC00 + 0x200 = 0xDE00.
        out += static_cast<char16_t>(0xD7C0 + (c >> 10));
        out += static_cast<char16_t>(0xDC00 + (c & 0x3FF));
    }
}

}  // namespace

PlainScanner::PlainScanner(CardStream& stream, DocumentEvents& events, size_t mostLevels)
    : stream_(stream), events_(events), mostLevels_(mostLevels) {}

bool PlainScanner::Refill() {
    // Taken as an offset first, since pointers into the window do not survive ReadOn. The
    // beginning of a collected text is kept too, because FetchText may still have to get its
    // bytes.
    const uint32_t here = OffsetOf(at_);
    stream_.KeepFrom(text_.empty() ? here : std::min(textBegin_, here));
    const bool hasMore = stream_.ReadOn();
    Look(here);
    return hasMore;
}

/// The bytes move when more are read, or none.
void PlainScanner::Look(uint32_t begin) {
    const std::string_view rest = stream_.View({begin, UINT32_MAX});
    // With nothing to view, an empty literal provides the NUL that the loops halt at.
    window_ = at_ = rest.empty() ? "" : rest.data();
    end_ = window_ + rest.size();
    windowBegin_ = begin;
}

// True only when the data ended behind the root element and the stream has not failed. Without
// `readsBehind` the result is false even after a complete root element. `begin` has to lie at a
// '<', as text outside the root stops the reading.
bool PlainScanner::Read(uint32_t begin, bool readsBehind) {
    Look(begin);
    for (;;) {
        // Zero means that the root element has not ended; the end of a tag is never at offset 0.
        if (rootEnd_ != 0) {
            if (!readsBehind) return false;
            SkipBlanks(at_);
            if (at_ == end_ && !Refill()) return !stream_.HasFailed();
        }
        const Step step = *at_ == '<' ? ReadMarkup() : rootEnd_ != 0 ? Step::Stops : ReadText();
        if (step == Step::Stops) return false;
        // Nothing follows: what was only looked for ahead need not be there.
        if (step == Step::NeedsMore && !Refill() && std::exchange(isAtEnd_, true)) return false;
    }
}

// -------------------------------------------------------------------------------------------------------------- texts

/// What was taken so far stays when more has to be read.
PlainScanner::Step PlainScanner::ReadText() {
    if (open_.empty()) return Step::Stops;
    // Only the first piece sets the beginning. Text that goes on after a refill, a comment or a
    // marked section joins what was collected, since text_ is emptied only when a tag has been
    // told.
    if (text_.empty()) {
        textBegin_ = OffsetOf(at_);
        isAsThere_ = true;
    }
    Step step = Step::Done;
    while (step == Step::Done && *at_ != '<') {
        const char* plain = at_;
        while (Is(*plain, kText)) ++plain;
        AddPlain({at_, static_cast<size_t>(plain - at_)});
        at_ = plain;
        if (*at_ == '<') break;
        if (at_ == end_) return Step::NeedsMore;
        if (*at_ == ']') {
            // Needs no exception at the end of the data: an element is open here, and its end tag
            // alone takes more than three bytes.
            if (end_ - at_ < 3) return Step::NeedsMore;
            if (at_[1] == ']' && at_[2] == '>') return Step::Stops;
            AddPlain({at_++, 1});
            continue;
        }
        // Bytes left in the card come before this character, so they have to be in text_ before it
        // is appended. From here on the text differs from its bytes.
        FetchText();
        isAsThere_ = false;
        step = *at_ == '&' ? ReadReference(at_, text_) : ReadCharacter(at_, text_);
    }
    return step;
}

/// What follows much text need not be kept besides the card's bytes when all of it stands there as it is.
void PlainScanner::AddPlain(std::string_view bytes) {
    // Works because text that is there as it is has one UTF-16 unit for each byte. A text that
    // began at 100 and has 20 units goes on at 120; behind a comment of 10 bytes the next piece is
    // at 130, and isAsThere_ stays false for the rest of the text.
    const bool isBehind = textBegin_ + text_.size() + inCard_ == OffsetOf(bytes.data());  // and no comment between
    isAsThere_ = isAsThere_ && isBehind;
    // From here on text_ holds just the beginning and inCard_ counts the bytes that follow it.
    // Long runs of blanks are still copied, as only a text with something else in it may be left
    // in the card.
    if (isAsThere_ && text_.size() >= kLargeText && (inCard_ != 0 || !IsBlank(text_))) {
        inCard_ += static_cast<uint32_t>(bytes.size());
    } else {
        FetchText();
        AppendAscii(bytes, text_);
    }
}

/// Something else follows a text that was left in the card.
void PlainScanner::FetchText() {
    // Right only as long as nothing was appended to text_ since bytes were left out, so this has
    // to run before any other append.
    const auto begin = static_cast<uint32_t>(textBegin_ + text_.size());
    if (inCard_ != 0) AppendAscii(stream_.View({begin, begin + inCard_}), text_);
    inCard_ = 0;
}

/// One that does not stand for itself as a byte. Line ends become line feeds.
PlainScanner::Step PlainScanner::ReadCharacter(const char*& at, std::u16string& out) {
    constexpr int kLongest = 4;
    // Four bytes are the longest UTF-8 sequence; a carriage return also needs the byte behind it
    // to be known. Only at the end of the data may fewer do.
    if (at == end_ || (end_ - at < kLongest && !isAtEnd_)) return Step::NeedsMore;
    if (*at == '\r') {
        at += at[1] == '\n' ? 2 : 1;
        out += u'\n';
        return Step::Done;
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(at);
    int32_t length = 0, c = 0;
    U8_NEXT(bytes, length, static_cast<int32_t>(std::min<ptrdiff_t>(end_ - at, kLongest)), c);
    // What gets here below 0x80 is a control character or a NUL within the data, neither of which
    // is allowed, or the negative result for broken UTF-8.
    if (c < 0x80 || !IsAllowed(c)) return Step::Stops;
    at += length;
    Append(c, out);
    return Step::Done;
}

PlainScanner::Step PlainScanner::ReadReference(const char*& at, std::u16string& out) {
    // Counts the '&' and the ';'. The longest code point, "&#x10FFFF;", takes 10, which leaves
    // room for two leading zeros; anything longer stops the reading.
    constexpr size_t kLongest = 12;
    const std::string_view ahead(at, std::min<size_t>(end_ - at, kLongest));
    const size_t end = ahead.find(';');
    if (end == ahead.npos) return ahead.size() < kLongest && !isAtEnd_ ? Step::NeedsMore : Step::Stops;
    std::string_view name = ahead.substr(1, end - 1);
    int32_t c = 0;
    if (name.starts_with('#')) {
        const bool isHexadecimal = name.starts_with("#x");
        name.remove_prefix(isHexadecimal ? 2 : 1);
        const auto [rest, error] = std::from_chars(name.data(), name.data() + name.size(), c, isHexadecimal ? 16 : 10);
        // All digits must be used up, so "&#12a;" is refused, as are an empty number, one too
        // large for the type and a negative one. "&#13;" stays a carriage return, since only
        // ReadCharacter converts line ends.
        if (error != std::errc() || rest != name.data() + name.size() || c <= 0 || !IsAllowed(c)) return Step::Stops;
    } else {
        constexpr std::pair<std::string_view, char> kEntities[] = {
            {"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"quot", '"'}, {"apos", '\''}};
        const auto found = std::ranges::find(kEntities, name, &std::pair<std::string_view, char>::first);
        if (found == std::end(kEntities)) return Step::Stops;
        c = found->second;
    }
    at += end + 1;
    Append(c, out);
    return Step::Done;
}

TextRun PlainScanner::TextBefore(uint32_t tag) {
    using enum TextRun::Place;
    if (text_.empty()) return {{}, {tag, tag}, Both};
    const Extent extent{textBegin_, tag};
    // Catches a comment between the text and the tag, which AddPlain never saw. Three letters and
    // a comment of 8 bytes make an extent of 11 against a size of 3, so the text is not the same
    // as its bytes.
    const bool isAsThere = isAsThere_ && extent.Length() == text_.size() + inCard_;
    if (!isAsThere) FetchText();
    // Still set only when the text stands in the card as it is. Then text_ is just its beginning,
    // and the whole has to be read from the extent.
    const bool isLarge = std::exchange(inCard_, 0) != 0;
    return {text_, extent, isLarge ? Card : isAsThere ? Both : Text};
}

// ------------------------------------------------------------------------------------------------------------- markup

PlainScanner::Step PlainScanner::ReadMarkup() {
    constexpr std::string_view kComment = "<!--", kSection = "<![CDATA[";
    const std::string_view ahead(at_, std::min<size_t>(end_ - at_, kSection.size()));
    // As many bytes as the longest opening, so that a marked section cut by the window is not
    // taken for something else.
    if (ahead.size() < kSection.size() && !isAtEnd_) return Step::NeedsMore;
    const char second = at_[1];  // at worst the NUL behind the data
    if (second == '/') return ReadEndTag();
    if (IsNameStart(second)) return rootEnd_ == 0 ? ReadStartTag() : Step::Stops;
    if (ahead.starts_with(kComment)) return ReadSection(kComment, "--", false);
    if (ahead.starts_with(kSection) && !open_.empty()) return ReadSection(kSection, "]]>", true);
    // Document types, processing instructions and names that begin with a byte from 0x80 on end
    // here, and so does a marked section outside the root.
    return Step::Stops;
}

/// A comment or a marked section.
PlainScanner::Step PlainScanner::ReadSection(std::string_view begin, std::string_view end, bool isText) {
    if (isText) FetchText();
    // The size to go back to. When bytes are missing, the whole section is read again from its
    // beginning, and what it had appended would otherwise be there twice.
    const size_t before = text_.size();
    const char* at = at_ + begin.size();
    Step step = Step::Done;
    for (;; step = Step::Done) {
        const char* plain = at;
        while (Is(*plain, kText) && *plain != end[0]) ++plain;
        if (isText) Widen(at, plain, text_);
        at = plain;
        // One byte more than the end mark, because behind the "--" of a comment the next byte
        // decides.
        if (static_cast<size_t>(end_ - at) < end.size() + 1) {
            step = Step::NeedsMore;
        } else if (std::string_view(at, end.size()) == end) {
            break;
        } else if (static_cast<uint8_t>(*at) < 0x80 && *at != '\r' && *at >= ' ') {
            // Markup characters such as '<' and '&' mean nothing in here, and neither does a ']'
            // or '-' that does not begin the end mark.
            if (isText) text_ += static_cast<char16_t>(*at);
            ++at;
        } else {
            // The characters of a comment are checked like others but not kept.
            std::u16string ignored;
            step = ReadCharacter(at, isText ? text_ : ignored);
        }
        if (step != Step::Done) break;
    }
    at += end.size();
    // XML allows "--" in a comment only as part of its end.
    if (step == Step::Done && !isText && *at++ != '>') step = Step::Stops;
    if (step != Step::Done) {
        text_.resize(before);
        return step;
    }
    // A text that starts with a marked section begins at the opening of the section, so its extent
    // covers that markup.
    if (before == 0 && !text_.empty()) textBegin_ = OffsetOf(at_);
    if (isText) isAsThere_ = false;
    at_ = at;
    return Step::Done;
}

PlainScanner::KnownName* PlainScanner::NameAt(const char*& at) {
    // Documents repeat themselves: behind a name mostly comes the one that came there before.
    KnownName* const next = latestName_ ? latestName_->next : nullptr;
    if (next && BeginsWith({at, static_cast<size_t>(end_ - at)}, next->bytes)) {
        const char behind = at[next->bytes.size()];
        // The guess must be the whole name: "id" does not fit where "idref" stands. At the end of
        // the window the NUL lets a cut name pass, which is why callers ask for more when `at` has
        // reached end_.
        if (!Is(behind, kName) && static_cast<uint8_t>(behind) < 0x80) {
            at += next->bytes.size();
            return latestName_ = next;
        }
    }
    KnownName* const found = LookUpName(at);
    if (found && latestName_) latestName_->next = found;
    if (found) latestName_ = found;
    return found;
}

PlainScanner::KnownName* PlainScanner::LookUpName(const char*& at) {
    const char* const begin = at;
    while (Is(*at, kName)) ++at;
    const std::string_view bytes(begin, static_cast<size_t>(at - begin));
    if (bytes.empty() || static_cast<uint8_t>(*at) >= 0x80) return nullptr;
    // A cheap hash of length, first, middle and last byte. Names that share a place only push each
    // other out of recentNames_; names_ still has them. Pointers to its entries are kept there, in
    // latestName_ and in open_, so entries must not move.
    const size_t place = bytes.size() * 31 + static_cast<uint8_t>(bytes[0]) + static_cast<uint8_t>(bytes.back()) * 7 +
                         static_cast<uint8_t>(bytes[bytes.size() / 2]) * 13;
    KnownName*& recent = recentNames_[place % recentNames_.size()];
    if (recent && recent->bytes == bytes) return recent;

    KnownName& name = names_[std::string(bytes)];
    // Empty for a new entry and for one refused before, which is therefore checked again. One
    // colon at most is allowed, with a proper beginning on both sides: "x:id" has the prefix "x",
    // while "a:b:c", ":a" and "a:" are refused.
    if (name.bytes.empty()) {
        const size_t colon = bytes.find(':');
        const std::string_view prefix = bytes.substr(0, colon == bytes.npos ? 0 : colon);
        const std::string_view local = bytes.substr(colon == bytes.npos ? 0 : colon + 1);
        const bool isName = local.find(':') == local.npos && !local.empty() && IsNameStart(local[0]) &&
                            (colon == bytes.npos || (!prefix.empty() && IsNameStart(prefix[0])));
        if (!isName) return nullptr;
        name.bytes = bytes;
        Widen(prefix.data(), prefix.data() + prefix.size(), name.prefix);
        Widen(local.data(), local.data() + local.size(), name.local);
    }
    return recent = &name;
}

PlainScanner::Step PlainScanner::ReadStartTag() {
    // A tag cut by the window is read again from its '<', so leftovers of the earlier try have to
    // go.
    found_.clear();
    values_.clear();
    const char* at = at_ + 1;
    KnownName* name = NameAt(at);
    if (!name) return at == end_ ? Step::NeedsMore : Step::Stops;
    for (;;) {
        const char* const before = at;
        SkipBlanks(at);
        if (*at == '>' || *at == '/') break;
        if (at == end_) return Step::NeedsMore;
        // Attributes must be set apart by blanks.
        if (at == before) return Step::Stops;
        if (const Step step = ReadAttribute(at); step != Step::Done) return step;
    }
    const bool isEmpty = *at == '/';
    if (isEmpty && ++at == end_) return Step::NeedsMore;
    if (*at++ != '>') return Step::Stops;

    // Declarations hold for the whole tag.
    const size_t level = open_.size() + 1;
    if (level > mostLevels_) return Step::Stops;
    // Declare changes state that a second try would change again. So this comes only after the
    // whole tag is there, and no step below asks for more bytes.
    for (const OpenAttribute& attribute : found_)
        if (!Declare(attribute)) return Step::Stops;
    if (name->prefix == kDeclaring || !Resolve(*name)) return Step::Stops;
    attributes_.clear();
    for (const OpenAttribute& found : found_) {
        KnownName& of = *found.name;
        const bool isDeclaration = of.prefix == kDeclaring;
        if (!isDeclaration && !of.prefix.empty() && !Resolve(of)) return Step::Stops;
        // A default namespace does not hold for attributes: one without a prefix has none.
        const std::u16string_view nameSpace = isDeclaration       ? kXmlns
                                              : of.prefix.empty() ? std::u16string_view()
                                                                  : of.nameSpace;
        // These are views into values_, which stays as it is until the next start tag is read.
        attributes_.push_back({{of.local, nameSpace, of.prefix},
                               std::u16string_view(values_).substr(found.valueBegin, found.valueEnd - found.valueBegin),
                               found.whole,
                               found.value});
    }
    if (attributes_.size() > 1 && HasTwins()) return Step::Stops;

    StartTag tag;
    tag.name = {name->local, name->nameSpace, name->prefix};
    tag.tag = {OffsetOf(at_), OffsetOf(at)};
    tag.attributeArea = {tag.tag.end, tag.tag.end};
    if (!found_.empty()) tag.attributeArea = {found_.front().whole.begin, found_.back().whole.end};
    tag.attributes = attributes_;
    at_ = at;
    open_.push_back(name);
    ++eventCount_;
    events_.StartElement(tag, TextBefore(tag.tag.begin));
    text_.clear();
    // An empty element gets its end at once, with an extent of no length behind the tag. The text
    // must be cleared before, or it would be told twice.
    if (isEmpty) TellEnd({tag.tag.end, tag.tag.end});
    return Step::Done;
}

/// Whether the tag has an attribute twice.
bool PlainScanner::HasTwins() {
    // Up to 20 attributes take at most 190 comparisons. Beyond that, sorting keeps the time from
    // growing with the square of their number.
    constexpr size_t kFew = 20;
    const size_t count = attributes_.size();
    if (count <= kFew) {
        for (size_t i = 1; i < count; ++i)
            for (size_t before = 0; before < i; ++before)
                if (attributes_[i].name.IsSameAs(attributes_[before].name)) return true;
        return false;
    }
    // The prefix does not count: "a:x" and "b:x" are twins when both prefixes stand for the same
    // namespace.
    const auto key = [](const Attribute& attribute) {
        return std::pair(attribute.name.local, attribute.name.nameSpace);
    };
    std::vector<std::pair<std::u16string_view, std::u16string_view>> names(count);
    std::ranges::transform(attributes_, names.begin(), key);
    std::ranges::sort(names);
    return std::ranges::adjacent_find(names) != names.end();
}

PlainScanner::Step PlainScanner::ReadAttribute(const char*& at) {
    OpenAttribute attribute;
    const char* const begin = at;
    attribute.name = NameAt(at);
    if (at == end_) return Step::NeedsMore;
    if (!attribute.name) return Step::Stops;
    SkipBlanks(at);
    if (*at != '=') return at == end_ ? Step::NeedsMore : Step::Stops;
    SkipBlanks(++at);
    if (at == end_) return Step::NeedsMore;
    const char quote = *at++;
    if (quote != '"' && quote != '\'') return Step::Stops;
    const char* const value = at;
    // Positions instead of views, since values_ may move as it grows with further attributes.
    attribute.valueBegin = values_.size();
    if (const Step step = ReadValue(at, quote); step != Step::Done) return step;
    attribute.valueEnd = values_.size();
    // Leaves out the quotes, which `whole` includes. For x="ab" at offset 10 the value is 13 to 15
    // and the whole 10 to 16.
    attribute.value = {OffsetOf(value), OffsetOf(at)};
    ++at;
    attribute.whole = {OffsetOf(begin), OffsetOf(at)};
    found_.push_back(attribute);
    return Step::Done;
}

/// Up to its quote. Blanks of all kinds become spaces, unless they are references.
PlainScanner::Step PlainScanner::ReadValue(const char*& at, char quote) {
    for (;;) {
        const char* plain = at;
        while (Is(*plain, kValue)) ++plain;
        Widen(at, plain, values_);
        at = plain;
        Step step = Step::Done;
        if (at == end_) return Step::NeedsMore;
        if (*at == quote) return Step::Done;
        if (*at == '&') {
            step = ReadReference(at, values_);
        } else if (*at == '<') {
            return Step::Stops;
        } else if (*at == '"' || *at == '\'' || *at == '\t' || *at == '\n') {
            values_ += *at == '"' || *at == '\'' ? static_cast<char16_t>(*at) : u' ';
            ++at;
        } else {
            step = ReadCharacter(at, values_);
            // ReadCharacter has made one line feed of a carriage return, with or without a line
            // feed behind it, so the pair gives a single space.
            if (step == Step::Done && values_.back() == u'\n') values_.back() = u' ';
        }
        if (step != Step::Done) return step;
    }
}

PlainScanner::Step PlainScanner::ReadEndTag() {
    if (open_.empty()) return Step::Stops;
    const std::string& name = open_.back()->bytes;
    const char* at = at_ + 2;
    if (static_cast<size_t>(end_ - at) <= name.size()) return Step::NeedsMore;
    // Compares the name as written, prefix included. If a longer name stands there, its next
    // character is not a '>' and stops the reading below.
    if (!BeginsWith({at, name.size()}, name)) return Step::Stops;
    at += name.size();
    SkipBlanks(at);
    if (at == end_) return Step::NeedsMore;
    if (*at++ != '>') return Step::Stops;
    const Extent tag{OffsetOf(at_), OffsetOf(at)};
    at_ = at;
    TellEnd(tag);
    return Step::Done;
}

void PlainScanner::TellEnd(Extent tag) {
    // The event comes first, while the element and its declarations still hold; only then are they
    // taken back. Their level equals open_.size() because Declare counted the element before it
    // was pushed.
    const TextRun before = TextBefore(tag.begin);
    ++eventCount_;
    events_.EndElement(tag, before);
    text_.clear();
    while (!declarations_.empty() && declarations_.back().level == open_.size()) {
        // Goes back to what the declaration had hidden, from the latest to the earliest. The new
        // scope_ makes Resolve look up names again.
        innermost_[declarations_.back().prefix] = declarations_.back().hidden;
        declarations_.pop_back();
        ++scope_;
    }
    open_.pop_back();
    if (open_.empty()) rootEnd_ = tag.end;
}

// --------------------------------------------------------------------------------------------------------- namespaces

const std::u16string& PlainScanner::Kept(std::u16string_view nameSpace) {
    // A declaration outlasts its tag, but values_ is emptied at the next one, so the namespace is
    // stored here, once for all its uses.
    const auto found = nameSpaces_.find(nameSpace);
    return found == nameSpaces_.end() ? *nameSpaces_.emplace(nameSpace).first : *found;
}

/// Takes note of a namespace. False for those with rules of their own.
bool PlainScanner::Declare(const OpenAttribute& attribute) {
    const KnownName& name = *attribute.name;
    const bool isDefault = name.bytes == "xmlns";
    if (!isDefault && name.prefix != kDeclaring) return true;
    const std::u16string_view value =
        std::u16string_view(values_).substr(attribute.valueBegin, attribute.valueEnd - attribute.valueBegin);
    // The names "xml" and "xmlns" and their namespaces cannot be declared here. An empty value is
    // allowed only for the default, where it means no namespace.
    const bool isSpecial = value == kXml || value == kXmlns || name.local == u"xml" ||
                           (!isDefault && (value.empty() || name.local == u"xmlns"));
    if (isSpecial) return false;
    const std::u16string_view prefix = isDefault ? std::u16string_view() : name.local;
    // Holds the place in declarations_ plus one; 0 means none. If a prefix is declared first
    // outside and again as the fifth, this goes from 1 to 5, and the fifth keeps 1 as hidden for
    // TellEnd to restore.
    size_t& innermost = innermost_[prefix];
    declarations_.push_back({prefix, Kept(value), open_.size() + 1, innermost});
    innermost = declarations_.size();
    ++scope_;
    return true;
}

/// False for a prefix that is not declared.
bool PlainScanner::Resolve(KnownName& name) {
    // What was found holds as long as no declaration came or went, since both change scope_.
    if (name.scope == scope_) return true;
    name.nameSpace = name.prefix == u"xml" ? kXml : NameSpaceOf(name.prefix);
    // Only a name with a prefix needs a declaration; without a default namespace one without a
    // prefix simply has none.
    if (!name.prefix.empty() && name.nameSpace.empty()) return false;
    name.scope = scope_;
    return true;
}

std::u16string_view PlainScanner::NameSpaceOf(std::u16string_view prefix) const {
    const auto found = innermost_.find(prefix);
    // An entry stays behind with 0 when its last declaration has ended.
    return found == innermost_.end() || found->second == 0 ? std::u16string_view()
                                                           : declarations_[found->second - 1].nameSpace;
}

std::vector<DocumentEvents::Prefixes::Binding> PlainScanner::All() const {
    std::vector<Binding> all;
    for (size_t i = declarations_.size(); i != 0; --i) {
        const Declaration& declaration = declarations_[i - 1];
        // Skips declarations that an inner one hides, so each prefix comes once, the innermost
        // first. An empty default is among them, with an empty namespace.
        if (innermost_.at(declaration.prefix) == i)
            all.push_back({std::u16string(declaration.prefix), std::u16string(declaration.nameSpace)});
    }
    return all;
}

}  // namespace weft::xml
