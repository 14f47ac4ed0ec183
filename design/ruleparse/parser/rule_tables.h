// The parser's tables: what to do in a state, and what each production means.

#pragma once

#include <cstdint>
#include <iterator>
#include <string_view>

#include "design/ruleparse/grammar/production.h"

namespace weft::ruleparse::tables {

#include "rule_tables.inc"

inline constexpr Production kProductions[] = {
#include "rule_productions.inc"
};

inline constexpr int kErrorSymbol = 1, kUnknownSymbol = 2;

/// The terminal of a token.
constexpr int SymbolOf(int token) {
    return token >= 0 && token < static_cast<int>(std::size(kTokenSymbol)) ? kTokenSymbol[token] : kUnknownSymbol;
}

/// Whether what comes next depends on the next token.
constexpr bool NeedsToken(int state) {
    return kActionBase[state] != kNoActionBase;
}

/// Above 0 the state after the symbol, below 0 the rule to reduce, 0 an error.
constexpr int ActionFor(int state, int symbol) {
    if (NeedsToken(state)) {
        const int at = kActionBase[state] + symbol;
        if (at >= 0 && at < static_cast<int>(std::size(kActions)) && kActionCheck[at] == symbol)
            return kActions[at] == kErrorAction ? 0 : kActions[at];
    }
    return -kDefaultRule[state];
}

constexpr int StateAfter(int state, int rule) {
    const int left = kRuleLeft[rule] - kTerminals;
    const int at = kGotoBase[left] + state;
    return at >= 0 && at < static_cast<int>(std::size(kActions)) && kActionCheck[at] == state ? kActions[at]
                                                                                              : kDefaultGoto[left];
}

/// Rules count from 1, and the first one is bison's own.
constexpr const Production& ProductionOf(int rule) {
    return kProductions[rule - 2];
}

}  // namespace weft::ruleparse::tables
