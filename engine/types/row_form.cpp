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

std::optional<std::string_view> RowForm::Find(std::string_view data, size_t field) const {
    std::string_view found;
    size_t start = 0;
    if (isDelimited_) {
        ByteEdges edges(data, delimiter_, delimiter_);
        for (size_t left = field + isPrefix_; left != 0; --left) {
            start = edges.Next() + 1;
            if (start > data.size()) return std::nullopt;
        }
        found = data.substr(start, edges.Next() - start);
    } else {
        for (size_t i = 0; i < field; ++i) start += group_->components[i].type->item->width;
        const InputItem& item = *group_->components[field].type->item;
        found = data.substr(start, item.width);
        if (!item.pad.text.empty()) found = WithoutPads(item, found);
    }
    if (found.empty() && !group_->tracksPlaces) return std::nullopt;
    return found;
}

}  // namespace weft::engine
