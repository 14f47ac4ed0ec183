#include "designer/model/source/waiting_rules.h"

#include <algorithm>

#include "designer/model/base/counted.h"
#include "designer/model/source/stored_source.h"

namespace weft::designer {

WaitingRules& WaitingRules::Of(CMapEditDoc& source) {
    auto* const made = source.findChild<WaitingRules*>({}, Qt::FindDirectChildrenOnly);
    return made ? *made : *new WaitingRules(source);
}

WaitingRules::WaitingRules(CMapEditDoc& source) : QObject(&source) {
    connect(&source, &CMapEditDoc::Changed, this, &WaitingRules::Follow);
}

const WaitingRule* WaitingRules::At(MapNumber map, const QString& object) const {
    const auto found =
        std::ranges::find_if(rules_, [&](const WaitingRule& rule) { return rule.map == map && rule.object == object; });
    return found == rules_.end() ? nullptr : &*found;
}

void WaitingRules::Put(const WaitingRule& rule) {
    const WaitingRule* const known = At(rule.map, rule.object);
    if (known && known->text == rule.text) return;
    if (known)
        rules_[known - rules_.constData()].text = rule.text;
    else
        rules_.append(rule);
    Q_EMIT Changed();
}

void WaitingRules::Drop(MapNumber map, const QString& object) {
    const WaitingRule* const known = At(map, object);
    if (!known) return;
    rules_.removeAt(known - rules_.constData());
    Q_EMIT Changed();
}

void WaitingRules::Follow(const SourceChanges& changes) {
    if (rules_.isEmpty()) return;
    for (WaitingRule& rule : rules_) {
        rule.object = NowCalled(rule.object, rule.map, changes);
        rule.map = NowNumbered(rule.map, changes);
    }
    rules_.removeIf([](const WaitingRule& rule) { return rule.object.isEmpty(); });
    Q_EMIT Changed();
}

QString TextOfWaiting(CMapEditDoc& source) {
    const QList<WaitingRule>& rules = WaitingRules::Of(source).All();
    if (rules.isEmpty()) return {};
    if (rules.size() > 1) return Counted(rules.size(), "rule", "rules");
    return QString("the rule of %1 in %2").arg(rules[0].object, source.Source().Name(rules[0].map));
}

}  // namespace weft::designer

#include "moc_waiting_rules.cpp"
