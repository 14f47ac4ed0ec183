#include "designer/model/source/map_package.h"

#include "designer/model/source/map_edit_doc.h"
#include "designer/model/source/stored_source.h"
#include "designer/model/text/object_name.h"

namespace weft::designer {
namespace {

template <class Record>
QList<Record> OfCard(QList<Record> records, const QString& card) {
    records.removeIf([&](const Record& record) { return CardOf(record.object) != card; });
    return records;
}

}  // namespace

std::optional<PackedMap> PackMap(const StoredSource& source, MapNumber map, QString* why) {
    const std::optional<QString> reference = source.Reference(map);
    if (!source.IsReachable(map)) {
        *why = CMapEditDoc::tr("%1 lives in %2, which is not there.").arg(source.Name(map), *reference);
        return {};
    }
    return PackedMap{.name = source.Name(map),
                     .settings = source.Settings(map),
                     .runtime = source.Runtime(map),
                     .sourceFile = source.Path(),
                     .reference = reference,
                     .inputs = source.Cards(map, Side::Input),
                     .outputs = source.Cards(map, Side::Output),
                     .rules = source.Rules(map),
                     .audits = source.Audits(map),
                     .remarks = source.Remarks(map)};
}

std::optional<PackedCard> PackCard(const StoredSource& source, MapNumber map, Side side, const QString& name) {
    const std::optional<CCard> card = source.Card(map, side, name);
    if (!card) return {};
    return PackedCard{.side = side,
                      .card = *card,
                      .rules = side == Side::Output ? OfCard(source.Rules(map), name) : QList<RuleRecord>(),
                      .audits = OfCard(source.Audits(map), name),
                      .remarks = OfCard(source.Remarks(map), name),
                      .sourceFile = source.Path()};
}

}  // namespace weft::designer
