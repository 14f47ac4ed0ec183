/*
 * Turns values into the bytes of a card's rows and gathers them in a buffer that goes to the
 * stream in blocks. Callers put EndValue between the values of a row and EndRow behind them; a
 * long value comes through WritePiece instead of Write. Delimited text passes through AddReleased,
 * which puts release characters in front of separators. A stream error stays in result_ until
 * Finish returns it, and Finish also writes the last bytes.
 */
#include "adapters/db/framework/card_writer.h"

#include <algorithm>

namespace weft::db {
namespace {

constexpr size_t kBlock = 64 * 1024;

}  // namespace

CardWriter::CardWriter(QPIOBJ* stream, const RowFormat& format) : stream_(stream), format_(format) {
    for (const std::string& text :
         {format.delimiter, format.terminator, std::string(1, format.release), std::string("]")}) {
        if (!text.empty()) needsLook_[static_cast<uint8_t>(text[0])] = true;
    }
}

void CardWriter::Add(std::string_view bytes) {
    buffer_ += bytes;
    if (buffer_.size() < kBlock) return;
    // The last row's end may still be taken back.
    const size_t whole = buffer_.size() - std::min(buffer_.size(), format_.terminator.size());
    // After a first error nothing more is written, but the buffer is still emptied, so it does not
    // grow with the data.
    if (result_ == 0) result_ = qpiStreamWrite(stream_, buffer_.data(), static_cast<int>(whole));
    buffer_.erase(0, whole);
}

/// Writes the characters that begin within the first `count` bytes, and answers how many bytes these were.
size_t CardWriter::AddReleased(std::string_view text, size_t count, const Field& field, bool isInGroup) {
    const bool hasPairs = field.card.hasPairs;
    const std::string_view wanted = text.substr(0, count);
    const auto needsLook = [&](char c) { return needsLook_[static_cast<uint8_t>(c)]; };
    const bool isPlain = format_.isOneValue && !isInGroup;
    // Text with pairs takes the long way, since `count` could cut a pair in two.
    if (isPlain || (!hasPairs && std::ranges::none_of(wanted, needsLook))) {
        Add(wanted);
        return wanted.size();
    }
    std::string out;
    size_t i = 0;
    while (i < wanted.size()) {
        const std::string_view rest = text.substr(i);
        // Looks past `count`, so a separator that begins in the wanted part and ends behind it is
        // still found.
        const bool ends = (!format_.isFixed && !format_.delimiter.empty() && rest.starts_with(format_.delimiter)) ||
                          (!format_.terminator.empty() && rest.starts_with(format_.terminator)) ||
                          (isInGroup && text[i] == ']');
        hasBrokenValue_ |= ends && format_.release == '\0';
        // Only the first byte of a separator is released: with the separator "||" and the release
        // character "?", "a||b" becomes "a?||b".
        if (format_.release != '\0' && (ends || text[i] == format_.release)) out += format_.release;
        const size_t size = hasPairs && IsLeadByte(static_cast<uint8_t>(text[i]), field.card.charset) ? 2 : 1;
        out += rest.substr(0, size);
        i += size;
    }
    Add(out);
    return std::min(i, text.size());
}

int CardWriter::Write(const Value& value, const Field& field) {
    if (IsGroup(field.column->kind)) {
        if (format_.isFixed) return DB_NO_FIXED_GROUPS;
        if (!value.isNull) WriteGroup(value, field);
        return 0;
    }
    if (field.isPlain && !value.isNull && !format_.isFixed && !field.HasExponent(value.text)) {
        AddReleased(value.text, value.text.size(), field);
        return 0;
    }
    text_.clear();
    if (!value.isNull) {
        text_ = value.text;
        field.ToCard(text_);
    }
    if (format_.isFixed) return WriteFixed(text_, value, field);
    if (!field.card.IsRaw()) {
        AddReleased(text_, text_.size(), field);
    } else {
        // A null value has an empty length, which keeps it apart from the "0" of an empty one.
        if (field.hasLength) Add((value.isNull ? "" : std::to_string(text_.size())) + format_.delimiter);
        Add(text_);
    }
    return 0;
}

int CardWriter::WriteFixed(std::string_view bytes, const Value& value, const Field& field) {
    const size_t width = field.width;
    if (bytes.size() > width) {
        // A date without its time is whole; all else would lose data.
        if (!IsDate(field.column->kind)) return DB_VALUE_TOO_LONG;
        bytes = bytes.substr(0, width);
    }
    const std::string padding(width - bytes.size(), field.card.IsRaw() ? '\0' : field.IsNumber() ? '0' : ' ');
    const bool hasSign = field.IsNumber() && (bytes.starts_with('-') || bytes.starts_with('+'));
    // Zeros go between sign and digits, so "-42" in a width of 6 becomes "-00042"; what is no
    // number is filled up at its end.
    const size_t front = !field.IsNumber() ? bytes.size() : hasSign && !value.isNull ? 1 : 0;
    Add(std::string(bytes).insert(front, padding));
    return 0;
}

void CardWriter::WriteGroup(const Value& value, const Field& field) {
    Add("[");
    for (size_t i = 0; i < value.parts.size(); ++i) {
        // A list can have more parts than members, so the last member serves for the rest; there
        // must be at least one. A null part leaves its place empty: 1, null, 3 gives "[1,,3]" with
        // a comma as delimiter.
        const Field& member = field.members[std::min(i, field.members.size() - 1)];
        const Value& part = value.parts[i];
        if (i > 0) Add(format_.delimiter);
        if (part.isNull) continue;
        if (IsGroup(member.column->kind)) {
            WriteGroup(part, member);
            continue;
        }
        std::string text = part.text;
        member.ToCard(text);
        AddReleased(text, text.size(), member, true);
    }
    Add("]");
}

void CardWriter::WritePiece(std::string_view piece, const Field& field, bool isLast) {
    // A character that goes on in the next piece waits for it, and so does what may begin a separator.
    cutCharacter_ += piece;
    size_t whole = cutCharacter_.size();
    while (!isLast && whole > 0 && (cutCharacter_[whole - 1] & 0xC0) == 0x80) --whole;
    // A complete character of several bytes waits as well, since its lead byte is taken off
    // without a look at its length. Only `isLast` lets everything out, so a value must end with
    // such a call.
    if (!isLast && whole > 0 && static_cast<uint8_t>(cutCharacter_[whole - 1]) >= 0xC0) --whole;
    std::string text = cutCharacter_.substr(0, whole);
    cutCharacter_.erase(0, whole);
    field.ToCard(text);
    heldBack_ += text;
    // What stays is at least as long as a separator, so AddReleased sees the whole of one that
    // begins in the part it writes.
    const size_t back = isLast ? 0 : std::max({format_.delimiter.size(), format_.terminator.size(), size_t{2}});
    if (heldBack_.size() > back) heldBack_.erase(0, AddReleased(heldBack_, heldBack_.size() - back, field));
}

void CardWriter::EndValue() {
    if (!format_.isFixed) Add(format_.delimiter);
}

void CardWriter::EndRow() {
    Add(format_.terminator);
}

void CardWriter::TakeBackEnd() {
    buffer_.resize(buffer_.size() - format_.terminator.size());
}

int CardWriter::Finish() {
    if (result_ == 0 && !buffer_.empty())
        result_ = qpiStreamWrite(stream_, buffer_.data(), static_cast<int>(buffer_.size()));
    buffer_.clear();
    return result_;
}

}  // namespace weft::db
