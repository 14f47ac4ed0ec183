// Functions and symbols to put into a rule: small windows that stay open beside the editor.
#pragma once

#include <functional>

#include "designer/model/text/rule_text.h"

class QWidget;

namespace weft::designer {

/// `insert` hears each choice: a double click or Enter.
void ShowFunctions(QWidget* editor, std::function<void(const RulePiece&)> insert);
void ShowSymbols(QWidget* editor, std::function<void(const RulePiece&)> insert);

}  // namespace weft::designer
