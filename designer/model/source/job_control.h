// The sample job that runs a map built for the mainframe, written beside the source.
#pragma once

#include <QStringList>

#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

/// Names are cut to what the mainframe takes: eight capital letters.
QString JobControlText(const QString& map, const QStringList& inputCards, const QStringList& outputCards);

/// One file for each map that was built. Two maps whose names begin alike would share one: the first keeps it, and the
/// sentence names the others.
Outcome WriteJobControl(const CMapEditDoc&, const QList<MapNumber>& built);

}  // namespace weft::designer
