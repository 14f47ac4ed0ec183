#include "designer/model/source/print_texts.h"

#include <QCoreApplication>

#include "designer/model/source/audit_words.h"

namespace weft::designer {
namespace {

QString Tr(const char* text) {
    return QCoreApplication::translate("weft::designer::PrintTexts", text);
}
#define T(text) QT_TRANSLATE_NOOP("weft::designer::PrintTexts", text)

/// All lines of the text stand to the right of the object's name.
QString Entry(const QString& object, QString text) {
    return '\t' + object + "\n\t\t" + text.remove('\r').replace('\n', "\n\t\t") + '\n';
}

QString Section(const QString& title, const QStringList& entries, const char* whenEmpty) {
    return title + '\n' + (entries.isEmpty() ? '\t' + Tr(whenEmpty) + '\n' : entries.join(""));
}

QStringList Entries(const QList<RuleRecord>& rules) {
    QStringList entries;
    for (const RuleRecord& rule : rules) entries.append(Entry(rule.object, rule.text));
    return entries;
}

}  // namespace

QString PrintUnresolvedRules(const QList<RuleRecord>& rules) {
    return Section(Tr(T("Unresolved rules")), Entries(rules), T("Each rule has its place."));
}

QString PrintRemarks(const QList<RemarkRecord>& remarks) {
    QStringList entries;
    for (const RemarkRecord& remark : remarks) entries.append(Entry(remark.object, remark.text));
    return Section(Tr(T("Remarks")), entries, T("There are no remarks."));
}

QString PrintAuditSettings(const QList<AuditRecord>& audits) {
    QStringList entries;
    for (const AuditRecord& audit : audits)
        entries.append(Entry(
            audit.object, Tr(T("Track: %1, details: %2, item data: %3"))
                              .arg(table::TextOf(audit.track, kTracks, {}), table::TextOf(audit.details, kDetails, {}),
                                   table::TextOf(audit.itemData, kDetails, {}))));
    return Section(Tr(T("Audit settings")), entries, T("There are no audit settings."));
}

QString PrintRules(const QList<PrintedCard>& cards) {
    QStringList texts;
    for (const PrintedCard& card : cards) {
        const QString title =
            Tr(T("Rules of output card %1")).arg(card.name) + '\n' + Tr(T("Type tree: %1")).arg(card.tree) + '\n';
        texts.append(Section(title, Entries(card.rules), T("There are no rules.")));
    }
    return texts.join('\n');
}

QString PrintCardHead(Side side, const QString& map, const QString& card, const QString& type, const QString& tree) {
    const QString head = side == Side::Input ? Tr(T("Input card %1 of map %2")) : Tr(T("Output card %1 of map %2"));
    return head.arg(card, map) + '\n' + Tr(T("Type: %1")).arg(type) + '\n' + Tr(T("Type tree: %1")).arg(tree) + "\n\n";
}

QString PrintMap(const QString& map, const QStringList& sections) {
    return Tr(T("Map %1")).arg(map) + "\n\n" + sections.join('\n');
}
#undef T

}  // namespace weft::designer
