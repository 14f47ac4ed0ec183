#include "adapters/db/framework/card_writer.h"

#include <algorithm>

namespace weft::db {

constexpr size_t kBlock = 64 * 1024;

void CardWriter::Add(std::string_view bytes) {
    buffer_ += bytes;
    if (buffer_.size() < kBlock) return;
    // The last row's end may still be taken back.
    const size_t whole = buffer_.size() - std::min(buffer_.size(), format_.terminator.size());
    if (result_ == 0) result_ = qpiStreamWrite(stream_, buffer_.data(), int(whole));
    buffer_.erase(0, whole);
}

void CardWriter::AddReleased(std::string_view text, CharsetCode charset) {
    if (format_.release == '\0') return Add(text);
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        const std::string_view rest = text.substr(i);
        const bool ends = (!format_.isFixed && !format_.delimiter.empty() && rest.starts_with(format_.delimiter)) ||
                          (!format_.terminator.empty() && rest.starts_with(format_.terminator));
        if (ends || text[i] == format_.release) out += format_.release;
        out += text[i];
        if (IsLeadByte(uint8_t(text[i]), charset) && i + 1 < text.size()) out += text[++i];
    }
    Add(out);
}

void CardWriter::Write(const Value& value, const CardColumn& card, const Column& column) {
    std::string bytes = value.isNull ? std::string() : ToCard(value.text, card);
    const size_t width = card.size != 0 ? card.size : column.width;
    if (card.isRaw) {
        if (!format_.isFixed) Add(std::to_string(bytes.size()) + format_.delimiter);
        if (format_.isFixed) bytes.resize(width, '\0');
        return Add(bytes);
    }
    if (!format_.isFixed) return AddReleased(bytes, card.charset);
    if (bytes.size() < width) {
        const bool isNumber = card.isNumber && !value.isNull;
        const size_t sign = isNumber && (bytes[0] == '-' || bytes[0] == '+') ? 1 : 0;
        bytes.insert(isNumber ? sign : bytes.size(), width - bytes.size(), card.isNumber ? '0' : ' ');
    }
    Add(bytes.substr(0, width));
}

void CardWriter::WritePiece(std::string_view piece, const CardColumn& card, bool isLast) {
    heldBack_ += piece;
    // What may begin a separator or a character waits for the next piece.
    constexpr size_t kLongestCharacter = 4;
    const size_t back = isLast ? 0 : std::max({format_.delimiter.size(), format_.terminator.size(), kLongestCharacter});
    if (heldBack_.size() <= back) return;
    size_t whole = heldBack_.size() - back;
    while (whole > 0 && whole < heldBack_.size() && (heldBack_[whole] & 0xC0) == 0x80)
        --whole;  // not inside a character
    const std::string text = heldBack_.substr(0, whole);
    heldBack_.erase(0, whole);
    AddReleased(ToCard(text, card), card.charset);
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
    if (result_ == 0 && !buffer_.empty()) result_ = qpiStreamWrite(stream_, buffer_.data(), int(buffer_.size()));
    buffer_.clear();
    return result_;
}

}  // namespace weft::db
