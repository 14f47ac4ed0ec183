/*
 * Turns the records of a schema-backed type tree into the facts by which documents are matched:
 * the part a type plays, its name and namespace, the order of its parts and what becomes of it
 * without a value. FactsOfSchema starts from the type's kind in a fixed table and refines it with
 * the XmlTypeInfo that the map keeps for the type; types of no schema leave early with a role and
 * a charset. ReadDescription makes such an XmlTypeInfo from a small XML text with Xerces. The two
 * share no state.
 */
#include "xml/schemahandler/schema_types.h"

#include <algorithm>
#include <xercesc/dom/DOM.hpp>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/parsers/XercesDOMParser.hpp>
#include <xercesc/sax/HandlerBase.hpp>
#include <xercesc/util/OutOfMemoryException.hpp>

#include "host/texts.h"
#include "platform/xml_parser.h"

namespace weft::xml {
namespace {

constexpr std::u16string_view kSchemaNameSpace = u"http://www.w3.org/2001/XMLSchema";

struct KindFacts {
    SchemaKind kind;
    const char* name;
    Role role;  ///< of a group
    PartOrder order = PartOrder::Sequence;
};
constexpr KindFacts kKinds[] = {
    {SchemaKind::Document, "XML_DOCUMENT", Role::Group},
    {SchemaKind::DocumentOfRoot, "XML_DOCUMENT", Role::Group},
    {SchemaKind::Element, "XML_ELEMENT", Role::Element},
    {SchemaKind::Attribute, "XML_ATTRIBUTE", Role::Attribute},
    {SchemaKind::CharacterData, "XML_PCDATA", Role::Text},
    {SchemaKind::ComplexType, "XML_COMPLEXTYPE", Role::Group},
    {SchemaKind::SimpleContent, "XML_SIMPLECONTENT", Role::Text},
    {SchemaKind::ComplexContent, "XML_COMPLEXCONTENT", Role::Group},
    {SchemaKind::Body, "XML_BODY", Role::Group},
    {SchemaKind::Declaration, "XML_XMLDECL", Role::Declaration},
    {SchemaKind::Group, "XML_GROUP", Role::Group},
    {SchemaKind::GroupReference, "XML_GROUP_REF", Role::Group},
    {SchemaKind::All, "XML_ALL", Role::Group, PartOrder::Any},
    {SchemaKind::Choice, "XML_CHOICE", Role::Group, PartOrder::Choice},
    {SchemaKind::Sequence, "XML_SEQUENCE", Role::Group},
    {SchemaKind::Floating, "XML_FLOATING", Role::Element},
    {SchemaKind::Encoding, "XML_ENCODING", Role::Attribute},
    {SchemaKind::Opaque, "", Role::Element},
};

/// Types of XML Schema that have no empty text among their values.
constexpr std::u16string_view kNeverEmpty =
    u" boolean decimal float double duration dateTime time date gYearMonth gYear gMonthDay gDay gMonth QName NOTATION "
    u"language Name NCName NMTOKEN NMTOKENS ID IDREF IDREFS ENTITY ENTITIES integer nonPositiveInteger negativeInteger "
    u"long int short byte nonNegativeInteger unsignedLong unsignedInt unsignedShort unsignedByte positiveInteger ";

std::u16string LocalTypeOf(const XmlTypeInfo& info) {
    // Without a colon find gives npos, and npos + 1 wraps round to 0, so the whole text is kept:
    // xs:date and date both give date.
    return info.schemaType.substr(info.schemaType.find(u':') + 1);
}

// A text whose type allows an empty value is Empty; other items are Nil if nillable and Impossible
// if not. A text of xs:string gives Empty, a nillable xs:int Nil, a plain xs:int Impossible. The
// type is sought with a blank on either side, so only whole words of kNeverEmpty match.
WithoutValue FormWithoutValue(const TypeRecord& record, const XmlTypeInfo& info) {
    if (record.IsGroup()) return WithoutValue::Empty;
    const std::u16string type = LocalTypeOf(info);
    const bool isNeverEmpty = (info.flags & XmlTypeInfo::kNeverEmpty) != 0;
    if (!isNeverEmpty && record.item.format.Has(ItemFormat::Text) &&
        kNeverEmpty.find(u' ' + type + u' ') == kNeverEmpty.npos)
        return WithoutValue::Empty;
    return (info.flags & XmlTypeInfo::kNillable) != 0 ? WithoutValue::Nil : WithoutValue::Impossible;
}

const KindFacts* Find(uint16_t number) {
    for (const KindFacts& kind : kKinds)
        if (static_cast<uint16_t>(kind.kind) == number) return &kind;
    return nullptr;
}

}  // namespace

const char* NameOfKind(uint16_t number) {
    const KindFacts* kind = Find(number);
    return kind ? kind->name : "";
}

TypeFacts FactsOfSchema(const CompiledMap& map, uint16_t type) {
    const TypeRecord& record = map.Types()[type];
    const bool isGroup = record.IsGroup();
    TypeFacts facts;
    facts.charset = isGroup ? record.group.syntaxCharset : record.item.charset;
    if (!record.IsOfSchema()) {  // data of another form inside the document
        facts.role = isGroup ? Role::Group : Role::Text;
        return facts;
    }
    // Blanks around a number or a date mean nothing in XML Schema; in other texts they may be part
    // of the value.
    facts.trimsBlanks =
        !isGroup && (record.item.format.Has(ItemFormat::Number) || record.item.format.Has(ItemFormat::DateTime));
    const KindFacts* kind = Find(record.documentType);
    if (!kind) return facts;
    // An item of a kind that is a group elsewhere has no parts to hold, only text.
    facts.role = kind->role == Role::Group && !isGroup ? Role::Text : kind->role;
    facts.order = kind->order;
    const XmlTypeInfo info = XmlTypeInfo::Read(map.Entry(Pool::XmlNames, record.xmlNames)).value_or(XmlTypeInfo());
    const auto has = [&](uint16_t flag) { return (info.flags & flag) != 0; };
    const bool isWildcard =
        info.nameSpace == kSchemaNameSpace && (info.schemaName == u"anyElem" || info.schemaName == u"anyAttr");
    // Wildcards and opaque types stay without a name, and so without a tag below. Others are
    // called by their schema name or, if that is empty, by their name in the tree.
    if (!isWildcard && kind->kind != SchemaKind::Opaque) {
        facts.name = ToUtf8(info.schemaName.empty() ? ToUtf16(map.TypeName(TypeId{type})) : info.schemaName);
        if (has(XmlTypeInfo::kQualified)) facts.nameSpace = ToUtf8(info.nameSpace);
    } else if (isWildcard) {
        facts.nameSpace = ToUtf8(info.schemaType);
    }
    const std::u16string values = LocalTypeOf(info);
    // Values of these types are names that may have a prefix, which means something only together
    // with the declarations in force around it.
    facts.holdsNames = values == u"QName" || values == u"NOTATION";
    facts.isMixed = has(XmlTypeInfo::kMixed);
    facts.isChosenByType = has(XmlTypeInfo::kChosenByType);
    const bool isElement = facts.role == Role::Element;
    // kSubstitutes goes before kAbstract: an element group with both stands for its parts, and
    // partsAreTypes stays false. With kSubstitutes it has no tag of its own either.
    facts.standsForParts = isElement && isGroup && has(XmlTypeInfo::kSubstitutes);
    facts.partsAreTypes = isElement && isGroup && has(XmlTypeInfo::kAbstract) && !facts.standsForParts;
    facts.hasTag = isElement && !facts.name.empty() && !has(XmlTypeInfo::kSubstitutes);
    if (isElement || facts.role == Role::Attribute) facts.withoutValue = FormWithoutValue(record, info);
    return facts;
}

XmlTypeInfo ReadDescription(std::u16string_view document) {
    StartXmlParser();
    XmlTypeInfo info;
    try {
        const xercesc::MemBufInputSource source(reinterpret_cast<const XMLByte*>(document.data()),
                                                document.size() * sizeof(char16_t), "XML_TYPE");
        const_cast<xercesc::MemBufInputSource&>(source).setEncoding(u"UTF-16LE");
        xercesc::XercesDOMParser parser;
        xercesc::HandlerBase errors;
        // HandlerBase throws at fatal errors and passes over warnings and lesser errors, so a
        // malformed description ends in the catches below.
        parser.setErrorHandler(&errors);
        parser.setDoNamespaces(true);
        parser.setLoadExternalDTD(false);
        parser.setDisableDefaultEntityResolution(true);
        parser.parse(source);
        const xercesc::DOMElement* element =
            parser.getDocument() ? parser.getDocument()->getDocumentElement() : nullptr;
        if (!element) return info;
        const auto attribute = [&](const char16_t* name) { return std::u16string(element->getAttribute(name)); };
        info.schemaName = attribute(u"schemaName");
        info.nameSpace = attribute(u"namespace");
        info.schemaType = attribute(u"schemaType");
        // parseInt throws a NumberFormatException, which is an XMLException, for a key that is no
        // number. Reading ends there, and the three texts above are kept.
        if (const std::u16string key = attribute(u"key"); !key.empty())
            info.key = xercesc::XMLString::parseInt(key.c_str());
        constexpr std::pair<const char16_t*, uint16_t> kFlags[] = {
            {u"mixed", XmlTypeInfo::kMixed},         {u"abstract", XmlTypeInfo::kAbstract},
            {u"recursive", XmlTypeInfo::kRecursive}, {u"formQualified", XmlTypeInfo::kQualified},
            {u"nillable", XmlTypeInfo::kNillable},   {u"substitutionGroup", XmlTypeInfo::kSubstitutes},
        };
        for (const auto& [name, flag] : kFlags)
            if (attribute(name) == u"true") info.flags |= flag;
    } catch (const xercesc::OutOfMemoryException&) {
    } catch (const xercesc::XMLException&) {
    } catch (const xercesc::SAXException&) {
    } catch (const xercesc::DOMException&) {
    }
    // Reached after an exception too, with whatever was read before it. OutOfMemoryException has a
    // clause of its own above because it is not derived from XMLException.
    return info;
}

}  // namespace weft::xml
