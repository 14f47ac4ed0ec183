/*
 * Turns an XML schema into a type tree and saves it. MakeSchemaTree parses the schema and hands
 * its root element to TreeBuilder, whose Build creates the document and its declaration and then
 * walks from the first global element through its content. Add creates a type and AddPart makes it
 * a component of a group, both in the tree that the builder owns. Global elements and named
 * complex types are remembered by name, so repeated and recursive uses share one type. The first
 * failure is kept while the walk goes on, and it prevents saving; an empty result string means
 * success.
 */
#include "tests/support/schema_tree.h"

#include <algorithm>
#include <map>
#include <vector>
#include <xercesc/dom/DOM.hpp>
#include <xercesc/parsers/XercesDOMParser.hpp>

#include "design/treestore/treestore.h"
#include "formats/charsets.h"
#include "formats/xml_type_info.h"
#include "host/paths.h"
#include "host/texts.h"
#include "platform/xml_parser.h"

namespace weft::test {
namespace {

using xercesc::DOMElement;

constexpr char16_t kSchemaNameSpace[] = u"http://www.w3.org/2001/XMLSchema";

enum Kind : uint16_t {
    kDocument = 257,
    kElement = 259,
    kAttribute = 260,
    kCharacterData = 261,
    kComplexType = 262,
    kSimpleContent = 263,
    kDeclaration = 270,
    kAll = 290,
    kChoice = 291,
    kSequence = 292,
    kEncoding = 294,
    kOpaque = 295,
};

std::string TextOf(const DOMElement& element, const char16_t* attribute) {
    // Xerces returns an empty string for an absent attribute, so callers test for absence with
    // empty().
    return ToUtf8(std::u16string_view(element.getAttribute(attribute)));
}

std::string LocalName(const std::string& name) {
    return name.substr(name.find(':') + 1);  // all of it without a colon
}

/// What stands in a schema at one place, annotations aside.
std::vector<const DOMElement*> Children(const DOMElement& element) {
    std::vector<const DOMElement*> children;
    // Walking by element siblings leaves out the white space and comments between the
    // declarations.
    for (const DOMElement* child = element.getFirstElementChild(); child; child = child->getNextElementSibling())
        if (std::u16string_view(child->getLocalName()) != u"annotation") children.push_back(child);
    return children;
}

bool Is(const DOMElement& element, std::u16string_view name) {
    return element.getLocalName() == name;
}

// Holds the state of one walk: the tree, the types made so far and the first failure. It refers to
// the schema's DOM without owning it, so the parser has to outlive it.
class TreeBuilder {
  public:
    TreeBuilder(const DOMElement& schema, const std::string& location) : schema_(schema), location_(location) {
        tree_ = CreateTypeDB("XSD");
        nameSpace_ = schema.getAttribute(u"targetNamespace");
        isQualified_ = TextOf(schema, u"elementFormDefault") == "qualified";
        // The key pairs the kind with the name, because a schema may have an element and a complex
        // type that are both called Order.
        for (const DOMElement* child : Children(schema))
            declared_[{ToUtf8(child->getLocalName()), TextOf(*child, u"name")}] = child;
    }
    ~TreeBuilder() { CloseTypeDB(tree_); }

    std::string Build(const std::string& path) {
        const DOMElement* root = nullptr;
        // The first global element in document order becomes the root of the document; other
        // global elements enter the tree only when something refers to them.
        for (const DOMElement* child : Children(schema_))
            if (!root && Is(*child, u"element")) root = child;
        if (!root) return "the schema has no element";
        // Type 1 serves as the root of the tree, below which the document, global elements and
        // named types are placed.
        Name(1, kDocument, {}, 0);
        const uint16_t document = Add(1, "Document", kClassGroup, kDocument, {}, 0);
        const uint16_t declaration = Add(1, "Declaration", kClassGroup, kDeclaration, {}, 0);
        AddPart(declaration, Add(declaration, "version", kClassItem, kAttribute, u"version", 0), 0, 1);
        AddPart(declaration, Add(declaration, "encoding", kClassItem, kEncoding, u"encoding", 0), 0, 1);
        AddPart(declaration, Add(declaration, "standalone", kClassItem, kAttribute, u"standalone", 0), 0, 1);
        AddPart(document, declaration, 0, 1);
        AddPart(document, Global(TextOf(*root, u"name")), 1, 1);
        // Has to come before the saving, so that no half-built tree is written.
        if (!failure_.empty()) return failure_;
        return SaveTypeDB(tree_, path.c_str(), 0, 1) ? std::string() : "the tree cannot be saved";
    }

