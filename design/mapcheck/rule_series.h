// Rules that build, but go through other objects than they seem to: references that begin in the same way stand on the
// same object, and all others on every one.

#pragma once

#include <set>
#include <string>
#include <vector>

#include "design/mapcheck/rule_types.h"

namespace weft::mapcheck {

/// Whether the rule of a map has a value though there is nothing in these cards. Choices are taken to know what they
/// do.
bool GivesWithout(const RuleText& rule, const std::vector<std::u16string>& missingCards);

/// Warns of what gives nothing, too much or too little. `singles`: cards of which runs read one object at a time.
/// `fillsSeries`: there may be several of the rule's object.
void CheckSeries(const CheckedRule& rule, const std::set<CardId>& singles, bool fillsSeries, bool hasSeveralValues);

}  // namespace weft::mapcheck
