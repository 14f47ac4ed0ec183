#include "engine/input/quoted_rows.h"

#include <algorithm>

#include "engine/input/card_reader.h"
#include "engine/types/row_form.h"
#include "engine/values/byte_edges.h"
#include "host/texts.h"

namespace weft::engine {

bool QuotedRows::Plan(const InputType& row, const InputSyntax& lineEnd, const StopSet& stops, Form& form) const {
    const InputGroup& group = *row.group;
    form.delimiter = group.delimiter->literal.OnlyByte();
    form.quote = group.quote;
    form.countsEmpty = group.tracksPlaces;
    const auto addEnd = [&form](const SyntaxLiteral& literal) {
        const std::string_view text = literal.ExactText();
        form.endsWithLf |= text == "\n";
        form.endsWithCrLf |= text == "\r\n";
        return text == "\n" || text == "\r\n";
    };
    const bool areLineEnds = lineEnd.choices.empty() ? lineEnd.item == kNoType && addEnd(lineEnd.literal)
                                                     : std::ranges::all_of(lineEnd.choices, addEnd);
    ByteSet ends;
    for (const char byte : {'\r', '\n'}) ends.Add(static_cast<uint8_t>(byte));
    ByteSet all = stops.Keys();
    for (const char byte : {'\r', '\n'}) all.Add(static_cast<uint8_t>(byte));
    if (!areLineEnds || stops.HasReleases() || !(all == ends) || ends.Has(static_cast<uint8_t>(form.delimiter)))
        return false;
    const auto wanted = [this](const InputType& type) { return r_.IsWanted(type) ? type.number : kNoType; };
    form.use = r_.RowsOf(row);
    form.recorded = wanted(row);
    for (uint32_t i = 0; i < group.quotedCount; ++i) {
        const InputComponent& component = group.components[i];
        Column& column = form.columns.emplace_back();
        if (component.minimum != 0 && component.type->needsContent) form.fewest = i + 1;
        column.mayBeQuoted = component.mayBeQuoted;
        column.recorded = wanted(*component.type);
        if (component.mayBeQuoted) {
            const InputType* text = component.type;
            if (text->group) {
                text = text->group->components[0].type;
                column.level = 2;
            } else {
                column.recorded = kNoType;
            }
            column.text = wanted(*text);
            column.inQuotes = wanted(*text->partitions[0]);
            column.plain = wanted(*text->partitions[1]);
            column.mayBeEmpty = !component.type->needsContent || component.minimum == 0;
            column.objects = component.type->group ? 3 : 2;
            for (const InputType* part : text->partitions) form.hasUtf8 |= part->item->inUtf8;
            continue;
        }
        column.isInQuotes = component.isInQuotes;
        if (component.isInQuotes) std::swap(column.recorded, column.text);
        column.isReleased = component.type->release && !component.type->item->needsLook;
        column.type = component.type;
        column.hasForm = column.field.Plan(group, component);
        column.mayBeEmpty = column.field.mayBeEmpty;
        form.hasUtf8 |= column.field.item->inUtf8;
    }
    return true;
}

const QuotedRows::Form& QuotedRows::FormOf(const InputType& row, const InputSyntax& lineEnd) {
    const StopSet& stops = r_.literals.Stops();
    if (form_.row == &row && form_.stops == &stops) return form_;
    form_ = {.row = &row, .stops = &stops};
    form_.isUsable = Plan(row, lineEnd, stops, form_);
    return form_;
}

/// Goes through some data once.
class QuotedRows::Pass {
  public:
    Pass(CardReader& reader, const Form& form, std::string_view data, Cell* cells)
        : r_(reader), cells_(cells), form_(form), data_(data), edges_(data, form.delimiter, '\n'), plain_(data) {}

