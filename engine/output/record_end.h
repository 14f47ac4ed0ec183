// What keeps the last record of an output card apart from those that others put behind it: the next burst, or the next
// run that adds to the same file.

#pragma once

#include <string_view>

#include "engine/output/output_plan.h"

namespace weft::engine {

struct RecordEnd {
    std::string_view text;   ///< empty when the type knows none
    bool isBetween = false;  ///< the last record has none
};
RecordEnd FindRecordEnd(const OutputPlan& plan, TypeId cardType);

}  // namespace weft::engine
