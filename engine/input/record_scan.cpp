#include "engine/input/record_scan.h"

#include <algorithm>
#include <cstring>

#include "engine/values/byte_edges.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

/// At most eight bytes; reads eight.
bool AreDigits(const char* text, size_t size) {
    uint64_t word;
    std::memcpy(&word, text, sizeof word);
    const int shift = static_cast<int>(64 - 8 * size);
    word = (word << shift) ^ (uint64_t{0x3030303030303030} << shift);
    return ((word | (word + 0x0606060606060606)) & 0xF0F0F0F0F0F0F0F0) == 0;
}

}  // namespace

/// Whether digits can be counted without looking for the point.
RecordScan::Field::Kind RecordScan::KindOf(const NumberShape& shape) {
    const DigitLimits& digits = shape.Digits();
    if (shape.Point() == 0 && digits.minFraction == 0) return Field::Kind::Digits;
    const bool isFixed = shape.Point() != 0 && digits.minFraction != 0 && digits.minFraction == digits.maxFraction;
    return isFixed && digits.minFraction <= 8 ? Field::Kind::Fixed : Field::Kind::Shape;
}

RecordScan::RecordScan(const InputType& type, std::string_view initiator, char delimiter, char terminator)
    : initiator_(initiator), delimiter_(delimiter), terminator_(terminator), countsEmpty_(type.group->tracksPlaces) {
    const InputGroup& group = *type.group;
    for (const InputComponent& component : group.components) {
        const InputItem& item = *component.type->item;
        const bool identifies = component.flags.Has(ComponentFlag::Identifier);
        const bool mayMiss = group.isExplicit && component.minimum == 0;
        Field field{.mayBeEmpty = !identifies && (!component.type->needsContent || mayMiss),
                    .mayEndBefore = component.minimum == 0 || !component.type->needsContent,
                    .least = std::max(item.leastSafe, 1u),
                    .item = &item};
        // Nothing fits where there is no safe size.
        if (item.mostSafe < field.least)
            field.least = UINT32_MAX;
        else
            field.spread = item.mostSafe - field.least;
        const bool isPlainNumber =
            item.kind == InputItem::Kind::Number && !item.restriction.Given() && item.numberShape.IsUsable();
        const bool isPlainDate = item.kind == InputItem::Kind::Date && !item.restriction.Given() && item.date.isPlain &&
                                 item.date.format.fixed.IsUsable();
        if (isPlainNumber) {
            field.kind = KindOf(item.numberShape);
            field.fraction = item.numberShape.Digits().minFraction;
        } else if (isPlainDate) {
            field.kind = Field::Kind::Date;
        } else if (item.needsLook) {
            fields_.clear();
            return;
        }
        hasUtf8_ |= item.inUtf8;
        fields_.push_back(field);
    }
}

/// Of a field of a possible size.
bool RecordScan::HasRightForm(const Field& field, const char* text, size_t size) {
    switch (field.kind) {
        case Field::Kind::Text:
            return true;
        case Field::Kind::Digits:
            if (size <= 8 && AreDigits(text, size) && field.item->numberShape.Digits().Allow(static_cast<int>(size), 0))
                return true;
            break;
        case Field::Kind::Fixed: {
            const size_t whole = size - field.fraction - 1;
            if (size > field.fraction + 1u && whole <= 8 && text[whole] == field.item->numberShape.Point() &&
                AreDigits(text, whole) && AreDigits(text + whole + 1, field.fraction) &&
                field.item->numberShape.Digits().Allow(static_cast<int>(whole), field.fraction))
                return true;
            break;
        }
        case Field::Kind::Date:
            return field.item->date.format.fixed.Fits({text, size});
        default:
            break;
    }
    return field.item->numberShape.Fits({text, size});
}

void RecordScan::Read(std::string_view data, size_t most, Result& result) const {
    result.records.clear();
    result.objects = 0;
    result.end = 0;
    if (data.empty()) return;
    ByteEdges edges(data, delimiter_, terminator_);
    PlainBytes plain(data);
    const Field* const fieldsEnd = fields_.data() + fields_.size();
    for (size_t start = 0; result.records.size() < most;) {
        if (!initiator_.empty()) {
            if (!data.substr(start).starts_with(initiator_)) return;
            start += initiator_.size();
            edges.SkipTo(start);
        }
        uint32_t found = 1;
        size_t at = start;
        size_t end = start;
        for (const Field* field = fields_.data();;) {
            end = edges.Next();
            if (end == data.size()) return;
            const size_t size = end - at;
            if (size - field->least > field->spread) {
                if (size != 0 || !field->mayBeEmpty) return;
                found += countsEmpty_;
            } else {
                if (field->kind != Field::Kind::Text && !HasRightForm(*field, data.data() + at, size)) return;
                ++found;
            }
            ++field;
            if (data[end] == terminator_) {
                for (; field != fieldsEnd; ++field)
                    if (!field->mayEndBefore) return;
                break;
            }
            if (field == fieldsEnd) return;
            at = end + 1;
        }
        if (end == start) return;
        // Where the record as a whole is none, the slower ways look at each item.
        if (hasUtf8_ && !plain.Are(start, end) && !IsUtf8(data.substr(start, end - start))) return;
        result.records.push_back({static_cast<uint32_t>(start), static_cast<uint32_t>(end - start)});
        result.objects += found;
        result.end = start = end + 1;
    }
}

}  // namespace weft::engine