    /// Where the line end behind the row begins; its start when something is not surely right.
    [[gnu::always_inline]] size_t ReadRow(const size_t start) {
        edges_.SkipTo(start);
        size_t at = start;
        const Column* const last = form_.columns.data() + form_.columns.size() - 1;
        uint32_t found = 0;
        bool hasData = false;
        for (const Column* column = form_.columns.data();; ++column) {
            if (at == data_.size()) return start;
            size_t edge, end;
            if ((column->mayBeQuoted || column->isInQuotes) && data_[at] == form_.quote) {
                const size_t size = EndOfQuoted(data_.data() + at, data_.size() - at, form_.quote);
                if (size == 0 || (column->isInQuotes && !IsRight(*column, data_.substr(at + 1, size - 2))))
                    return start;
                end = at + size;
                edges_.SkipTo(end);
                edge = edges_.Next();
                if (edge == data_.size()) return start;
                const bool isCrLf = edge == end + 1 && data_[end] == '\r' && data_[edge] == '\n' && form_.endsWithCrLf;
                if (!isCrLf && (edge != end || (data_[edge] == '\n' && !form_.endsWithLf))) return start;
                found += column->objects;
                if (cells_) {
                    const bool isReleased = std::memchr(data_.data() + at + 1, form_.quote, size - 2) != nullptr;
                    cells_[column - form_.columns.data()] = {static_cast<uint32_t>(at), static_cast<uint32_t>(size),
                                                             isReleased ? Cell::Kind::Released : Cell::Kind::InQuotes};
                }
            } else {
                edge = edges_.Next();
                if (edge == data_.size()) return start;
                end = edge;
                if (data_[edge] == '\n') {
                    const bool isCrLf = form_.endsWithCrLf && edge != at && data_[edge - 1] == '\r';
                    if (!isCrLf && !form_.endsWithLf) return start;
                    end -= isCrLf;
                }
                const size_t size = end - at;
                if (cells_)
                    cells_[column - form_.columns.data()] = {static_cast<uint32_t>(at), static_cast<uint32_t>(size)};
                if (size == 0) {
                    if (!column->mayBeEmpty) return start;
                    found += form_.countsEmpty;
                } else if (column->isInQuotes) {
                    return start;
                } else if (!column->mayBeQuoted) {
                    if (!IsRight(*column, {data_.data() + at, size})) return start;
                    ++found;
                } else {
                    found += column->objects;
                }
            }
            hasData |= end != at;
            if (data_[edge] == '\n') {
                const auto count = static_cast<size_t>(column - form_.columns.data()) + 1;
                const bool isText =
                    !form_.hasUtf8 || plain_.Are(start, end) || IsUtf8(data_.substr(start, end - start));
                if (!isText || !hasData || count < form_.fewest) return start;
                for (size_t i = count; cells_ && i < form_.columns.size(); ++i) cells_[i].kind = Cell::Kind::Absent;
                found_ += found + (form_.row->terminator ? 1 : 2);
                return end;
            }
            if (column == last) return start;
            at = edge + 1;
        }
    }

    /// The size of the line end there; 0 when there is none.
    size_t LineEndAt(size_t at) const {
        if (at == data_.size()) return 0;
        if (data_[at] == '\n') return form_.endsWithLf ? 1 : 0;
        return data_.size() - at > 1 && data_[at] == '\r' && data_[at + 1] == '\n' && form_.endsWithCrLf ? 2 : 0;
    }
    uint32_t Found() const { return found_; }

  private:
    bool IsRight(const Column& column, std::string_view text) const {
        const RecordScan::Field& field = column.field;
        if (column.isInQuotes && !column.isReleased && text.find(form_.quote) != text.npos) return false;
        const bool isUsual =
            column.hasForm && text.size() - field.least <= field.spread && field.HasRightForm(text.data(), text.size());
        return isUsual || (!text.empty() && r_.FaultOf(*column.type, text) == Fault::None);
    }

