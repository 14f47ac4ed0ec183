// Which part of a document a type stands for: the numbers in TypeRecord::documentType.
#pragma once

#include <cstdint>
#include <string_view>

namespace weft {

/// TypeRecord::documentType of types that were written or imported as XML constructs.
enum class XmlClass : uint16_t {
    NotXml = 0,
    Document = 2,
    Element = 3,
    Attribute = 4,
    CharacterData = 5,
    ComplexType = 6,
    SimpleContent = 7,
    ComplexContent = 8,
    NameSpace = 9,
    AttributeList = 10,
    Body = 13,
    Declaration = 14,
    DocumentType = 15,
    AttributeName = 23,
    Prolog = 24,
    Content = 26,
    MixedText = 29,
    Group = 32,
};

/// Their names in scripts of type trees, by number. Those without a value above are parts of declarations, and kinds
/// that only older trees have.
inline constexpr std::string_view kXmlClassNames[] = {"DOC_Default",
                                                      "DOC_XML",
                                                      "XML_DOCUMENT",
                                                      "XML_ELEMENT",
                                                      "XML_ATTRIBUTE",
                                                      "XML_SIMPLETYPE",
                                                      "XML_COMPLEXTYPE",
                                                      "XML_SIMPLECONTENT",
                                                      "XML_COMPLEXCONTENT",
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
                                                      "XML_ATTRIBUTE_ANYNAME",
                                                      "XML_ATTRIBUTE_ANYVALUE",
                                                      "XML_GROUP"};

/// A document type declaration with parts is data of another form inside its document: no XML construct, but read and
/// written by the syntax of its types. Its parts have numbers of their own.
constexpr bool IsInDocumentType(uint16_t documentType, bool isGroup) {
    constexpr uint16_t kFirstPart = 16, kLastPart = 22, kIdentifier = 25;
    return (documentType >= kFirstPart && documentType <= kLastPart) || documentType == kIdentifier ||
           (isGroup && documentType == static_cast<uint16_t>(XmlClass::DocumentType));
}

/// TypeRecord::documentType of types that a schema backs.
enum class SchemaKind : uint16_t {
    Document = 257,
    DocumentOfRoot = 258,
    Element = 259,
    Attribute = 260,
    CharacterData = 261,
    ComplexType = 262,
    SimpleContent = 263,
    ComplexContent = 264,
    Body = 269,
    Declaration = 270,
    Group = 288,
    GroupReference = 289,
    All = 290,
    Choice = 291,
    Sequence = 292,
    Floating = 293,
    Encoding = 294,
    Opaque = 295,
};

}  // namespace weft
