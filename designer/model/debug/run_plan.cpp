#include "designer/model/debug/run_plan.h"

#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>
#include <QHash>

#include "designer/model/base/stored_paths.h"
#include "designer/model/debug/breakpoints.h"
#include "designer/model/settings/workspace.h"
#include "designer/model/source/map_builder.h"
#include "designer/model/source/map_calls.h"
#include "designer/model/source/stored_source.h"
#include "designer/model/text/object_name.h"
#include "designer/model/text/rule_text.h"

namespace weft::designer {
namespace {

constexpr char kKind[] = "kind of runs";  ///< property of the document

QString Tr(const char* text) {
    return QCoreApplication::translate("weft::designer::RunPlan", text);
}
#define T(text) QT_TRANSLATE_NOOP("weft::designer::RunPlan", text)

QString BesideSource(const CMapEditDoc& doc, MapNumber map, const char* ending) {
    return QFileInfo(doc.Source().Path()).path() + '/' + doc.Source().Name(map) + ending;
}

/// A line of the compiler's list, all from 1.
struct ListedRule {
    int map, outputCard, ruleInSource, number;
};

std::optional<QList<ListedRule>> ReadList(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) return {};
    QList<ListedRule> rules;
    while (!file.atEnd()) {
        const QList<QByteArray> numbers = file.readLine().trimmed().split(',');
        constexpr int kNumbers = 4;
        if (numbers.size() < kNumbers) break;
        rules.append({numbers[0].toInt(), numbers[1].toInt(), numbers[2].toInt(), numbers[3].toInt()});
    }
    return rules;
}

/// The list has the numbers that maps have in their own sources. A number that two of the called maps share belongs to
/// the one that is called first, as that is listed first.
QHash<int, MapNumber> NumbersInList(const CMapEditDoc& doc, MapNumber map) {
    const StoredSource& source = doc.Source();
    QHash<int, MapNumber> numbers;
    QList<MapNumber> references;
    for (const MapNumber reached : doc.Calls().Reach(map)) {
        if (source.Reference(reached))
            references.append(reached);
        else
            numbers.insert(int(reached), reached);
    }
    for (const MapNumber reached : references) {
        QString why;
        const auto other = StoredSource::Open(FullPath(source.Path(), *source.Reference(reached)), &why);
        const int number = other ? int(other->Find(source.Name(reached))) : 0;
        if (number != 0 && !numbers.contains(number)) numbers.insert(number, reached);
    }
    return numbers;
}

}  // namespace

RunKind ChosenKind(const CMapEditDoc& doc) {
    return RunKind(doc.property(kKind).toInt());
}

void ChooseKind(CMapEditDoc& doc, RunKind kind) {
    doc.setProperty(kKind, int(kind));
    Q_EMIT doc.StateChanged();  // breakpoints look as they work
}

RunKind NextKind(const CMapEditDoc& doc) {
    const RunKind chosen = ChosenKind(doc);
    return chosen == RunKind::Debug && doc.State().breakpoints.isEmpty() ? RunKind::Plain : chosen;
}

std::optional<DebuggedRules> ReadDebuggedRules(const CMapEditDoc& doc, MapNumber map) {
    const auto listed = ReadList(BesideSource(doc, map, ".qdg"));
    if (!listed) return {};
    const StoredSource& source = doc.Source();
    const QHash<int, MapNumber> numbers = NumbersInList(doc, map);
    QHash<MapNumber, QList<RuleRecord>> texts;
    for (const MapNumber known : numbers) texts.insert(known, source.Rules(known));
    DebuggedRules rules;
    for (const ListedRule& line : *listed) {
        const MapNumber known = numbers.value(line.map, MapNumber::None);
        const QList<RuleRecord>& stored = texts[known];
        // What the compiler has added has no text.
        if (line.ruleInSource < 1 || line.ruleInSource > stored.size()) continue;
        const RuleRecord& rule = stored[line.ruleInSource - 1];
        rules.append({.map = source.Name(known),
                      .card = CardOf(rule.object),
                      .object = PlainObject(rule.object),
                      .text = rule.text,
                      .parsed = RuleScan::Of(rule.text).code,
                      .outputCard = line.outputCard,
                      .number = line.number,
                      .mapNumber = int(known)});
    }
    return rules;
}

Outcome PlanRun(const CMapEditDoc& doc, const QList<MapNumber>& maps, RunKind kind, RunPlan* plan,
                QStringList* doubts) {
    const DesignerOptions& options = CMapEditWorkSpace::GetItsInstance().Options();
    *plan = {.kind = kind,
             .commandLines = {},
             .resourceNames = options.resourceNames,
             .refreshRate = options.refreshRate,
             .profiles = {},
             .functions = options.profiledFunctions,
             .types = options.profiledTypes,
             .hasCommas = options.profileHasCommas,
             .rules = {},
             .breakpoints = StopsOf(doc),
             .shownBytes = options.shownBytes,
             .remote = {}};
    for (const MapNumber map : maps) {
        QString compiled = BesideSource(doc, map, ".qmc");
        if (!QFileInfo::exists(compiled)) return Refused(Tr(T("%1 is not built yet.")).arg(doc.Source().Name(map)));
        if (const QString old = WhyBuildIsOld(doc, map); !old.isEmpty()) doubts->append(old);
        plan->commandLines.append('\'' + compiled.replace('\'', "''") + '\'');
        if (kind == RunKind::Profile) plan->profiles.append(BesideSource(doc, map, ".QPROF"));
        if (kind != RunKind::Debug) continue;
        const std::optional<DebuggedRules> rules = ReadDebuggedRules(doc, map);
        if (!rules)
            doubts->append(Tr(T("%1 has no list of rules, so its run is not held.")).arg(doc.Source().Name(map)));
        plan->rules.append(rules.value_or(DebuggedRules()));
    }
    return Done();
}
#undef T

}  // namespace weft::designer
