// What a type stands for in XML documents.

#include "design/treesmith/maker/maker.h"
#include "design/treesmith/maker/xml_statement.h"
#include "formats/xml_constructs.h"
#include "host/texts.h"

namespace weft::treesmith {

// Does nothing when the statement has no fields behind its keyword. A string that cannot be stored
// ends the work with its own message: the flags and earlier strings stay, but the type's info is
// not written.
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
    // Goes up for empty texts too, so the order of the table must be that of the string kinds.
    uint16_t kind = kStringXmlFirst;
    for (const auto& [text, failure] : texts) {
        if (!text.empty() && !SetTypeString(tree_, current_.type, kind, text.c_str())) return log_.Report(failure);
        ++kind;
    }
    const auto* name = std::ranges::find_if(kXmlClassNames,
                                            [&](std::string_view name) { return EqualFolded(name, attributes->kind); });
    // The position in kXmlClassNames, or the number of its entries for a word that is not there.
    current_.info.wDocumentType = attributes->kind.empty() ? uint16_t{0} : static_cast<uint16_t>(name - kXmlClassNames);
    current_.info.bXmlType = 1;
    current_.hasNewInfo = true;
    WriteInfo();
}

}  // namespace weft::treesmith
