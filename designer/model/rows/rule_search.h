// Search in the rules of the current map as its output cards show them: from row to row, then from card to card.
#pragma once

#include "designer/model/rows/output_card.h"

namespace weft::designer {

struct RulePlace {
    QString card, object;  ///< without an object: before the card's first row
    bool operator==(const RulePlace&) const = default;
};
struct FoundRule {
    RulePlace place;
    Passage words;                ///< the first hit in the rule; upwards the last
    bool isFromOtherEnd = false;  ///< there is none from the place to the end
};
std::optional<FoundRule> FindRule(CMapEditDoc&, const RulePlace& from, const TextPattern&,
                                  COutputCardTreeInfo::Direction);

struct ReplacedRules {
    Outcome outcome;
    int count = 0, invalid = 0;  ///< what would be no rule any more stays
};
/// `only`: the object with the rule; empty: all rules on rows of all cards. One edit.
ReplacedRules ReplaceInRules(CMapEditDoc&, const QString& only, const TextPattern&, const QString& by);

}  // namespace weft::designer