    CardReader& r_;
    Cell* const cells_;  // null when nobody wants them
    const Form& form_;
    const std::string_view data_;
    ByteEdges edges_;
    PlainBytes plain_;
    uint32_t found_ = 0;
};

void QuotedRows::Flush(uint32_t offset) {
    r_.card.objects.AddAll(objects_, offset);
    objects_.clear();
}

/// What is in a row, as GroupReader would record it.
void QuotedRows::RecordCells(const Form& form, std::string_view data, uint32_t offset, uint8_t level) {
    for (size_t i = 0; i < cells_.size(); ++i) {
        const Column& column = form.columns[i];
        const Cell& cell = cells_[i];
        if (cell.kind == Cell::Kind::Absent) break;
        const auto inside = static_cast<uint8_t>(level + 1);
        if (cell.length == 0) {
            const TypeId type = column.level == 2 || column.recorded != kNoType ? column.recorded : column.text;
            if (form.countsEmpty && type != kNoType)
                objects_.push_back({type, inside, Object::kOnlyPlace, cell.start, 0});
            continue;
        }
        if (column.mayBeQuoted || column.isInQuotes) {
            const uint32_t quote = cell.kind == Cell::Kind::Plain ? 0 : 1;
            Object object{
                {}, static_cast<uint8_t>(level + column.level), {}, cell.start + quote, cell.length - 2 * quote};
            for (const TypeId type : {quote != 0 ? column.inQuotes : column.plain, column.text}) {
                if (type == kNoType) continue;
                object.type = type;
                objects_.push_back(object);
                if (cell.kind != Cell::Kind::Released) continue;
                Flush(offset);
                const std::string_view text = data.substr(object.start, object.length);
                value_.clear();
                for (size_t at = 0; at < text.size(); at += text[at] == form.quote ? 2 : 1) value_ += text[at];
                r_.card.objects.StoreValue(r_.card.objects.Latest(), value_);
            }
        }
        if (column.recorded != kNoType) objects_.push_back({column.recorded, inside, {}, cell.start, cell.length});
    }
}

uint32_t QuotedRows::Read(const InputComponent& component, const InputSyntax& lineEnd, uint32_t& at, uint32_t most) {
    constexpr size_t kLook = 32 * 1024;  // stays in the cache until its objects are recorded
    if (r_.limit != CardReader::kNoLimit || r_.isProbing || r_.isRestarting) return 0;
    const Form& form = FormOf(*component.type, lineEnd);
    if (!form.isUsable) return 0;
    const auto level = static_cast<uint8_t>(r_.depth);
    Flags<ObjectFlag> isRow;
    isRow.Set(ObjectFlag::Row, form.use != RowUse::None);
    cells_.resize(form.columns.size());
    const bool isBehind = component.type->terminator.has_value();
    // Audit logs list all that lies in a group.
    const bool recordsEnds = !isBehind && lineEnd.item != kNoType &&
                             (r_.literals.Plan().Type(lineEnd.item).isRecorded || r_.run.settings.auditLogOpen);
    uint32_t count = 0;
    while (count < most) {
        const std::string_view data = r_.card.data.AtMost(at, kLook);
        if (data.empty()) break;
        Pass pass(r_, form, data, form.use == RowUse::Only ? nullptr : cells_.data());
        size_t end = 0, lastEnd = 0;
        const uint32_t before = count;
        for (; count != most; ++count) {
            const size_t size = isBehind ? 0 : pass.LineEndAt(end);
            if (size == 0 && !isBehind) break;
            const size_t start = end + size, rowEnd = pass.ReadRow(start);
            if (rowEnd == start) break;
            if (recordsEnds)
                objects_.push_back({lineEnd.item, level, {}, static_cast<uint32_t>(end), static_cast<uint32_t>(size)});
            if (form.use != RowUse::Only) RecordCells(form, data, at, level);
            if (form.recorded != kNoType)
                objects_.push_back(
                    {form.recorded, level, isRow, static_cast<uint32_t>(start), static_cast<uint32_t>(rowEnd - start)});
            lastEnd = end;
            end = isBehind ? rowEnd + pass.LineEndAt(rowEnd) : rowEnd;
        }
        if (count == before) break;
        if (lineEnd.item != kNoType)
            r_.literals.Learn(lineEnd.item, data.substr(lastEnd, data[lastEnd] == '\r' ? 2 : 1));
        Flush(at);
        r_.run.CountObjects(pass.Found());
        at += static_cast<uint32_t>(end);
    }
    return count;
}

}  // namespace weft::engine
