/*
 * Turns the class number, the flags and the pooled names of a compiled type into the TypeFacts by
 * which documents are read and written. The number gives the role, the group's flags the order of
 * its parts, and the XML flags of the type and its parts decide whether it has a tag. A separate
 * table gives the names for the run log. Nothing is kept between calls, so callers that ask often
 * have to remember the facts themselves.
 */
#include "xml/cardlib/xml_classes.h"

#include <algorithm>
#include <array>

namespace weft::xml {
namespace {

// Bits of TypeRecord::xmlFlags that may come together: 0x28 is abstract and chosen by type.
enum XmlFlag : uint8_t { kMixed = 0x01, kAbstract = 0x08, kSubstitute = 0x10, kChosenByType = 0x20 };

Role RoleOf(XmlClass number, bool isGroup) {
    switch (number) {
        case XmlClass::Element:
            return Role::Element;
        case XmlClass::Attribute:
            return Role::Attribute;
        case XmlClass::NotXml:
        case XmlClass::CharacterData:
        case XmlClass::MixedText:
            return Role::Text;
        case XmlClass::SimpleContent:
            return isGroup ? Role::Group : Role::Text;
        case XmlClass::AttributeList:
            return Role::Attributes;
        case XmlClass::Declaration:
            return Role::Declaration;
        case XmlClass::DocumentType:
            return Role::DocumentType;
        case XmlClass::Prolog:
            return Role::Prolog;
        case XmlClass::Document:
        case XmlClass::ComplexType:
        case XmlClass::ComplexContent:
        case XmlClass::Body:
        case XmlClass::AttributeName:
        case XmlClass::Content:
        case XmlClass::Group:
            return isGroup ? Role::Group : Role::Text;
        // NameSpace (9) and the numbers without an enumerator end here. Values of such types are
        // written into a document without escaping.
        default:
            return Role::None;
    }
}

// Looks at the direct parts of a group; one marked part is enough, and an item has none.
bool HasSubstitutes(const CompiledMap& map, const TypeRecord& type) {
    return type.IsGroup() && std::ranges::any_of(map.ComponentsOf(type), [&](const ComponentRecord& part) {
               return (map.Types()[part.type].xmlFlags & kSubstitute) != 0;
           });
}

}  // namespace

TypeFacts FactsOfClass(const CompiledMap& map, uint16_t type) {
    const TypeRecord& record = map.Types()[type];
    const bool isGroup = record.IsGroup();
    const auto has = [&](XmlFlag flag) { return (record.xmlFlags & flag) != 0; };
    const bool isAbstract = has(kAbstract), isChosen = has(kChosenByType);
    const bool hasSubstitutes = HasSubstitutes(map, record);
    TypeFacts facts;
    facts.role = RoleOf(static_cast<XmlClass>(record.documentType), isGroup);
    if (isGroup && record.group.flags.Has(GroupFlag::Choice)) facts.order = PartOrder::Choice;
    // Stands behind the test for a choice, so a group with both flags counts as unordered.
    if (isGroup && record.group.flags.Has(GroupFlag::Unordered)) facts.order = PartOrder::Any;
    facts.name = map.Text(Pool::XmlNames, record.xmlNames);
    facts.nameSpace = map.Text(Pool::XmlTexts, record.xmlText);
    facts.isMixed = has(kMixed);
    facts.standsForParts = facts.role == Role::Element && isGroup && (isAbstract || hasSubstitutes);
    facts.isChosenByType = facts.role == Role::Element && isChosen && !isAbstract;
    // For a group both flags have to agree: neither or both give a tag, abstract alone or chosen
    // alone gives none. A named item has its tag whatever these two flags say.
    facts.hasTag =
        facts.role == Role::Element && !facts.name.empty() && !hasSubstitutes && (!isGroup || isAbstract == isChosen);
    facts.charset = isGroup ? record.group.syntaxCharset : record.item.charset;
    return facts;
}

const char* NameOfClass(uint16_t number) {
    // The index is the class number, so the order counts and names repeat: 3 gives XML_ELEMENT, 5
    // and 29 both give XML_PCDATA.
    static constexpr std::array kNames = {
        "DOC_Default",
        "XML_DOCUMENT",
        "XML_DOCUMENT",
        "XML_ELEMENT",
        "XML_ATTRIBUTE",
        "XML_PCDATA",
        "XML_COMPLEXTYPE",
        "XML_SIMPLECONTENT",
        "XML_CONTENT",
        "XML_NAMESPACE",
        "XML_ATTRIBUTELIST",
        "XML_NAMESPACEPREFIX",
        "XML_NAMESPACEURI",
        "XML_BODY",
        "XML_XMLDECL",
        "XML_DOCTYPE",
        "XML_DOCTYPE_ROOTNAME",
        "XML_DOCTYPE_SYSTEM",
        "XML_DOCTYPE_FORMAT",
        "XML_DOCTYPE_URL",
        "XML_DOCTYPE_CONTENT",
        "XML_DOCTYPE_PUBLIC",
        "XML_DOCTYPE_PUBLIC_ID",
        "XML_ATTRIBUTE_NAME",
        "XML_PROLOG",
        "XML_DOCTYPE_ID",
        "XML_CONTENT",
        "XML_COMMENT",
        "XML_PI",
        "XML_PCDATA",
    };
    // The table ends at 29, so XmlClass::Group with its 32 gets the empty text.
    return number < kNames.size() ? kNames[number] : "";
}

}  // namespace weft::xml
