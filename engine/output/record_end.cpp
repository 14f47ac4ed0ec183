#include "engine/output/record_end.h"

#include <algorithm>

namespace weft::engine {

RecordEnd FindRecordEnd(const OutputPlan& plan, TypeId cardType) {
    const OutputType* type = &plan.Type(cardType);
    // What the card ends with is the end of its last part; types may hold themselves.
    for (int depth = 0; depth < UINT8_MAX && !type->input->outside; ++depth) {
        if (type->terminator.IsGiven()) return {type->terminator.text};
        if (!type->input->group || type->input->group->components.empty()) break;
        const std::vector<InputComponent>& parts = type->input->group->components;
        if (type->delimited != OutputType::Delimited::No) {
            // Columns are no records.
            const bool isSeries =
                std::ranges::any_of(parts, [](const InputComponent& part) { return part.maximum != 1; });
            const bool isInFront = type->delimited == OutputType::Delimited::Before;
            if (!isSeries || isInFront) break;
            return {type->delimiter.text, type->delimited == OutputType::Delimited::Between};
        }
        if (!parts.back().type) break;
        type = &plan.Type(parts.back().type->number);
    }
    return {};
}

}  // namespace weft::engine
