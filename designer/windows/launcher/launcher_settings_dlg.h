// What the Launcher is told of one compiled map: how it runs, when, and with which cards. The dialog stays open while
// the person works elsewhere, and changes nothing before OK.
#pragma once

#include "designer/kit/settings_dialog.h"
#include "designer/model/launcher/system_document.h"

namespace weft::designer {

/// It goes with the map. `document` outlives it.
SettingsDialog* MakeLauncherSettings(SystemDocument& document, SystemDocument::MapId map, QWidget* parent);

}  // namespace weft::designer
