#include "adapters/db/framework/row_format.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>

#include "host/bytes.h"
#include "host/texts.h"

namespace weft::db {
namespace {

template <size_t kSize>
size_t NumberIn(const char (&field)[kSize]) {
    size_t value = 0;
    std::from_chars(field, field + kSize, value);
    return value;
}

template <size_t kSize>
std::string Bytes(const char (&field)[kSize], size_t size) {
    return {field, std::min(size, kSize)};
}

constexpr CharsetCode kAscii = 1, kEuc = 4, kShiftJis = 5;

std::string Converted(const std::string& text, const std::string& from, const char* to) {
    if (from.empty()) return text;
    UErrorCode status = U_ZERO_ERROR;
    std::string out(text.size() * 4 + 4, '\0');
    const bool toUtf8 = std::string_view(to) == "UTF-8";
    const int32_t length = ucnv_convert(toUtf8 ? "UTF-8" : from.c_str(), toUtf8 ? from.c_str() : "UTF-8", out.data(),
                                        int32_t(out.size()), text.data(), int32_t(text.size()), &status);
    if (U_FAILURE(status)) return text;
    out.resize(length);
    return out;
}

std::string DigitsOf(std::string_view bytes, const CardColumn& column) {
    uint64_t bits = 0;
    std::memcpy(&bits, bytes.data(), std::min(bytes.size(), sizeof bits));
    if (column.rawNumber == 'f') {
        char digits[64];
        const double value =
            bytes.size() == sizeof(float) ? double(std::bit_cast<float>(uint32_t(bits))) : std::bit_cast<double>(bits);
        const auto end = bytes.size() == sizeof(float)
                             ? std::to_chars(digits, std::end(digits), std::bit_cast<float>(uint32_t(bits))).ptr
                             : std::to_chars(digits, std::end(digits), value).ptr;
        return {digits, end};
    }
    if (!column.isSigned) return std::to_string(bits);
    const unsigned unused = 64 - 8 * unsigned(std::min<size_t>(bytes.size(), 8));
    return std::to_string(int64_t(bits << unused) >> unused);
}

std::string RawNumberOf(const std::string& digits, const CardColumn& column) {
    std::string out(column.size, '\0');
    if (column.rawNumber == 'f') {
        double value = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), value);
        const float narrow = float(value);
        std::memcpy(out.data(), column.size == sizeof narrow ? static_cast<const void*>(&narrow) : &value,
                    std::min(column.size, sizeof value));
        return out;
    }
    int64_t value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value);
    std::memcpy(out.data(), &value, std::min(column.size, sizeof value));
    return out;
}

}  // namespace

RowFormat::RowFormat(const QueryBlock& block) : isFixed(block.cForm == 'F'), release(block.cRelease) {
    RowLayout layout;
    std::memcpy(&layout, block.Layout, sizeof layout);
    delimiter = Bytes(layout.Delimiter, NumberIn(layout.nDelimiter));
    terminator = Bytes(layout.Terminator, NumberIn(layout.nTerminator));
    const char* data = reinterpret_cast<const char*>(&block + 1);
    const auto* entries = reinterpret_cast<const ColumnEntry*>(data + NumberIn(block.nColumnsAt));
    for (size_t i = 0; i < NumberIn(block.nColumns); ++i) {
        const ColumnEntry& entry = entries[i];
        constexpr size_t kNumber = 0, kFloat = 3;
        CardColumn column;
        column.name = entry.szName;
        column.isRaw = entry.cBinary == 'Y';
        column.size = NumberIn(entry.nSize);
        column.isSigned = entry.cSigned == 'Y';
        column.charset = CharsetCode(NumberIn(entry.nCharset));
        const bool isNumber = NumberIn(entry.nKind) == kNumber;
        column.isNumber = isNumber && !column.isRaw;
        if (isNumber && column.isRaw) column.rawNumber = NumberIn(entry.nPresentation) == kFloat ? 'f' : 'i';
        columns.push_back(column);
    }
}

bool IsLeadByte(uint8_t byte, CharsetCode charset) {
    constexpr CharsetCode kTwoByteUnits[] = {3, 9, 13, 14, 15, 19, 20}, kDoubleByte[] = {30, 49, 54};
    if (charset == kShiftJis) return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC);
    if (charset == kEuc) return byte >= 0x80;
    if (std::ranges::find(kTwoByteUnits, charset) != std::end(kTwoByteUnits)) return true;
    const bool isDouble = std::ranges::find(kDoubleByte, charset) != std::end(kDoubleByte);
    return isDouble && byte > 0x80 && byte != 0xFF;
}

std::string FromCard(std::string bytes, const CardColumn& column) {
    if (column.rawNumber != '\0') return DigitsOf(bytes, column);
    if (column.isRaw) return bytes;
    if (column.charset <= kAscii) return IsUtf8(bytes) ? bytes : ToUtf8(ToUtf16(bytes));
    return Converted(bytes, ConverterName(column.charset), "UTF-8");
}

std::string ToCard(std::string text, const CardColumn& column) {
    if (column.rawNumber != '\0') return RawNumberOf(text, column);
    if (column.isRaw || column.charset <= kAscii) return text;
    return Converted(text, ConverterName(column.charset), "card");
}

}  // namespace weft::db
