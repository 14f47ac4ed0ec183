// The objects that the cells of a row stand for. Who reads rows records them with it; so does who finds a row that came
// without them (engine/rules/bare_rows.h).

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/types/input_plan.h"
#include "engine/types/row_form.h"
#include "engine/workspace/objects.h"

namespace weft::engine {

class CellObjects {
  public:
    CellObjects() = default;
    /// `isWanted`: whether anybody may ask for objects of a type.
    template <class IsWanted>
    CellObjects(const InputType& row, const IsWanted& isWanted) : form_(*row.group), group_(row.group.get()) {
        const auto wanted = [&](const InputType& type) { return isWanted(type) ? type.number : kNoType; };
        for (size_t i = 0; i < form_.FieldCount(); ++i) {
            const InputType* text = group_->components[i].type;
            Cell& cell = cells_.emplace_back();
            if (text->group) {
                cell.around = wanted(*text);
                cell.isInside = true;
                text = text->group->components[0].type;
            }
            cell.text = wanted(*text);
            if (text->partitions.empty()) continue;
            cell.inQuotes = wanted(*text->partitions[0]);
            cell.plain = wanted(*text->partitions[1]);
        }
        cut_.resize(cells_.size());
    }

    /// `data`: of a row at `start` of its card, on that level. 64 bytes behind them may be read.
    void Record(std::string_view data, uint32_t start, uint8_t level, CardObjects& objects);

  private:
    /// The types of its objects, none where nobody wants them.
    struct Cell {
        TypeId around{}, text{};     ///< the group around a text, and the text
        TypeId inQuotes{}, plain{};  ///< the text's partitions
        bool isInside = false;       ///< there is such a group
    };

    RowForm form_;
    const InputGroup* group_ = nullptr;
    std::vector<Cell> cells_;
    std::vector<std::string_view> cut_;
    std::string value_;
};

}  // namespace weft::engine
