// The designer's options as rows of the options dialog and as lines of the settings file.
#pragma once

#include "designer/model/settings/designer_options.h"
#include "designer/model/settings/setting_table.h"

namespace weft::designer {

/// One row a page of the dialog, in its order; below it the page's settings.
QList<SettingRow> OptionRows(DesignerOptions&);

/// "inputs/open" and "3": the path's first part names a section of the settings file.
SettingTexts WriteOptions(const DesignerOptions&);
/// What is missing or damaged keeps its default.
DesignerOptions ReadOptions(const SettingTexts&);
/// Paths of all options that the settings file may have.
QStringList OptionPaths();

}  // namespace weft::designer
