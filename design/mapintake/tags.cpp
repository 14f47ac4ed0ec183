/*
 * Reads a document by moving one view, left_, forward over it; nothing goes back. Next returns a
 * tag and stops right behind its ">", where Text or RuleText can take what the element holds; they
 * stop before the "</", so that the following Next returns the end. Names and variants are views
 * into the document, which must outlive the tags, while values are decoded copies. Whatever lacks
 * its end throws Refused.
 */
#include "design/mapintake/tags.h"

#include <algorithm>
#include <charconv>

#include "formats/entities.h"

namespace weft::mapintake {

namespace {

constexpr std::string_view kSpace = " \t\r\n";

// Leaves text beginning with the character at end, so callers may look at its front without
// testing for emptiness.
std::string_view TakeUpTo(std::string_view& text, size_t end) {
    if (end == text.npos) throw Refused{"what begins here has no end"};
    const std::string_view taken = text.substr(0, end);
    text.remove_prefix(end);
    return taken;
}

// One lasting empty string, so that the operators below can return a reference even when there is
// no such attribute.
const std::string& Nothing() {
    static const std::string nothing;
    return nothing;
}

}  // namespace

const std::string& Tag::operator[](size_t position) const {
    return position < attributes.size() ? attributes[position].value : Nothing();
}

const std::string& Tag::operator[](std::string_view attribute) const {
    // Of several attributes with the same name the first counts.
    const auto found = std::ranges::find(attributes, attribute, &Attribute::name);
    return found == attributes.end() ? Nothing() : found->value;
}

bool Tag::Has(std::string_view attribute) const {
    return std::ranges::find(attributes, attribute, &Attribute::name) != attributes.end();
}

size_t TagReader::Line() const {
    // Counts from the beginning at each call, which works because left_ always points into
    // document_.
    return 1 + static_cast<size_t>(std::count(document_.data(), left_.data(), '\n'));
}

void TagReader::SkipProlog() {
    const Refused noProlog{R"(the document must begin with <?xml version="1.0"?> and <!DOCTYPE QMS>)"};
    if (!left_.starts_with("<?xml")) throw noProlog;
    // Steps over the "<" just tested, or the search for the next one would find it again.
    left_.remove_prefix(1);
    TakeUpTo(left_, left_.find('<'));
    if (!left_.starts_with("<!DOCTYPE")) throw noProlog;
    left_.remove_prefix(1);
}

Tag TagReader::Next() {
    constexpr std::string_view kComment = "<!--", kCommentEnd = "-->";
    TakeUpTo(left_, left_.find('<'));
    // Comments may follow one another. Each is left by its "-->", so tags inside it are not taken
    // for real ones.
    while (left_.starts_with(kComment)) {
        TakeUpTo(left_, left_.find(kCommentEnd));
        TakeUpTo(left_, left_.find('<'));
    }
    left_.remove_prefix(1);

    Tag tag;
    // The search starts at 1, so a name has at least one character. It keeps the "/" of an end, as
    // in "/Map", which EndsElement looks for.
    const std::string_view name = TakeUpTo(left_, left_.find_first_of(" \t\r\n>", 1));
    tag.isEmpty = name.ends_with('/');
    // "Directory.Custom/" loses its slash and splits into "Directory" and "Custom".
    const std::string_view whole = name.substr(0, name.size() - tag.isEmpty);
    const size_t dot = whole.find('.');
    tag.name = whole.substr(0, dot);
    if (dot != whole.npos) tag.variant = whole.substr(dot + 1);
    for (;;) {
        TakeUpTo(left_, left_.find_first_not_of(kSpace));
        if (left_.front() == '>') break;
        if (left_.front() == '/') {
            tag.isEmpty = true;
            left_.remove_prefix(1);
            continue;
        }
        const std::string_view attribute = TakeUpTo(left_, left_.find_first_of("=>"));
        // A word without "=" before the ">" is dropped.
        if (left_.front() == '>') break;
        const std::string_view attributeName = attribute.substr(0, attribute.find_last_not_of(kSpace) + 1);
        // Starts at 1 to step over the "=".
        TakeUpTo(left_, left_.find_first_not_of(kSpace, 1));
        if (left_.front() != '"')
            throw Refused{"the value of " + std::string(attributeName) + " must stand in double quotes"};
        left_.remove_prefix(1);
        // Cut at the quote before decoding, so an encoded quote does not end the value, and a ">"
        // may stand in it.
        const std::string_view value = TakeUpTo(left_, left_.find('"'));
        left_.remove_prefix(1);
        tag.attributes.push_back({attributeName, DecodeEntities(value)});
    }
    left_.remove_prefix(1);
    return tag;
}

std::string TagReader::Text(const Tag& tag) {
    return tag.isEmpty ? std::string() : DecodeEntities(TakeUpTo(left_, left_.find("</")));
}

std::string TagReader::RuleText(const Tag& tag) {
    static constexpr std::string_view kNames[] = {"objectset", "objectrule", "UnresolvedName", "UnresolvedRule"};
    static constexpr std::string_view kEnd = "</";
    if (tag.isEmpty) return {};
    // A "</" ends the text only before one of these names; in a rule such as "=A</B" it is plain
    // text.
    const auto endsRuleText = [this](size_t at) {
        const std::string_view behind = left_.substr(at + kEnd.size());
        return std::ranges::any_of(kNames, [behind](std::string_view name) { return behind.starts_with(name); });
    };
    size_t end = left_.find(kEnd);
    while (end != left_.npos && !endsRuleText(end)) end = left_.find(kEnd, end + 1);
    const std::string_view text = TakeUpTo(left_, end);
    if (text.find("<![CDATA[") != text.npos)
        throw Refused{"rules hold < and & as they are: leave <![CDATA[ and ]]> out"};
    // The end found may belong to another of the four names, which means that this element's own
    // is missing.
    if (left_.substr(kEnd.size()).starts_with(tag.name)) return DecodeEntities(text);
    throw Refused{"</" + std::string(tag.name) + "> is missing"};
}

uint32_t Number(std::string_view text) {
    int64_t number = 0;
    // Parsed with a sign and in 64 bits, so "-1" becomes 4294967295. It stops at the first
    // character that does not fit: "12K" gives 12. On failure number keeps its 0.
    std::from_chars(text.data(), text.data() + text.size(), number);
    return static_cast<uint32_t>(number);
}

}  // namespace weft::mapintake
