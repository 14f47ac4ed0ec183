// What the rule parser tells people: messages about a rule and names of function parameters.

#pragma once

#include <string_view>

namespace weft {

/// Messages 1 to 6 have inserts %1 and %2; 1002 to 1091 name what a function takes or gives. Empty for other numbers.
std::u16string_view RuleMessage(int number);

}  // namespace weft