  private:
    uint16_t Fail(const std::string& why) {
        // Later failures are often consequences of the first, so only that one is kept. The result
        // 0 is also what stands for "no type", which lets callers return Fail directly.
        if (failure_.empty()) failure_ = why;
        return 0;
    }

    void Name(uint16_t type, Kind kind, const std::u16string& name, uint16_t flags,
              const std::u16string& schemaType = {}) {
        StructTypeInfo info{};
        // The present information is read first, so that the fields not set here keep their
        // values.
        GetTypeInfo(tree_, type, &info);
        info.wDocumentType = kind;
        info.wMetadata = 1;
        info.bXmlType = 1;
        if (info.byClass == kClassGroup) info.byGroupSubClass = kind == kChoice ? 1 : kind == kAll ? 2 : 0;
        if (!SetTypeInfo(tree_, type, &info)) Fail("no information for " + ToUtf8(name));
        // The root gets its kind but no XML names, attributes or location.
        if (type == GetRootTypeHandle(tree_)) return;
        const StructXmlAttributes attributes{};
        SetXmlAttributes(tree_, type, &attributes);
        XmlTypeInfo names;
        names.schemaName = name;
        names.nameSpace = name == u"anyAttr" ? std::u16string(kSchemaNameSpace) : nameSpace_;
        names.schemaType = schemaType;
        names.flags = flags;
        // The name space enters the key only for a qualified name, although nameSpace above is
        // filled in either way.
        names.key = XmlNameKey(name, (flags & XmlTypeInfo::kQualified) != 0 ? nameSpace_ : std::u16string());
        const std::vector<uint8_t> bytes = names.Write(false);
        if (!__SetTypeXmlString(tree_, type, kStringXmlFirst, bytes.data(), static_cast<uint16_t>(bytes.size())))
            Fail("no XML names for " + ToUtf8(name));
        SetTypeString(tree_, type, kStringLocation, location_.c_str());
    }

    /// Items cannot lie below groups: what belongs to a group has a category beside it.
    uint16_t PartsOf(uint16_t group) {
        // The root can hold types itself. Another group gets a category next to it, named after
        // it: the parts of Order lie in Order_parts.
        if (group == GetRootTypeHandle(tree_)) return group;
        // A new entry is 0, which means that the category has yet to be made. Assigning through
        // the reference stores it, so later parts of the same group share one category.
        uint16_t& parts = parts_[group];
        if (parts != 0) return parts;
        char name[256] = {};
        GetTypeName(tree_, group, name, sizeof name - 1);
        return parts =
                   AddType(tree_, GetParentType(tree_, group), (std::string(name) + "_parts").c_str(), kClassCategory);
    }

    uint16_t Add(uint16_t group, std::string name, TypeClass typeClass, Kind kind, const std::u16string& schemaName,
                 uint16_t flags, const std::u16string& schemaType = {}) {
        const uint16_t parent = PartsOf(group);
        // AddType gives 0 when it cannot create the type, for instance for a name that is taken.
        // An attribute id is then tried as id_attribute, and after that, as for other kinds, come
        // id2, id3 and so on up to id99. The schema name passed to Name stays id.
        uint16_t type = AddType(tree_, parent, name.c_str(), typeClass);
        if (type == 0 && kind == kAttribute) type = AddType(tree_, parent, (name + "_attribute").c_str(), typeClass);
        for (int i = 2; type == 0 && i < 100; ++i)
            type = AddType(tree_, parent, (name + std::to_string(i)).c_str(), typeClass);
        if (type == 0) return Fail("no type for " + name);
        // Items of every kind, attributes and contents alike, become UTF-8 text, whatever simple
        // type the schema gives them.
        if (typeClass == kClassItem) {
            StructTypeInfo info{};
            GetTypeInfo(tree_, type, &info);
            info.byItemType = kItemText;
            SetTypeInfo(tree_, type, &info);
            StructTextAttributes text{};
            text.byCharSet = kCharsetUtf8;
            std::string none;
            text.lpbyBuildNone = none.data();
            if (!SetTextAttributes(tree_, type, &text)) Fail("no format for " + name);
        }
        Name(type, kind, schemaName, flags, schemaType);
        return type;
    }

