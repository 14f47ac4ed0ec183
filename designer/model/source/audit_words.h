// What an audit setting records of its object, in words.
#pragma once

#include "designer/model/settings/setting_table.h"

namespace weft::designer {

inline constexpr qint64 kTrackCount = 4;
inline constexpr NamedValue kTracks[] = {{kTrackCount, QT_TRANSLATE_NOOP("Setting", "Count")},
                                         {1, QT_TRANSLATE_NOOP("Setting", "Occurrence")},
                                         {2, QT_TRANSLATE_NOOP("Setting", "Warning")},
                                         {3, QT_TRANSLATE_NOOP("Setting", "Error")}};
/// Of its details, and of the data of items.
inline constexpr NamedValue kDetails[] = {{0, QT_TRANSLATE_NOOP("Setting", "None")},
                                          {1, QT_TRANSLATE_NOOP("Setting", "Occurrence")},
                                          {2, QT_TRANSLATE_NOOP("Setting", "Warning")},
                                          {3, QT_TRANSLATE_NOOP("Setting", "Error")}};

}  // namespace weft::designer
