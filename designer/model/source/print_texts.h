// Parts of a map as text for the printer. Each says so when there is nothing.
#pragma once

#include "designer/model/settings/card.h"
#include "designer/model/source/map_records.h"

namespace weft::designer {

struct PrintedCard {
    QString name, tree;  ///< the type tree with its full path
    QList<RuleRecord> rules;
};

QString PrintUnresolvedRules(const QList<RuleRecord>&);
QString PrintRemarks(const QList<RemarkRecord>&);
QString PrintAuditSettings(const QList<AuditRecord>&);
QString PrintRules(const QList<PrintedCard>&);
/// Stands above the objects of a card.
QString PrintCardHead(Side, const QString& map, const QString& card, const QString& type, const QString& tree);
/// The sections of a map below its name.
QString PrintMap(const QString& map, const QStringList& sections);

}  // namespace weft::designer