    void AddPart(uint16_t group, uint16_t type, int32_t minimum, int32_t maximum) {
        char path[4096] = {};
        // A type of 0 comes from an earlier failure. Fail keeps the earlier reason, so passing it
        // on to here is harmless to the message.
        if (type == 0 || !GetReversePathName(tree_, type, path, sizeof path - 1)) return (void)Fail("no path");
        StructComponent component{};
        // The component points into the local buffer, which has to live until AddComponent
        // returns.
        component.lpszComponent = path;
        component.lMin = minimum;
        component.lMax = maximum;
        if (!AddComponent(tree_, group, &component, 1)) Fail(std::string("no component ") + path);
    }

    struct Range {
        int32_t minimum, maximum;
    };
    static Range RangeOf(const DOMElement& element) {
        const std::string minimum = TextOf(element, u"minOccurs"), maximum = TextOf(element, u"maxOccurs");
        // An absent attribute means 1, as XML Schema defines it, and a maximum of 0 stands for
        // unbounded: maxOccurs="unbounded" alone gives 1 and 0.
        return {minimum.empty() ? 1 : std::stoi(minimum), maximum.empty()          ? 1
                                                          : maximum == "unbounded" ? 0
                                                                                   : std::stoi(maximum)};
    }

    const DOMElement* Declared(const char* kind, const std::string& name) {
        // The prefix is dropped before the search. A built-in type such as xs:string is therefore
        // not found unless the schema declares something of that kind called string, and the null
        // result makes the element an item.
        const auto found = declared_.find({kind, LocalName(name)});
        return found == declared_.end() ? nullptr : found->second;
    }

    uint16_t Global(const std::string& name) {
        // References into a std::map stay valid while others are inserted, so this one can be
        // filled in deep inside the recursion.
        uint16_t& type = elements_[LocalName(name)];
        if (type != 0) return type;
        const DOMElement* element = Declared("element", name);
        if (!element) return Fail("no element " + name);
        // Passing the entry on lets Element fill it before it looks at the parts. An element that
        // refers to itself then finds its type here instead of being built without end.
        return Element(1, *element, XmlTypeInfo::kQualified, &type);
    }

    const DOMElement* ComplexTypeOf(const DOMElement& element) {
        for (const DOMElement* child : Children(element))
            if (Is(*child, u"complexType")) return child;
        // A type written inside the element comes first; otherwise the type attribute is looked
        // up. Null means simple content.
        return Declared("complexType", TextOf(element, u"type"));
    }

    /// `known` gets the type before its parts are looked at: they may hold it.
    uint16_t Element(uint16_t parent, const DOMElement& element, uint16_t flags, uint16_t* known = nullptr) {
        const std::string name = TextOf(element, u"name");
        const DOMElement* content = ComplexTypeOf(element);
        if (content && TextOf(*content, u"mixed") == "true") flags |= XmlTypeInfo::kMixed;
        if (TextOf(element, u"nillable") == "true") flags |= XmlTypeInfo::kNillable;
        // The presence of a complex type decides between group and item, so an element with
        // attributes is always a group.
        const uint16_t type = Add(parent, name, content ? kClassGroup : kClassItem, kElement, ToUtf16(name), flags,
                                  ToUtf16(LocalName(TextOf(element, u"type"))));
        if (known) *known = type;
        if (!content) return type;
        // The parts of an unnamed type go straight into the element. A named type becomes the
        // element's single part, so that several elements can share it.
        if (TextOf(*content, u"name").empty()) {
            Content(type, *content);
        } else {
            AddPart(type, NamedType(*content), 1, 1);
        }
        return type;
    }

    uint16_t NamedType(const DOMElement& content) {
        const std::string name = TextOf(content, u"name");
        uint16_t& type = types_[name];
        if (type != 0) return type;
        const uint16_t flags = TextOf(content, u"mixed") == "true" ? uint16_t{XmlTypeInfo::kMixed} : uint16_t{0};
        // The entry is set before Content runs, so a type that contains itself meets its own
        // number and the recursion ends.
        type = Add(1, name, kClassGroup, kComplexType, ToUtf16(name), flags);
        const uint16_t made = type;
        Content(made, content);
        return made;
    }

