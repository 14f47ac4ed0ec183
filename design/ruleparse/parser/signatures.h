// What the functions of rules take and give.

#pragma once

#include <string_view>

#include "design/ruleparse/ruleparse.h"

namespace weft::ruleparse {

/// False, and an empty signature, for a token that is no function.
bool FillSignature(int token, FunctionSignature& signature);

/// One sentence for people; null for a token that is no function.
const char16_t* HelpOf(int function);

/// What a parameter (from 1) of a built-in function is, in words; just "parameter" when there is no more to say.
std::u16string_view ParameterText(int function, int parameter);

/// Whether the call "library->function" may have this many parameters. A library or function that cannot be asked
/// accepts any.
bool AcceptsCall(std::u16string_view call, size_t parameters);

/// False when the library or the function is not there.
bool FillLibrarySignature(std::u16string_view call, FunctionSignature& signature);

}  // namespace weft::ruleparse
