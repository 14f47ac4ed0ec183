#include "xml/parse/schema_text.h"

#include <map>
#include <string_view>
#include <vector>

#include "xml/parse/tag_places.h"

namespace weft::xml {
namespace {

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
    /// Without its prefix, if that is a name.
    std::string_view LocalAttribute(const Tag& tag, std::string_view name) const {
        const std::string_view text = text_.substr(tag.begin, tag.end - tag.begin);
        std::vector<AttributePlace> all;
        FindAttributes(text, all);
        for (const AttributePlace& one : all) {
            if (text.substr(one.name.begin, one.name.Length()) != name) continue;
            const std::string_view value = text.substr(one.value.begin, one.value.Length());
            return value.substr(value.find(':') + 1);
        }
        return {};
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
        const size_t found = text_.find(end, from + 2);
        at_ = found == text_.npos ? text_.size() : found + end.size();
        return found != text_.npos;
    }

    bool Read(size_t begin, Tag& tag) {
        char quote = '\0';
        size_t end = begin + 1;
        for (; end < text_.size() && (quote || text_[end] != '>'); ++end) {
            if (quote ? text_[end] == quote : text_[end] == '"' || text_[end] == '\'')
                quote = quote ? '\0' : text_[end];
        }
        if (end >= text_.size()) return false;
        const bool isEnd = text_[begin + 1] == '/';
        const size_t name = begin + (isEnd ? 2 : 1);
        std::string_view full = text_.substr(name, text_.find_first_of(" \t\r\n/>", name) - name);
        const size_t colon = full.find(':');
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
        if (isType && tag.kind == Tags::Kind::Start) types.push_back(tags.LocalAttribute(tag, "name"));
        if (isType && tag.kind == Tags::Kind::End && !types.empty()) types.pop_back();
        if (isText && !types.empty() && !types.back().empty()) bases[types.back()] = tags.LocalAttribute(tag, "base");
        isText = tag.name == "simpleContent" && tag.kind == Tags::Kind::Start;
    }
    return bases;
}

}  // namespace

void CompleteRestrictions(std::string& schema) {
    if (schema.find("simpleContent") == schema.npos) return;
    struct Open {
        std::string_view name, base;
        bool hasChild = false;
    };
    std::vector<Open> open;
    std::string complete;
    size_t copied = 0;
    const auto insert = [&](size_t at, const std::string& text) {
        complete.append(schema, copied, at - copied);
        complete += text;
        copied = at;
    };
    const auto pattern = [](std::string_view prefix) {
        return "<" + std::string(prefix) + "pattern value=\"[\\s\\S]*\"/>";
    };
    // Texts of any kind have no patterns, and need none.
    std::map<std::string_view, std::string_view> bases;
    if (schema.find("anySimpleType") != schema.npos) bases = BasesOfTexts(schema);
    const auto takesPattern = [&](std::string_view type) {
        for (size_t i = 0; i <= bases.size() && bases.contains(type); ++i) type = bases[type];
        return type != "anySimpleType";
    };
    Tags tags(schema);
    for (Tags::Tag tag; tags.Next(tag);) {
        const auto isRestriction = [&](size_t depth) {
            return depth > 0 && tag.name == "restriction" && open[depth - 1].name == "simpleContent";
        };
        if (tag.kind == Tags::Kind::End) {
            if (open.empty()) return;
            const bool isChildless = !open.back().hasChild && takesPattern(open.back().base);
            open.pop_back();
            if (isChildless && isRestriction(open.size())) insert(tag.begin, pattern(tag.prefix));
            continue;
        }
        if (!open.empty() && tag.name != "annotation") open.back().hasChild = true;
        if (tag.kind == Tags::Kind::Start) {
            open.push_back({tag.name, tags.LocalAttribute(tag, "base")});
        } else if (isRestriction(open.size()) && takesPattern(tags.LocalAttribute(tag, "base"))) {
            insert(tag.end - 2, ">" + pattern(tag.prefix) + "</" + std::string(tag.prefix) + "restriction");
            copied = tag.end - 1;  // without the slash
        }
    }
    if (complete.empty()) return;
    complete.append(schema, copied);
    schema = std::move(complete);
}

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
