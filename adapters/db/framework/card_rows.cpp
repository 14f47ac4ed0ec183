/*
 * Reads the rows of a stream into values through a window of bytes that moves along with them.
 * Next begins a row and Read goes through its fields; where the window ends too early, NeedsMore
 * is thrown from any depth up to Next, which calls Fill and has the row read again from start_.
 * Reading must therefore bear repetition. Large values are the exception: PassPiece hands over
 * what there is and moves start_ and the resume state behind it, and Finish sends the rest.
 * TakeGroup uses the same code on a text that is already complete.
 */
#include "adapters/db/framework/card_rows.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "host/texts.h"

namespace weft::db {
namespace {

constexpr size_t kBlock = 64 * 1024;
constexpr size_t kLarge = 1 << 20;  ///< bytes of a value from which on it goes to the database in pieces
constexpr std::string_view kGroupBegins = "[", kGroupEnds = "]";

/// Bytes at the end that begin a character without ending it.
size_t BeginOfCharacter(std::string_view text) {
    // An unfinished character of UTF-8 has at most three bytes here, so looking back three is
    // enough. A text that ends in E2 82 gives 2, because E2 announces three bytes; with AC behind
    // them it gives 0.
    constexpr size_t kLongest = 4;
    for (size_t back = 1; back < std::min(kLongest, text.size()); ++back) {
        const auto byte = static_cast<uint8_t>(text[text.size() - back]);
        if ((byte & 0xC0) == 0x80) continue;
        const size_t length = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : byte >= 0xC0 ? 2 : 1;
        return length > back ? back : 0;
    }
    return 0;
}

/// Where a column of texts refuses NULL, nothing is an empty one.
bool TakesNull(const Column& column) {
    // Kinds above FixedText get NULL for nothing even where the column refuses it.
    return column.isNullable || column.kind > ValueKind::FixedText;
}

struct CutOff {};  ///< the data end inside a row

}  // namespace

CardRows::CardRows(QPIOBJ* stream, const RowFormat& format, std::span<const Field> fields, Connection* connection)
    : stream_(stream), format_(format), fields_(fields), connection_(connection) {
    // Marks the bytes at which ReadDelimited has to stop and look; all others it copies in one
    // run. A new kind of separator has to be marked here too, or it would be copied as data.
    for (const std::string& text : {format.delimiter, format.terminator, std::string(kGroupEnds)}) {
        if (!text.empty()) mayEnd_[static_cast<uint8_t>(text[0])] = true;
    }
    if (format.release != '\0') mayEnd_[static_cast<uint8_t>(format.release)] = true;
    if (format.mayLackEnd) mayEnd_['\n'] = true;
}

void CardRows::Fill() {
    // Everything before start_ is dropped, so at_ moves with it, and windowAt_ keeps the place of
    // the window in the stream. Iterators and views into the window do not survive this.
    window_.erase(0, start_);
    windowAt_ += start_;
    at_ -= start_;
    start_ = 0;
    // A row is read again after each filling; doubling keeps the repeated work in proportion to
    // its length. With 100 KB held, 100 KB more are asked for, with 10 KB the block of 64 KB.
    const size_t had = window_.size(), wanted = std::max(kBlock, had);  // long rows: twice as much each time
    window_.resize(had + wanted);
    int count = 0;
    qpiStreamRead(stream_, window_.data() + had, static_cast<int>(wanted), &count);
    window_.resize(had + static_cast<size_t>(std::max(count, 0)));
    // Only a read that brings nothing tells the end; a short one does not.
    isAll_ = count <= 0;
}

bool CardRows::Next(Row& row, int& fault) {
    fault = 0;
    start_ = at_;
    while (start_ == window_.size() && !isAll_) Fill();
    if (start_ == window_.size()) return false;
    // Kept apart from start_, which moves on inside the row when pieces are passed; Bytes needs
    // the true beginning.
    rowAt_ = windowAt_ + start_;
    resumeAt_ = 0;
    isInside_ = false;
    largeFault_ = 0;
    while (true) {
        at_ = start_;
        try {
            fault = Read(row);
            if (fault == 0) fault = Finish(row);
            if (fault != 0) PassRow();
            return true;
        } catch (const NeedsMore&) {
            Fill();
        } catch (const CutOff&) {
            fault = DB_ROW_CUT_OFF;
            // Nothing can follow a row that is cut off, so the next call finds no more rows.
            at_ = window_.size();
            return true;
        }
    }
}

/// Where a separator could begin, or go on behind the window, the answer waits for more data.
bool CardRows::Sees(std::string_view text) {
    if (text.empty()) return false;
    const std::string_view rest = std::string_view(window_).substr(at_);
    // Too few bytes are a "no" only once all data are here. Before that, a separator split between
    // two fillings would be missed.
    if (rest.size() < text.size() && !isAll_) throw NeedsMore();
    return rest.starts_with(text);
}

bool CardRows::Passes(std::string_view text) {
    const bool sees = Sees(text);
    if (sees) at_ += text.size();
    return sees;
}

/// Behind the last row of a rule's text, as PACKAGE gives it, may stand an LF in place of its terminator.
bool CardRows::SeesLastLineEnd() {
    // The LF counts only as the very last byte, and whether it is the last is known only after a
    // read that brings nothing.
    if (!format_.mayLackEnd || at_ + 1 < window_.size() || !Sees("\n")) return false;
    if (!isAll_) throw NeedsMore();
    return true;
}

void CardRows::Take(size_t count, std::string& out) {
    // The check comes before any change, so a throw leaves `out` and at_ as they were.
    if (window_.size() - at_ < count) {
        if (!isAll_) throw NeedsMore();
        throw CutOff();
    }
    out.append(window_, at_, count);
    at_ += count;
}

int CardRows::Read(Row& row) {
    row.resize(fields_.size());
    bool hasEnded = false;
    for (size_t i = resumeAt_; i < fields_.size(); ++i) {
        const bool goesOn = isInside_ && i == resumeAt_;
        // A value that goes on keeps what it had at its last PassPiece. What was added later is
        // cut off, since those bytes are read again from start_.
        row[i].text.resize(goesOn ? kept_ : 0);
        row[i].isNull = true;
        if (!goesOn) {
            row[i].large = nullptr;
            rawLeft_ = std::nullopt;
        }
        // The terminator came before the last field: the remaining ones are NULL, or empty texts
        // where the column refuses that.
        if (hasEnded) {
            row[i].isNull = TakesNull(*fields_[i].column);
            continue;
        }
        const bool mayBeLarge =
            connection_ && !format_.isFixed && !fields_[i].card.hasPairs && !IsGroup(fields_[i].column->kind);
        open_ = mayBeLarge ? &row[i] : nullptr;
        openField_ = &fields_[i];
        if (const int fault = ReadValue(fields_[i], row[i], i + 1 == fields_.size(), hasEnded)) return fault;
        // The value that went out in pieces is complete. A later filling must resume at the next
        // field, or its last part would be read twice.
        if (isInside_ && i == resumeAt_) {
            start_ = at_;
            ++resumeAt_;
            isInside_ = false;
        }
    }
    if (format_.terminator.empty() || Passes(format_.terminator)) return 0;
    // This LF was the last byte, so the next line finds the end and accepts the row.
    if (SeesLastLineEnd()) ++at_;
    if (at_ == window_.size() && format_.mayLackEnd) return 0;
    // An empty rest means the end of the data here, as Passes would have asked for more otherwise.
    if (at_ == window_.size()) throw CutOff();
    if (connection_) connection_->lastError = FormatTemplate("It has more than %d values.", fields_.size());
    return DB_VALUE_TOO_LONG;
}

int CardRows::RefuseValue(const Field& field, std::string_view text) const {
    if (!connection_) return DB_NOT_CONVERTED;
    if (!field.card.IsRaw()) return connection_->RefuseValue(*field.column, text, DB_NOT_CONVERTED);
    connection_->lastError = FormatTemplate("The bytes for column %s are no number.", field.column->name);
    return DB_NOT_CONVERTED;
}

/// What a large value has so far goes to the database, if that takes it in pieces; reading the row goes on from here,
/// however often.
void CardRows::PassPiece(std::string& text) {
    // Only a column without a known longest length is tried. Without a large value the text stays
    // in the row and grows, but start_ still moves on, so that its bytes are not read again.
    if (!open_->large && openField_->column->longest == 0)
        open_->large = connection_->NewLargeValue(*openField_->column);
    if (open_->large) {
        if (!openField_->card.IsRaw()) {
            const size_t rest = BeginOfCharacter(text);
            text.resize(text.size() - rest);
            // The unfinished character goes back to the window and begins the next piece, so each
            // piece can be converted on its own.
            at_ -= rest;
            if (!openField_->FromCard(text)) largeFault_ = RefuseValue(*openField_, text);
        }
        // A fault is only remembered. Later pieces are dropped while reading goes on through the
        // row, and Finish reports it.
        if (largeFault_ == 0) largeFault_ = open_->large->Add(text);
        text.clear();
    }
    kept_ = text.size();
    start_ = at_;
    resumeAt_ = static_cast<size_t>(openField_ - fields_.data());
    isInside_ = true;
}

int CardRows::Finish(Row& row) {
    for (Value& value : row) {
        if (!value.large) continue;
        if (largeFault_ == 0) largeFault_ = value.large->Add(std::exchange(value.text, {}));
        // ReadValue takes a value for NULL when nothing is left after its last piece.
        value.isNull = false;
    }
    return largeFault_;
}

std::string CardRows::Bytes() {
    const uint64_t end = windowAt_ + at_;
    // The beginning is still in the window unless pieces have been passed. Otherwise the row is
    // read from the stream again, which then has to return to the window's end, where Fill goes
    // on.
    if (rowAt_ >= windowAt_) return window_.substr(rowAt_ - windowAt_, end - rowAt_);
    std::string bytes(end - rowAt_, '\0');
    int count = 0;
    qpiStreamSeek(stream_, static_cast<int>(rowAt_), QPI_SEEK_START);
    qpiStreamRead(stream_, bytes.data(), static_cast<int>(bytes.size()), &count);
    qpiStreamSeek(stream_, static_cast<int>(windowAt_ + window_.size()), QPI_SEEK_START);
    return bytes;
}

int CardRows::ReadValue(const Field& field, Value& value, bool isLast, bool& hasEnded) {
    const Column& column = *field.column;
    int fault = 0;
    if (IsGroup(column.kind)) {
        if (format_.isFixed) return DB_NO_FIXED_GROUPS;
        // Without a "[" the group stays NULL, as Read has set it.
        if (Passes(kGroupBegins)) fault = ReadGroup(field, value);
        Passes(format_.delimiter);
    } else if (field.card.IsRaw()) {
        fault = ReadRaw(field, value);
    } else if (format_.isFixed) {
        ReadFixed(field, value.text);
    } else {
        ReadDelimited(field.card, value.text);
    }
    if (fault != 0) return fault;
    // The delimiter is already passed, so "a|" and the terminator leave all fields behind the
    // first without a value.
    hasEnded = !isLast && !(format_.isFixed && field.card.IsRaw()) && Sees(format_.terminator);
    if (IsGroup(column.kind)) return 0;
    if (!field.FromCard(value.text)) return RefuseValue(field, value.text);
    value.isNull = value.text.empty() && TakesNull(column);
    return 0;
}

/// Any byte may be in it: it is as long as what stands in front of it says, or as its item.
int CardRows::ReadRaw(const Field& field, Value& value) {
    if (format_.isFixed) {
        Take(field.width, value.text);
        return 0;
    }
    size_t length = field.width;
    if (rawLeft_) {
        length = *rawLeft_;
    } else if (field.hasLength) {
        std::string digits;
        ReadDelimited({}, digits);
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), length);
        // For no digits from_chars would leave the item's width in `length`.
        if (digits.empty()) length = 0;
        if (!digits.empty() && (error != std::errc() || end != digits.data() + digits.size()))
            return RefuseValue(field, digits);
    } else if (Sees(format_.delimiter) || Sees(format_.terminator)) {
        length = 0;
    }
    // rawLeft_ with 0 in it differs from none: all bytes have gone out and only the delimiter is
    // still awaited, so a resumed call must not read the length again.
    if (open_ && (rawLeft_ || length > kLarge)) {
        for (rawLeft_ = length; *rawLeft_ > 0;) {
            const size_t some = std::min({*rawLeft_, kLarge, window_.size() - at_});
            if (some == 0) Take(1, value.text);  // waits for more
            Take(some, value.text);
            *rawLeft_ -= some;
            PassPiece(value.text);
        }
        length = *rawLeft_;
    }
    Take(length, value.text);
    // The length has to lead exactly to a separator or the end: "5|ab|cd|" gives "ab|cd", but with
    // 4 in front a "d" is left over and the row is refused.
    if (!Passes(format_.delimiter) && !Sees(format_.terminator) && !SeesLastLineEnd() && at_ < window_.size())
        return DB_VALUE_TOO_LONG;
    return 0;
}

