/*
 * Rewrites the text of a schema so that the parser library can take it, and holds a small schema
 * for the xml: attributes. MendSchema runs three passes: one turns UTF-16 into UTF-8, one gives
 * empty restrictions of simple content a pattern, and one escapes lone hyphens in patterns. The
 * latter two walk the text with Tags, whose results are views into it, and collect their changes
 * in Insertions. The text must therefore stay untouched until Finish puts the new one in its
 * place.
 */
#include "xml/parse/schema_text.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "xml/parse/tag_places.h"
#include "xml/parse/texts.h"

namespace weft::xml {

using namespace std::string_view_literals;

namespace {

/// Tags are found where ASCII stands for itself.
void TurnToUtf8(std::string& schema) {
    // UTF-16 shows itself by a byte order mark, or by a zero byte beside the first "<".
    const bool isLowFirst = schema.starts_with("\xFF\xFE"sv) || schema.starts_with("<\0"sv);
    const bool isHighFirst = schema.starts_with("\xFE\xFF"sv) || schema.starts_with("\0<"sv);
    // UTF-32 with the low byte first begins alike, as FF FE 00 00 or 3C 00 00 00; the two zero
    // bytes in a row tell it apart, and it is left as it is.
    const bool isUtf32 = std::string_view(schema).substr(0, 5).find("\0\0"sv) != std::string_view::npos;
    if ((!isLowFirst && !isHighFirst) || isUtf32) return;
    std::u16string text;
    Encoding(isLowFirst ? "UTF-16LE" : "UTF-16BE").Decode(schema, text);
    if (text.starts_with(u'\uFEFF')) text.erase(0, 1);
    // It names the encoding that was.
    if (text.starts_with(u"<?xml")) text.erase(0, text.find(u'>') + 1);
    schema.clear();
    AppendUtf8(text, schema);
}

/// Puts texts into another one, from its beginning to its end.
class Insertions {
  public:
    explicit Insertions(std::string& text) : text_(text) {}

    /// `replaced`: so many bytes there give way to it.
    void Add(size_t at, std::string_view added, size_t replaced = 0) {
        // Places must come in rising order, none before copied_: the difference is unsigned and
        // would wrap. They count in the old text, whatever was added before.
        whole_.append(text_, copied_, at - copied_);
        whole_ += added;
        copied_ = at + replaced;
    }
    void Finish() {
        if (whole_.empty()) return;
        whole_.append(text_, copied_);
        text_ = std::move(whole_);
    }

  private:
    std::string& text_;
    std::string whole_;
    size_t copied_ = 0;
};

/// Reads tags of a schema in an encoding that contains ASCII. A schema in another one stays as it is.
class Tags {
  public:
    explicit Tags(std::string_view text) : text_(text) {}

    enum class Kind { Start, Empty, End };
    struct Tag {
        Kind kind;
        std::string_view prefix, name;
        size_t begin, end;
    };
    /// A part of the schema; empty without such an attribute.
    std::string_view AttributeOf(const Tag& tag, std::string_view name) const {
        const std::string_view text = text_.substr(tag.begin, tag.end - tag.begin);
        std::vector<AttributePlace> all;
        FindAttributes(text, all);
        for (const AttributePlace& one : all)
            if (text.substr(one.name.begin, one.name.Length()) == name)
                return text.substr(one.value.begin, one.value.Length());
        return {};
    }
    /// Without its prefix, if that is a name.
    std::string_view LocalAttribute(const Tag& tag, std::string_view name) const {
        const std::string_view value = AttributeOf(tag, name);
        // Without a colon, find gives npos, and npos + 1 is 0: "xs:string" gives "string", and
        // "string" stays whole.
        return value.substr(value.find(':') + 1);
    }

    bool Next(Tag& tag) {
        for (;;) {
            const size_t begin = text_.find('<', at_);
            if (begin == text_.npos) return false;
            const std::string_view rest = text_.substr(begin);
            if (rest.starts_with("<!--")) {
                if (!PassBy(begin, "-->")) return false;
            } else if (rest.starts_with("<![CDATA[")) {
                if (!PassBy(begin, "]]>")) return false;
            } else if (rest.starts_with("<?")) {
                if (!PassBy(begin, "?>")) return false;
            } else if (rest.starts_with("<!")) {
                if (!PassBy(begin, ">")) return false;
            } else {
                return Read(begin, tag);
            }
        }
    }

