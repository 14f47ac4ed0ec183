/*
 * Finds the parser's sentences by their place in the table. The error table refers to these
 * numbers, so a new sentence belongs at the end.
 */
#include "design/ruleparse/parser/rule_messages.h"

#include <iterator>

namespace weft {

std::u16string_view RuleMessage(int number) {
    static constexpr std::u16string_view kMessages[] = {
        u"",
        u"The rule is valid.",
        u"The rule is not valid.",
        u"The rule has an unknown error.",
        u"%1 is missing.",
        u"%1 or %2 is missing.",
        u"Internal error: %1",
    };
    return number > 0 && static_cast<size_t>(number) < std::size(kMessages) ? kMessages[number] : kMessages[0];
}

}  // namespace weft
