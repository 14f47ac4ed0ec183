// Copies into other map sources, chosen in a dialog: what a copy would do is said while the person still types.
//
//     const Forecast forecast = WhatWouldCopy(sources, from, CopyWhat::Card, target);
//     copy->setText(...); hint->setText(forecast.sentence);
//
// The target may be open, closed or missing. A copy is one edit there, all or nothing; a closed source is saved.
#pragma once

#include "designer/model/source/map_focus.h"

namespace weft::designer {

enum class CopyWhat { Map, MapWithCalled, Card, Audits };

struct CopyTarget {
    QString source;  ///< as typed: may be seen from the folder of the source that is copied from, may lack ".qms"
    QString map;     ///< no matter for MapWithCalled, where all keep their names
    // Of a card.
    Side side = Side::Input;
    QString card;
};

struct Forecast {
    enum What { No, Copies, Replaces, Creates } what = No;
    QString sentence;  ///< why not, or what becomes of what is there
};

/// The file that is meant.
QString FileOf(const MapPlace& from, const QString& typedSource);
/// Its maps that can take the copy, or be replaced by it; none when it is missing or no map source.
QStringList MapsToChoose(MapSources&, const MapPlace& from, CopyWhat, const QString& typedSource);
/// Inputs, then outputs.
QStringList CardsToChoose(MapSources&, const MapPlace& from, const CopyTarget&);
/// What the copy is called until the person types a name: as now, or with a number where that cannot be.
QString NameOfCopy(MapSources&, const MapPlace& from, CopyWhat, const CopyTarget&);

Forecast WhatWouldCopy(MapSources&, const MapPlace& from, CopyWhat, const CopyTarget&);
/// Asks WhatWouldCopy again.
Outcome Copy(MapSources&, const MapPlace& from, CopyWhat, const CopyTarget&);

}  // namespace weft::designer
