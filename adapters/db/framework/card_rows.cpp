#include "adapters/db/framework/card_rows.h"

#include <algorithm>
#include <charconv>

namespace weft::db {
namespace {

constexpr size_t kBlock = 64 * 1024;

struct CutOff {};  ///< the data end inside a row

}  // namespace

CardRows::CardRows(QPIOBJ* stream, const RowFormat& format, std::span<const Column* const> columns)
    : stream_(stream), format_(format), columns_(columns), cards_(format.columns) {
    cards_.resize(columns.size());
}

void CardRows::Fill() {
    window_.erase(0, start_);
    at_ -= start_;
    start_ = 0;
    const size_t had = window_.size(), wanted = std::max(kBlock, had);  // long rows: twice as much each time
    window_.resize(had + wanted);
    int count = 0;
    qpiStreamRead(stream_, window_.data() + had, int(wanted), &count);
    window_.resize(had + size_t(std::max(count, 0)));
    isAll_ = count <= 0;
}

bool CardRows::Next(Row& row, int& fault) {
    fault = 0;
    start_ = at_;
    while (start_ == window_.size() && !isAll_) Fill();
    if (start_ == window_.size()) return false;
    while (true) {
        at_ = start_;
        try {
            fault = Read(row);
            if (fault != 0) PassRow();
            return true;
        } catch (const NeedsMore&) {
            Fill();
        } catch (const CutOff&) {
            fault = DB_ROW_CUT_OFF;
            at_ = window_.size();
            return true;
        }
    }
}

/// Where a separator could begin, or go on behind the window, the answer waits for more data.
bool CardRows::Sees(std::string_view text) {
    if (text.empty()) return false;
    const std::string_view rest = std::string_view(window_).substr(at_);
    if (rest.size() < text.size() && !isAll_) throw NeedsMore();
    return rest.starts_with(text);
}

char CardRows::Take() {
    if (at_ == window_.size()) {
        if (!isAll_) throw NeedsMore();
        throw CutOff();
    }
    return window_[at_++];
}

std::string CardRows::Take(size_t count) {
    if (window_.size() - at_ < count) {
        if (!isAll_) throw NeedsMore();
        throw CutOff();
    }
    at_ += count;
    return window_.substr(at_ - count, count);
}

int CardRows::Read(Row& row) {
    row.assign(columns_.size(), {});
    bool hasEnded = false;
    for (size_t i = 0; i < columns_.size() && !hasEnded; ++i) row[i] = ReadValue(i, hasEnded);
    if (format_.terminator.empty()) return 0;
    if (!Sees(format_.terminator)) {
        if (at_ == window_.size()) throw CutOff();
        return DB_VALUE_TOO_LONG;  // more values than columns
    }
    at_ += format_.terminator.size();
    return 0;
}

Value CardRows::ReadValue(size_t i, bool& hasEnded) {
    const CardColumn& card = cards_[i];
    const Column& column = *columns_[i];
    const bool isLast = i + 1 == columns_.size();
    std::string bytes;
    if (format_.isFixed) {
        bytes = ReadFixed(card.size != 0 ? card.size : column.width, card, column);
    } else if (card.isRaw) {
        // Its length stands in front, as any byte may be in it.
        const std::string digits = ReadDelimited(0);
        size_t length = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), length);
        bytes = Take(length);
        if (Sees(format_.delimiter)) at_ += format_.delimiter.size();
    } else {
        bytes = ReadDelimited(card.charset);
    }
    hasEnded = !isLast && !format_.isFixed && Sees(format_.terminator);

    Value value{FromCard(std::move(bytes), card)};
    // Where the column refuses NULL, nothing is an empty text.
    value.isNull = value.text.empty() && (column.isNullable || column.kind != ValueKind::Text);
    return value;
}

std::string CardRows::ReadDelimited(CharsetCode charset) {
    std::string value;
    while (true) {
        if (at_ == window_.size() && isAll_) return value;  // the terminator is looked for behind the last value
        if (Sees(format_.terminator)) return value;
        if (Sees(format_.delimiter)) {
            at_ += format_.delimiter.size();
            return value;
        }
        const char c = Take();
        if (c == format_.release && c != '\0') {
            value += Take();
            continue;
        }
        value += c;
        if (IsLeadByte(uint8_t(c), charset)) value += Take();
    }
}

std::string CardRows::ReadFixed(size_t width, const CardColumn& card, const Column& column) {
    std::string value = Take(width);
    if (card.isRaw) return value;
    const bool isNumber = card.isNumber || column.kind == ValueKind::Whole || column.kind == ValueKind::Decimal;
    if (isNumber) {
        const size_t first = value.find_first_not_of(' ');
        value.erase(0, std::min(first, value.size()));
        value.erase(value.find_last_not_of(' ') + 1);
        const size_t sign = value.starts_with('+') || value.starts_with('-') ? 1 : 0;
        const size_t digits = std::min(value.find_first_not_of('0', sign), value.size());
        value.erase(sign, digits - sign);
        if (value.size() == sign) value = column.isNullable ? "" : "0";  // zeros stand for nothing where that may be
        if (value.starts_with('.') || value.starts_with("-.")) value.insert(value.find('.'), "0");
    } else if (column.isNullable && value.find_first_not_of(' ') == value.npos) {
        value.clear();
    }
    return value;
}

/// Behind a row that is not right: past its terminator, or past the widths of rows without one.
void CardRows::PassRow() {
    if (format_.terminator.empty()) {
        size_t width = 0;
        for (size_t i = 0; i < columns_.size(); ++i) width += cards_[i].size != 0 ? cards_[i].size : columns_[i]->width;
        at_ = std::min(start_ + std::max<size_t>(width, 1), window_.size());
        return;
    }
    while (!Sees(format_.terminator)) {
        if (at_ == window_.size()) return;
        if (Take() == format_.release && format_.release != '\0' && at_ < window_.size()) ++at_;
    }
    at_ += format_.terminator.size();
}

}  // namespace weft::db
