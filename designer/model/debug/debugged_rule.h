// Rules of a debugged map as they were when its run began. What is edited later does not change what the person sees.
#pragma once

#include <QByteArray>
#include <QList>
#include <QString>

namespace weft::designer {

struct DebuggedRule {
    QString map, card, object;
    QString text;
    QByteArray parsed;               ///< its code as the parser gives it
    int outputCard = 0, number = 0;  ///< as the engine counts them, from 1
    int mapNumber = 0;               ///< in the map source
    bool operator==(const DebuggedRule&) const = default;
};
using DebuggedRules = QList<DebuggedRule>;  ///< of one map that runs and of all that it calls

/// A rule where a run is held, by names, as breakpoints have them.
struct DebugStop {
    QString map, card, object;
    int hit = 0;  ///< held at this hit only; 0: at each
    bool operator==(const DebugStop&) const = default;
};

}  // namespace weft::designer
