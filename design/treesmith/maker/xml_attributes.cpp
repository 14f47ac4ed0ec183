// What a type stands for in XML documents.

#include "design/treesmith/maker/maker.h"
#include "design/treesmith/maker/xml_statement.h"
#include "host/texts.h"

namespace weft::treesmith {

namespace {

/// By the number that a type keeps.
constexpr std::string_view kKinds[] = {
    "DOC_Default",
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
    "XML_GROUP",
};

}  // namespace

void Maker::SetXmlAttributes(Fields&) {
    const auto attributes = GetAttributeValues(statement_);
    if (!attributes) return;
    const StructXmlAttributes record = {attributes->flags, 0, attributes->secondFlag, attributes->thirdFlag};
    ::SetXmlAttributes(tree_, current_.type, &record);

    const struct {
        std::string text;
        Message failure;
    } texts[] = {{attributes->firstName, kXmlFirstName},
                 {attributes->secondName, kXmlSecondName},
                 {attributes->kind, kXmlKind},
                 {std::string(statement_), kXmlStatement}};
    uint16_t kind = kStringXmlFirst;
    for (const auto& [text, failure] : texts) {
        if (!text.empty() && !SetTypeString(tree_, current_.type, kind, text.c_str())) return log_.Report(failure);
        ++kind;
    }
    const auto* name = std::find_if(std::begin(kKinds), std::end(kKinds),
                                    [&](std::string_view name) { return EqualFolded(name, attributes->kind); });
    current_.info.wDocumentType = attributes->kind.empty() ? uint16_t{0} : static_cast<uint16_t>(name - kKinds);
    current_.info.bXmlType = 1;
    current_.hasNewInfo = true;
    WriteInfo();
}

}  // namespace weft::treesmith
