// A tag a line, its value between the tag and its end; nothing is escaped. Only statements span lines:
//
//     <QDQ>
//     <VERSION>007</VERSION>
//     <DATABASE name="shop">
//     <TYPE>ODBC-UNIX</TYPE>
//     ...
//     <QUERY name="orders">
//     <SQLStmt>select 1
//     </SQLStmt>
#include <algorithm>

#include "querycatalog/element_reader.h"
#include "querycatalog/querycatalog.h"

namespace weft::querycatalog {
namespace {

bool HoldsTags(std::string_view tag) {
    constexpr std::string_view kNames[] = {"QDQ",       "DATABASE", "QUERY",    "TABLE",    "PROCEDURE",
                                           "OVERRIDES", "COLUMN",   "TYPETREE", "VARIABLES"};
    return std::ranges::find(kNames, tag) != std::end(kNames);
}

std::string_view WithoutLineEnd(std::string_view text) {
    if (text.ends_with('\n')) text.remove_suffix(1);
    if (text.ends_with('\r')) text.remove_suffix(1);
    return text;
}

/// name="shop"
std::string NameIn(std::string_view attribute) {
    const size_t from = attribute.find('"'), to = attribute.rfind('"');
    return from == to ? std::string() : TextOf(attribute.substr(from + 1, to - from - 1));
}

}  // namespace

int ReadTagForm(std::string_view text, QueryFile& file) {
    file.form = Form::Tags;
    ElementReader elements(file);
    int depth = 0;
    while (true) {
        const size_t start = text.find('<');
        const size_t end = text.find('>', std::min(start, text.size()));
        if (end == text.npos) return depth == 0 ? 0 : kQueryFileInvalid;
        std::string_view tag = text.substr(start + 1, end - start - 1);
        text.remove_prefix(end + 1);
        if (tag.starts_with('/')) {
            if (depth-- == 0 || !elements.End({})) return kQueryFileInvalid;
            continue;
        }
        const std::string_view name = tag.substr(0, tag.find(' '));
        elements.Begin(name, NameIn(tag.substr(name.size())));
        if (HoldsTags(name)) {
            ++depth;
            continue;
        }
        const std::string endTag = "</" + std::string(name) + ">";
        const size_t value = text.find(endTag);
        if (value == text.npos || !elements.End(TextOf(WithoutLineEnd(text.substr(0, value)))))
            return kQueryFileInvalid;
        text.remove_prefix(value + endTag.size());
    }
}

}  // namespace weft::querycatalog