  private:
    bool PassBy(size_t from, std::string_view end) {
        // Searching behind the first two characters keeps the question mark of "<?" from counting
        // as that of "?>".
        const size_t found = text_.find(end, from + 2);
        at_ = found == text_.npos ? text_.size() : found + end.size();
        return found != text_.npos;
    }

    bool Read(size_t begin, Tag& tag) {
        char quote = '\0';
        size_t end = begin + 1;
        // A ">" inside a quoted value does not end the tag, and a quote is closed by its own kind
        // alone.
        for (; end < text_.size() && (quote || text_[end] != '>'); ++end) {
            if (quote ? text_[end] == quote : text_[end] == '"' || text_[end] == '\'')
                quote = quote ? '\0' : text_[end];
        }
        if (end >= text_.size()) return false;
        const bool isEnd = text_[begin + 1] == '/';
        const size_t name = begin + (isEnd ? 2 : 1);
        std::string_view full = text_.substr(name, text_.find_first_of(" \t\r\n/>", name) - name);
        const size_t colon = full.find(':');
        // The prefix keeps its colon, as in "xs:", so that a new tag is made by putting it
        // straight before a name.
        tag.prefix = colon == full.npos ? std::string_view() : full.substr(0, colon + 1);
        tag.name = colon == full.npos ? full : full.substr(colon + 1);
        tag.kind = isEnd ? Kind::End : text_[end - 1] == '/' ? Kind::Empty : Kind::Start;
        tag.begin = begin;
        tag.end = at_ = end + 1;
        return true;
    }

