// Functions and symbols to put into a rule: small windows that stay open beside the editor.
#pragma once

namespace weft::designer {

class RuleEdit;

/// What is chosen, by Enter or a double click, goes to the caret; then the editor has the keys. Functions can also be
/// dragged onto rules. The window works for the editor that asked last, and closes with it.
void ShowFunctions(RuleEdit* editor);
void ShowSymbols(RuleEdit* editor);

}  // namespace weft::designer
