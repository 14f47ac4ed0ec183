// What the rule parser tells people about a rule.

#pragma once

#include <string_view>

namespace weft {

/// With inserts %1 and %2; empty for a number that no message has.
std::u16string_view RuleMessage(int number);

}  // namespace weft
