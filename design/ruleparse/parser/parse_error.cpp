/*
 * Keeps the first error of a parse and puts it into words. Record() stores a code and an insert,
 * and later errors are ignored until Expect() is called. Message() and Suggestion() look the code
 * up in one table, so a message always fits its suggestion.
 */
#include "design/ruleparse/parser/parse_error.h"

#include "design/ruleparse/parser/rule_messages.h"
#include "design/ruleparse/parser/signatures.h"
#include "host/texts.h"

namespace weft::ruleparse {
namespace {

struct ErrorRow {
    int code;
    int message;
    const char16_t* suggestion;
    std::u16string_view inserts[2];  ///< in front of the recorded one
};

constexpr ErrorRow kErrors[] = {
    {-1, 3, nullptr, {}},  // whatever is not listed
    {0, 1, nullptr, {}},
    {1, 2, nullptr, {}},
    {2, 4, u")", {u"')'"}},
    {3, 4, u",", {u"','"}},
    {4, 5, u",", {u"','", u"WHERE"}},
    {5, 5, nullptr, {u"')'", u"','"}},
    {6, 5, nullptr, {u"')'", u"type-name"}},
    {7, 4, u"]", {u"']'"}},
    {8, 5, nullptr, {u"'}'", u"','"}},
    {9, 4, u"=", {u"'='"}},
    {11, 4, nullptr, {u"end-of-rule"}},
    {200, 4, nullptr, {}},
    {201, 5, nullptr, {u")"}},
    {1000, 6, nullptr, {}},
};

// A code without a row gets the first one, whose code -1 is then also what Suggestion() reports.
const ErrorRow& RowOf(ErrorCode code) {
    for (const ErrorRow& row : kErrors)
        if (row.code == static_cast<int>(code)) return row;
    return kErrors[0];
}

}  // namespace

void ParseError::Record(ErrorCode code, std::u16string_view insert) {
    if (!isFirst_) return;
    isFirst_ = false;
    code_ = code;
    insert_ = insert;
}

void ParseError::RecordParameter(int function, int parameter, bool isOptional) {
    std::u16string_view text = ParameterText(function, parameter);
    // Optional parameters are described in brackets, which the message leaves out: "[condition to
    // test otherwise]" loses its first and last character.
    if (text.starts_with(u'[') && text.ends_with(u']')) text = text.substr(1, text.size() - 2);
    Record(isOptional ? ErrorCode::NoOptionalParameter : ErrorCode::NoParameter, text);
}

std::u16string ParseError::Message() const {
    const ErrorRow& row = RowOf(code_);
    std::u16string_view inserts[3];
    size_t count = 0;
    for (std::u16string_view insert : row.inserts)
        if (!insert.empty()) inserts[count++] = insert;
    // The recorded insert follows those of the row. Code 201 with "number" fills %1 with ")" and
    // %2 with "number": ") or number is missing."
    inserts[count] = insert_;
    return FillInserts(RuleMessage(row.message), {inserts[0], inserts[1], inserts[2]});
}

ParserSuggestion ParseError::Suggestion() const {
    const ErrorRow& row = RowOf(code_);
    return {row.suggestion, row.code};
}

}  // namespace weft::ruleparse
