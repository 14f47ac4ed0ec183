#include "designer/shell/tool_commands.h"

#include "designer/windows/settings/options_dialog.h"

namespace weft::designer {
namespace {

void ChangeOptions(MapFocus&, QWidget* window) {
    OptionsDialog(window).exec();
}

constexpr Command kCommands[] = {
    {"tools.options", QT_TR_NOOP("&Options..."), nullptr, nullptr, ChangeOptions},
};

}  // namespace

std::span<const Command> ToolCommands() {
    return kCommands;
}

}  // namespace weft::designer