/// Behind its "[": the members, each with its own rules, then "]".
int CardRows::ReadGroup(const Field& field, Value& value) {
    value.isNull = false;
    // Rows are used again and reading may start over, so old parts have to go.
    value.parts.clear();
    const bool isList = field.column->kind == ValueKind::List;
    bool goesOn = !Sees(kGroupEnds);
    for (size_t i = 0; goesOn; ++i) {
        if (!isList && i == field.members.size()) return DB_VALUE_TOO_LONG;
        // All elements of a list share the one member that describes them.
        const Field& member = field.members[isList ? 0 : i];
        Value& part = value.parts.emplace_back();
        if (IsGroup(member.column->kind)) {
            const int fault = Passes(kGroupBegins) ? ReadGroup(member, part) : 0;
            if (fault != 0) return fault;
            goesOn = Passes(format_.delimiter);
            continue;
        }
        goesOn = ReadDelimited(member.card, part.text, true);
        if (!member.FromCard(part.text)) return RefuseValue(member, part.text);
        part.isNull = part.text.empty();
    }
    // An object may end early: its missing members are added, so that parts and members match by
    // index.
    if (!isList) value.parts.resize(field.members.size());
    return Passes(kGroupEnds) ? 0 : DB_ROW_CUT_OFF;
}

