// Evaluates the rules of a map.
//
// A rule that fills an output object goes through the combinations of the objects that it names:
//
//     RuleWalk walk(run, rule, scope);
//     while (walk.Next()) {
//         Value value = walk.Evaluate();      // NONE: nothing for this combination
//         ...
//     }
//
// References that share the beginning of their path stand on the same object there and move together. Objects inside
// the series argument of a function (COUNT, EXTRACT, ...) belong to the function, unless the rule names them outside
// too.

#pragma once

#include <cstdint>
#include <vector>

#include "engine/rules/value.h"
#include "engine/run/run.h"

namespace weft::engine {

/// What a card of the map being run stands for: a whole card, an object in one (an argument of a map call), or nothing.
struct CardBinding {
    Card* card = nullptr;
    ObjectRef object;
    uint16_t type = 0;
};

/// The cards that the rules of one map see. Map 0 has one for the whole run, every map call has its own.
struct Scope {
    uint16_t map = 0;
    uint16_t firstCard = 0;  ///< index of cards[0] in the compiled map's card table
    std::vector<CardBinding> cards;
};

/// Whether a component rule holds, asked while its group is being read.
struct ComponentQuestionScope {
    Card* card = nullptr;
    uint16_t group = 0;       ///< type of the group being read
    uint32_t groupStart = 0;  ///< only objects from here on count
    ObjectRef groupMark;      ///< ... and recorded after this one
    uint16_t component = 0;   ///< type of the component whose rule it is
    ObjectRef object;         ///< its occurrence, none when it was not recorded
    uint32_t occurrence = 0;  ///< from 1
};
bool ComponentRuleHolds(Run& run, uint16_t rule, const ComponentQuestionScope& scope);

}  // namespace weft::engine
