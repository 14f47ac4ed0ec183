// How many records of an input card are wrong, however many mistakes each of them has. Records are the outermost parts
// of a card that may repeat, such as rows, or those that are looked for again after wrong data, such as the invoices of
// an interchange. What lies in none counts as one.
//
//     RecordWalk walk(types, card.record.type);
//     for (... from the card's last object to its first) start = walk.RecordOf(object);

#pragma once

#include <cstdint>

#include "engine/types/input_plan.h"
#include "engine/workspace/card.h"

namespace weft::engine {

/// Finds the record around each object. All objects are met, from the last to the first: so wholes come before parts.
class RecordWalk {
  public:
    RecordWalk(const InputPlan& types, TypeId root);

    /// Where it begins.
    uint32_t RecordOf(const Object& object) {
        const bool isInside = record_.type != kNoType && object.level > record_.level && object.start >= record_.start;
        if (!isInside) record_ = isRecord_[object.type] ? object : Object{};
        return record_.type == kNoType ? object.start : record_.start;
    }

  private:
    void Mark(const InputPlan& types, const InputType& type, bool isRecord);

    ById<TypeId, bool> isRecord_, known_;
    Object record_;  ///< the latest
};

}  // namespace weft::engine
