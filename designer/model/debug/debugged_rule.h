// Rules of a debugged map as they were when its run began. What is edited later does not change what the person sees.
#pragma once

#include <QByteArray>
#include <QList>
#include <QString>

#include "designer/model/source/source_change.h"
#include "designer/model/text/object_name.h"

namespace weft::designer {

struct DebuggedRule {
    QString map;           ///< as the engine calls it
    QString card, object;  ///< as the map source calls them now
    /// Of the object, without the types around it. Only where the compiled map may be older than the text; else a rule
    /// of a partitioned type would seem to be that of one of its partitions.
    QString type;
    QString text;
    QByteArray parsed;                 ///< its code as the parser gives it
    QByteArray parsedNow;              ///< of the rule that the object has in the map source by now
    int outputCard = 0, number = 0;    ///< as the engine counts them, from 1
    int mapNumber = 0;                 ///< in the source where the map lives
    MapNumber here = MapNumber::None;  ///< in the one that is debugged; None: not there, or not any more
    bool operator==(const DebuggedRule&) const = default;
};
using DebuggedRules = QList<DebuggedRule>;  ///< of one map that runs and of all that it calls

/// Cards and rows of the map source got other names. One that is deleted keeps its name for whoever is held there.
inline void Follow(DebuggedRule& rule, const SourceChanges& changes) {
    if (rule.here == MapNumber::None) return;
    const QString object = NowCalled(rule.object, rule.here, changes);
    rule.here = object.isEmpty() ? MapNumber::None : NowNumbered(rule.here, changes);
    if (rule.here == MapNumber::None) return;
    rule.object = object;
    rule.card = CardOf(object);
}

/// A rule where a run is held.
struct DebugStop {
    MapNumber map = MapNumber::None;
    QString mapName, object;
    int hit = 0;  ///< held at this hit only; 0: at each
    bool operator==(const DebugStop&) const = default;
};

}  // namespace weft::designer
