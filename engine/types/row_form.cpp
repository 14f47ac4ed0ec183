#include "engine/types/row_form.h"

#include "engine/types/item_rules.h"

namespace weft::engine {

RowForm::RowForm(const InputGroup& group)
    : group_(&group),
      isDelimited_(group.delimiter.has_value()),
      isPrefix_(group.place == DelimiterPlace::Prefix),
      delimiter_(group.delimiter ? group.delimiter->literal.OnlyByte() : '\0') {}

bool RowForm::Has(const InputType& type) {
    if (!type.group || !type.group->isFlat || !type.partitions.empty()) return false;
    const std::optional<InputSyntax>& delimiter = type.group->delimiter;
    return !delimiter || (delimiter->item == 0 && delimiter->literal.IsOneByte());
}

void RowForm::CutByWidth(std::string_view data, std::string_view* fields, size_t count) const {
    for (size_t i = 0; i < count; ++i) {
        const InputItem& item = *group_->components[i].type->item;
        const std::string_view field = data.substr(0, item.width);
        fields[i] = item.pad.text.empty() ? field : WithoutPads(item, field);
        data.remove_prefix(field.size());
    }
}

}  // namespace weft::engine