    void Content(uint16_t group, const DOMElement& content) {
        const DOMElement* inner = &content;
        const std::vector<const DOMElement*> children = Children(content);
        const bool isSimple = !children.empty() && Is(*children[0], u"simpleContent");
        // The attributes of simple content lie one level deeper, in its extension or restriction,
        // so that element has to be present.
        if (isSimple) inner = Children(*children[0])[0];
        // Attributes are added in a pass of their own, before content and particles, although a
        // schema lists them after the particles.
        for (const DOMElement* child : Children(*inner)) {
            if (Is(*child, u"anyAttribute"))
                AddPart(group, Add(group, "anyAttribute", kClassItem, kAttribute, u"anyAttr", 0), 0, 0);
            if (!Is(*child, u"attribute")) continue;
            const std::string name = TextOf(*child, u"name");
            AddPart(group, Add(group, name, kClassItem, kAttribute, ToUtf16(name), 0),
                    TextOf(*child, u"use") == "required", 1);
        }
        if (isSimple) AddPart(group, Add(group, "content", kClassItem, kSimpleContent, {}, 0), 1, 1);
        const bool isMixed = TextOf(content, u"mixed") == "true";
        // Attributes come through here a second time, but Particle returns without adding anything
        // for them.
        for (const DOMElement* child : Children(*inner)) Particle(group, *child, isMixed);
    }

    void Particle(uint16_t group, const DOMElement& particle, bool isMixed) {
        const auto [minimum, maximum] = RangeOf(particle);
        if (Is(particle, u"element")) {
            const std::string reference = TextOf(particle, u"ref");
            const uint16_t qualified = isQualified_ ? uint16_t{XmlTypeInfo::kQualified} : uint16_t{0};
            // A reference leads to the shared global element, while a local element gets a type of
            // its own, qualified only if elementFormDefault says so.
            AddPart(group, reference.empty() ? Element(group, particle, qualified) : Global(reference), minimum,
                    maximum);
            return;
        }
        if (Is(particle, u"any")) {
            AddPart(group, Add(group, "any", kClassItem, kOpaque, u"anyElem", 0), minimum, maximum);
            return;
        }
        const bool isChoice = Is(particle, u"choice"), isAll = Is(particle, u"all");
        if (!isChoice && !isAll && !Is(particle, u"sequence")) return;
        // Texts may stand anywhere in mixed content, so it is a repeated choice.
        const Kind kind = isMixed || isChoice ? kChoice : isAll ? kAll : kSequence;
        const char* name = kind == kChoice ? "choice" : kind == kAll ? "all" : "sequence";
        const uint16_t layer =
            Add(group, name, kClassGroup, kind, {}, isMixed ? uint16_t{XmlTypeInfo::kMixed} : uint16_t{0});
        // In mixed content the particle's own range is replaced by 0 and unbounded. A mixed
        // sequence of one b becomes a choice, repeated at will, between a text and b.
        AddPart(group, layer, isMixed ? 0 : minimum, isMixed ? 0 : maximum);
        if (isMixed) AddPart(layer, Add(layer, "text", kClassItem, kCharacterData, {}, 0), 1, 1);
        // Nested particles are not marked as mixed, because the repeated choice around them
        // already holds the text item.
        for (const DOMElement* child : Children(particle)) Particle(layer, *child, false);
    }

    const DOMElement& schema_;
    const std::string location_;
    TypeTreeHandle tree_ = 0;
    std::u16string nameSpace_;
    bool isQualified_ = false;
    std::map<std::pair<std::string, std::string>, const DOMElement*> declared_;
    std::map<std::string, uint16_t> elements_, types_;
    // Filled by PartsOf when a group gets its first part; groups without parts have no entry.
    std::map<uint16_t, uint16_t> parts_;  ///< the category for what a group holds
    std::string failure_;
};

}  // namespace

std::string MakeSchemaTree(const std::string& schemaPath, const std::string& treePath) {
    // Xerces has to be initialized before a parser object is created.
    StartXmlParser();
    xercesc::XercesDOMParser parser;
    // Without name spaces the nodes would have no local names, on which Is, Children and the table
    // of declarations depend.
    parser.setDoNamespaces(true);
    parser.parse(schemaPath.c_str());
    // Without a document or a root element this stays null and is reported below as no schema.
    const DOMElement* schema = parser.getDocument() ? parser.getDocument()->getDocumentElement() : nullptr;
    if (!schema || std::u16string_view(schema->getNamespaceURI() ? schema->getNamespaceURI() : u"") != kSchemaNameSpace)
        return "that is no schema";
    // The builder is a temporary that closes its tree at the end of this statement, while the
    // parser still holds the DOM it refers to. Only the file name of the schema, without its
    // folders, is stored as the location.
    return TreeBuilder(*schema, std::string(SplitPath(schemaPath).Name())).Build(treePath);
}

}  // namespace weft::test
