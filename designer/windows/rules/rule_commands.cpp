#include "designer/windows/rules/rule_commands.h"

#include "designer/kit/rule_lists.h"
#include "designer/windows/rules/rule_bar.h"

namespace weft::designer {
namespace {

RuleEdit& EditorOf(QWidget* window) {
    return window->findChild<RuleBar*>()->Editor();
}

void InsertFunction(MapFocus&, QWidget* window) {
    RuleEdit& editor = EditorOf(window);
    ShowFunctions(&editor, [&editor](const RulePiece& piece) { editor.Insert(piece); });
}
void InsertSymbol(MapFocus&, QWidget* window) {
    RuleEdit& editor = EditorOf(window);
    ShowSymbols(&editor, [&editor](const RulePiece& piece) { editor.Insert(piece); });
}
void GoToPartner(MapFocus&, QWidget* window) {
    EditorOf(window).GoToPartner();
}

#define T(text) QT_TRANSLATE_NOOP("weft::designer::Commands", text)
constexpr Command kCommands[] = {
    {"rule.function", T("Insert &function..."), "Ins", nullptr, InsertFunction, true},
    {"rule.symbol", T("Insert &symbol..."), nullptr, nullptr, InsertSymbol, true},
    {"rule.bracket", T("Matching &bracket"), "Ctrl+]", nullptr, GoToPartner, true},
};
#undef T

}  // namespace

std::span<const Command> RuleCommands() {
    return kCommands;
}

}  // namespace weft::designer
