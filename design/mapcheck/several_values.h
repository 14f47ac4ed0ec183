// Whether a rule has one value or several: a reference to a series gives one for each of its objects, and so does all
// that is computed of it, up to a function that takes the series as a whole, such as SUM.

#pragma once

#include <optional>
#include <set>
#include <string>

#include "design/mapcheck/rule_types.h"

namespace weft::mapcheck {

/// How often the type can be there in the one around it; 0: any number of times. A partition is there once.
int32_t MostInside(const compiler::Compilation& compilation, TypeId around, TypeId type);

struct SeveralValues {
    RuleRecord reference;    ///< to the series that makes the values several
    std::u16string text;     ///< as the rule has it
    std::u16string onlyOne;  ///< what to write for the first one alone; empty when that cannot be told
};
/// Null for a rule that has one value at most, and for one that is not sound. Of the cards in `singles` a run reads one
/// object after the other, and has a value for each.
std::optional<SeveralValues> FindSeveralValues(const CheckedRule& rule, const std::set<CardId>& singles);

}  // namespace weft::mapcheck