/// Up to the delimiter, which is passed, or to what ends the row or group: then the answer is false.
bool CardRows::ReadDelimited(const CardColumn& card, std::string& out, bool isInGroup) {
    while (true) {
        // Where characters may have two bytes, the second could look like a separator, so those
        // texts are taken character by character.
        if (!card.hasPairs) {
            const auto begin = window_.begin() + static_cast<long>(at_);
            const auto stop =
                std::find_if(begin, window_.end(), [&](char c) { return mayEnd_[static_cast<uint8_t>(c)]; });
            out.append(begin, stop);
            at_ += static_cast<size_t>(stop - begin);
            if (open_ && !isInGroup && out.size() >= kLarge) PassPiece(out);
        }
        if (at_ == window_.size() && isAll_) return false;  // the terminator is looked for behind the last value
        // The terminator is tried before the delimiter, so it may begin with the same characters.
        if (Sees(format_.terminator) || SeesLastLineEnd() || (isInGroup && Sees(kGroupEnds))) return false;
        if (Passes(format_.delimiter)) return true;
        if (at_ == window_.size()) throw NeedsMore();
        const char c = window_[at_];
        if (c == format_.release && c != '\0') {
            ++at_;
            Take(1, out);
            continue;
        }
        // A marked byte that begins no separator, such as "]" outside a group, is plain data.
        Take(card.hasPairs && IsLeadByte(static_cast<uint8_t>(c), card.charset) ? 2 : 1, out);
    }
}

