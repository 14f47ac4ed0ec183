/*
 * Writes the signature that tells subprograms of one name apart, and splits a shown name back into
 * schema, name and signature.
 */
#include "adapters/db/oracle/subprograms.h"

#include <algorithm>

namespace weft::db {

std::string Subprogram::Signature() const {
    // Indexed by the value of Passing, so the order must match that enum.
    constexpr const char* kPassings[] = {" in ", " out ", " in out ", " "};
    std::string text, result;
    for (const Column& parameter : parameters) {
        if (parameter.passing == Passing::Return) {
            result = "=" + parameter.typeName;
            continue;
        }
        text += text.empty() ? "(" : ",";
        text += parameter.name + kPassings[static_cast<size_t>(parameter.passing)] + parameter.typeName;
    }
    return text + (text.empty() ? "" : ")") + result;
}

SubprogramName SplitSubprogramName(std::string_view text) {
    SubprogramName out;
    const size_t end = std::min(text.find_first_of("(="), text.size());  // a function without arguments has a "=" only
    out.signature = text.substr(end);
    text = text.substr(0, end);
    text = text.substr(0, text.find_last_not_of(' ') + 1);
    // The last dot divides: "A.B.C" gives schema "A.B" and name "C", and without a dot the schema
    // stays empty.
    const size_t dot = text.rfind('.');
    if (dot != text.npos) out.schema = text.substr(0, dot);
    while (out.schema.ends_with('.')) out.schema.pop_back();
    out.name = text.substr(dot == text.npos ? 0 : dot + 1);
    return out;
}

}  // namespace weft::db
