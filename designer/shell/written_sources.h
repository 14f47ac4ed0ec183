// Map sources that another program writes while they are open here: `buildmap`, `git checkout`, another designer.
// Without edits they are read again as soon as the person and runs are done, as type trees are; with edits the person
// says what counts before the next build.
#pragma once

#include "designer/model/source/map_focus.h"

namespace weft::designer {

/// From now on, for all sources of the window.
void FollowWrittenSources(MapFocus&, QWidget* window);
/// Before something is made of the source: what was written is read, that of sources that it refers to, too. False: it
/// cannot be read, or the person has cancelled.
bool ReadWritten(MapFocus&, CMapEditDoc&, QWidget* parent);

}  // namespace weft::designer
