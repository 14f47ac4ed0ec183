// How a person has arranged the cards of a map: which one is in front, what is open in it, where he was, how wide its
// names are. To look is no edit, so this lies in his own settings, for the maps that he has looked at last.
#pragma once

#include <QMap>
#include <QStringList>

namespace weft::designer {

struct ArrangedCard {
    QStringList open;      ///< objects, those around others first
    QString current, top;  ///< top: the first row in sight
    double names = 0;      ///< their share of the width, as it was drawn; 0: it never was
};

/// Of one side of a map.
struct ArrangedCards {
    QString front;
    QMap<QString, ArrangedCard> cards;  ///< by name
};

/// `map`: whatever names it from one start to the next.
ArrangedCards ArrangedIn(const QString& map);
void KeepArranged(const QString& map, const ArrangedCards&);

}  // namespace weft::designer
