// What an audit setting records of its object, in words.
#pragma once

#include "designer/model/settings/setting_table.h"

namespace weft::designer {

inline constexpr qint64 kTrackCount = 4;
inline constexpr NamedValue kTracks[] = {{kTrackCount, "Count"}, {1, "Occurrence"}, {2, "Warning"}, {3, "Error"}};
/// Of its details, and of the data of items.
inline constexpr NamedValue kDetails[] = {{0, "None"}, {1, "Occurrence"}, {2, "Warning"}, {3, "Error"}};

}  // namespace weft::designer
