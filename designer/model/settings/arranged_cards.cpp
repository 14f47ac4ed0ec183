#include "designer/model/settings/arranged_cards.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "designer/model/settings/workspace.h"

namespace weft::designer {
namespace {

constexpr char kArranged[] = "arranged cards";
constexpr qsizetype kMostMaps = 100, kMostOpen = 200;

/// The map looked at last comes first.
QJsonArray All() {
    return QJsonDocument::fromJson(CMapEditWorkSpace::Remembered(kArranged).toUtf8()).array();
}

}  // namespace

ArrangedCards ArrangedIn(const QString& map) {
    ArrangedCards arranged;
    for (const QJsonValue& each : All()) {
        if (each["map"].toString() != map) continue;
        arranged.front = each["front"].toString();
        const QJsonObject cards = each["cards"].toObject();
        for (auto card = cards.begin(); card != cards.end(); ++card) {
            const QJsonObject stored = card.value().toObject();
            ArrangedCard& kept = arranged.cards[card.key()];
            for (const QJsonValue& object : stored["open"].toArray()) kept.open.append(object.toString());
            kept.current = stored["current"].toString();
            kept.top = stored["top"].toString();
            kept.names = stored["names"].toDouble();
        }
        break;
    }
    return arranged;
}

void KeepArranged(const QString& map, const ArrangedCards& arranged) {
    QJsonObject cards;
    for (auto card = arranged.cards.begin(); card != arranged.cards.end(); ++card)
        cards[card.key()] = QJsonObject{{"open", QJsonArray::fromStringList(card->open.mid(0, kMostOpen))},
                                        {"current", card->current},
                                        {"top", card->top},
                                        {"names", card->names}};
    QJsonArray all = All();
    for (qsizetype at = all.size() - 1; at >= 0; --at)
        if (all[at].toObject()["map"].toString() == map || at >= kMostMaps - 1) all.removeAt(at);
    all.prepend(QJsonObject{{"map", map}, {"front", arranged.front}, {"cards", cards}});
    CMapEditWorkSpace::Remember(kArranged, QString::fromUtf8(QJsonDocument(all).toJson(QJsonDocument::Compact)));
}

}  // namespace weft::designer
