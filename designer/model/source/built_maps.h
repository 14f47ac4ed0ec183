// What a compiled map holds: its own rules and those of all maps that it calls, as they were when it was built. The
// compiler lists them by numbers, so whoever reads that list needs the maps in its order.
#pragma once

#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

struct BuiltMap {
    QString name;                      ///< in the compiled map; here it may be called otherwise by now
    int number = 0;                    ///< in the source where it lives
    MapNumber here = MapNumber::None;  ///< None: only maps of other sources call it
    QList<RuleRecord> rules;           ///< their objects are followed when cards or occurrences here get other names
};

/// The map first. As the source is now, and other sources as their files are.
QList<BuiltMap> MapsToBuild(const CMapEditDoc&, MapNumber);
void Follow(QList<BuiltMap>&, const SourceChanges&);

}  // namespace weft::designer