void CardRows::ReadFixed(const Field& field, std::string& value) {
    const Column& column = *field.column;
    // Release characters come on top of the width.
    while (value.size() < field.width) {
        const bool isReleased = format_.release != '\0' && Sees({&format_.release, 1});
        if (isReleased) ++at_;
        Take(isReleased ? 1 : PlainBytes(field.width - value.size()), value);
    }
    if (field.IsNumber()) {
        const size_t first = value.find_first_not_of(' ');
        value.erase(0, std::min(first, value.size()));
        value.erase(value.find_last_not_of(' ') + 1);
        const size_t sign = value.starts_with('+') || value.starts_with('-') ? 1 : 0;
        const size_t digits = std::min(value.find_first_not_of('0', sign), value.size());
        // Leading zeros go, the sign stays: "-00012.50" becomes "-12.50", and "000.5" becomes
        // ".5", which gets one zero back below.
        value.erase(sign, digits - sign);
        if (value.size() == sign) value = column.isNullable ? "" : "0";  // zeros stand for nothing where that may be
        if (value.starts_with('.') || value.starts_with("-.")) value.insert(value.find('.'), "0");
    } else if (column.isNullable && value.find_first_not_of(' ') == value.npos) {
        value.clear();
    }
}

/// How many of the next bytes, at least one, come before a release character.
size_t CardRows::PlainBytes(size_t most) const {
    // The byte at at_ is known to be no release character, so the search starts behind it and the
    // result is at least 1.
    const size_t next = format_.release == '\0' ? window_.npos : window_.find(format_.release, at_ + 1);
    return std::min(most, next - at_);
}

/// Behind a row that is not right: past its terminator, or past the widths of rows without one.
void CardRows::PassRow() {
    if (format_.terminator.empty()) {
        size_t width = 0;
        for (const Field& field : fields_) width += field.width;
        // At least one byte is passed, so that reading cannot stand still on rows of width 0.
        at_ = std::min(start_ + std::max<size_t>(width, 1), window_.size());
        return;
    }
    while (!Passes(format_.terminator)) {
        if (at_ == window_.size()) return;
        // The byte behind a release character is passed with it, so a released terminator does not
        // end the row.
        const bool isReleased = window_[at_++] == format_.release && format_.release != '\0';
        if (isReleased && at_ < window_.size()) ++at_;
    }
}

bool CardRows::TakeGroup(std::string_view& text, const RowFormat& format, const Column& group, Value& value) {
    RowFormat plain = format;
    plain.columns.clear();
    const Column* column = &group;
    std::vector<Field> fields;
    plain.Match({&column, 1}, RowFormat::WithoutItem::Text, nullptr, fields);
    CardRows rows(nullptr, plain, fields);
    rows.window_ = text;
    // The text counts as complete, so NeedsMore is not thrown and the null stream is not read.
    // Without a connection no value goes out in pieces.
    rows.isAll_ = true;
    if (!rows.Passes(kGroupBegins)) return false;
    try {
        if (rows.ReadGroup(fields[0], value) != 0) return false;
    } catch (const CutOff&) {
        return false;
    }
    // The text moves on only after success; after a failure `value` may hold some of the parts.
    text.remove_prefix(rows.at_);
    return true;
}

}  // namespace weft::db
