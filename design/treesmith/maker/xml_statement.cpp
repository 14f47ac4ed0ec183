/*
 * Splits the XML statement of a type at its commas. One view of the text is shortened from field
 * to field, so fields must be taken in the order in which the statement has them, and those
 * missing at the end come out empty or false.
 */
#include "design/treesmith/maker/xml_statement.h"

#include <charconv>

#include "host/texts.h"

namespace weft {

namespace {

std::string TakeField(std::string_view& text) {
    std::string field;
    while (!text.empty()) {
        if (text.front() == '\\' && text.size() > 1)
            text.remove_prefix(1);
        else if (text.front() == ',')
            break;
        field += text.front();
        text.remove_prefix(1);
    }
    // The comma goes with the field before it: "a\,b,c" gives "a,b" and leaves "c".
    text.remove_prefix(!text.empty());
    return field;
}

}  // namespace

std::optional<XmlTypeAttributes> GetAttributeValues(std::string_view statement) {
    const size_t keyword = statement.find('>');
    if (keyword == statement.npos || keyword + 1 == statement.size()) return std::nullopt;
    statement.remove_prefix(keyword + 1);
    const auto flag = [&statement] { return EqualFolded(TakeField(statement), "YES"); };
    XmlTypeAttributes attributes;
    attributes.firstName = TakeField(statement);
    attributes.secondName = TakeField(statement);
    attributes.kind = TakeField(statement);
    const std::string flags = TakeField(statement);
    const auto [end, error] = std::from_chars(flags.data(), flags.data() + flags.size(), attributes.flags);
    // Only a number that fills the field counts: 9 stays 9, YES gives 1, and 300, which does not
    // fit in 8 bits, gives 0.
    if (error != std::errc() || end != flags.data() + flags.size()) attributes.flags = EqualFolded(flags, "YES");
    attributes.secondFlag = flag();
    attributes.thirdFlag = flag();
    return attributes;
}

}  // namespace weft
