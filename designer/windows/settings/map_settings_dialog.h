// The settings of one map in a window that stays open while the person works elsewhere; one for each map.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

/// Brings the dialog of the map forward, or opens it. Settings of a referenced map can only be looked at.
void ShowMapSettings(MapFocus&, const MapPlace&, QWidget* parent);

std::span<const Command> MapSettingsCommands();

}  // namespace weft::designer