    std::string_view text_;
    size_t at_ = 0;
};

/// On which type each one with a text alone builds.
std::map<std::string_view, std::string_view> BasesOfTexts(std::string_view schema) {
    std::map<std::string_view, std::string_view> bases;
    std::vector<std::string_view> types;
    bool isText = false;
    Tags tags(schema);
    for (Tags::Tag tag; tags.Next(tag);) {
        const bool isType = tag.name == "complexType";
        // A type without a name goes on the stack as an empty text, so that its end tag does not
        // take off the type around it.
        if (isType && tag.kind == Tags::Kind::Start) types.push_back(tags.LocalAttribute(tag, "name"));
        if (isType && tag.kind == Tags::Kind::End && !types.empty()) types.pop_back();
        // isText was set by the tag before, so this is the one right behind the start of
        // simpleContent. In <complexType name="A"><simpleContent><extension base="xs:B"> it is the
        // extension, and A gets B.
        if (isText && !types.empty() && !types.back().empty()) bases[types.back()] = tags.LocalAttribute(tag, "base");
        isText = tag.name == "simpleContent" && tag.kind == Tags::Kind::Start;
    }
    return bases;
}

/// A restriction of simple content may be empty. The installed library ends the process over one whose base has mixed
/// content; with a pattern that allows everything it reports the error there, and other schemas mean the same.
void CompleteRestrictions(std::string& schema) {
    if (schema.find("simpleContent") == schema.npos) return;
    struct Open {
        std::string_view name, base;
        bool hasChild = false;
    };
    std::vector<Open> open;
    Insertions insertions(schema);
    const auto pattern = [](std::string_view prefix) {
        return "<" + std::string(prefix) + "pattern value=\"[\\s\\S]*\"/>";
    };
    // Texts of any kind have no patterns, and need none.
    std::map<std::string_view, std::string_view> bases;
    if (schema.find("anySimpleType") != schema.npos) bases = BasesOfTexts(schema);
    const auto takesPattern = [&](std::string_view type) {
        // Follows the bases down: with A on B and B on anySimpleType, A ends at anySimpleType and
        // takes no pattern. The count ends the loop when types build on each other in a circle.
        for (size_t i = 0; i <= bases.size() && bases.contains(type); ++i) type = bases[type];
        return type != "anySimpleType";
    };
    Tags tags(schema);
    for (Tags::Tag tag; tags.Next(tag);) {
        const auto isRestriction = [&](size_t depth) {
            return depth > 0 && tag.name == "restriction" && open[depth - 1].name == "simpleContent";
        };
        if (tag.kind == Tags::Kind::End) {
            // More end tags than start tags: returning without Finish drops all insertions, and
            // the schema stays as it was.
            if (open.empty()) return;
            // The element's own entry must be read before it is popped; after that the top of the
            // stack is its parent, which isRestriction looks at.
            const bool isChildless = !open.back().hasChild && takesPattern(open.back().base);
            open.pop_back();
            if (isChildless && isRestriction(open.size())) insertions.Add(tag.begin, pattern(tag.prefix));
            continue;
        }
        // An annotation does not restrict anything, so a restriction with nothing else in it still
        // counts as empty.
        if (!open.empty() && tag.name != "annotation") open.back().hasChild = true;
        if (tag.kind == Tags::Kind::Start) {
            open.push_back({tag.name, tags.LocalAttribute(tag, "base")});
        } else if (isRestriction(open.size()) && takesPattern(tags.LocalAttribute(tag, "base"))) {
            // The slash gives way, and the old ">" closes the new end tag: <xs:restriction
            // base="T"/> becomes <xs:restriction base="T">, the pattern, and </xs:restriction>.
            constexpr size_t kSlash = 1;
            insertions.Add(tag.end - 2, ">" + pattern(tag.prefix) + "</" + std::string(tag.prefix) + "restriction",
                           kSlash);
        }
    }
    insertions.Finish();
}

/// The library takes a hyphen alone in brackets for half a range, though it may stand there as it is: "[-]", "[^-]".
void EscapeHyphens(std::string& schema) {
    if (schema.find("-]") == schema.npos) return;
    Insertions insertions(schema);
    Tags tags(schema);
    for (Tags::Tag tag; tags.Next(tag);) {
        if (tag.name != "pattern") continue;
        const std::string_view pattern = tags.AttributeOf(tag, "value");
        // A backslash is passed together with the character behind it, so "\[" opens no brackets.
        // In "[-]" the bracket is at 0 and the new backslash goes to 1; in "[^-]" it goes to 2.
        // "[a-]" stays as it is.
        for (size_t at = 0; (at = pattern.find_first_of("\\[", at)) != pattern.npos;) {
            if (pattern[at++] == '\\') {
                ++at;
                continue;
            }
            if (pattern.substr(at).starts_with('^')) ++at;
            if (pattern.substr(at).starts_with("-]"))
                insertions.Add(static_cast<size_t>(pattern.data() - schema.data()) + at, "\\");
        }
    }
    insertions.Finish();
}

}  // namespace

void MendSchema(std::string& schema) {
    // This has to come first: the other passes look for tags and names as single ASCII bytes,
    // which they would not find in UTF-16.
    TurnToUtf8(schema);
    CompleteRestrictions(schema);
    EscapeHyphens(schema);
}

// The default name space is that of schemas, so names such as "anyURI" need no prefix here, and
// "xml" is bound without a declaration. The union lets xml:lang be empty as well as a language.
const std::string_view kSchemaOfXmlAttributes = R"(<schema xmlns="http://www.w3.org/2001/XMLSchema"
    targetNamespace="http://www.w3.org/XML/1998/namespace">
  <attribute name="lang">
    <simpleType><union memberTypes="language">
      <simpleType><restriction base="string"><enumeration value=""/></restriction></simpleType>
    </union></simpleType>
  </attribute>
  <attribute name="space">
    <simpleType><restriction base="NCName">
      <enumeration value="default"/><enumeration value="preserve"/>
    </restriction></simpleType>
  </attribute>
  <attribute name="base" type="anyURI"/>
  <attribute name="id" type="ID"/>
  <attributeGroup name="specialAttrs">
    <attribute ref="xml:base"/><attribute ref="xml:lang"/><attribute ref="xml:space"/><attribute ref="xml:id"/>
  </attributeGroup>
</schema>
)";

}  // namespace weft::xml
