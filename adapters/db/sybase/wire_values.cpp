/*
 * Converts values between the text that the rest of the program uses and the binary forms of the
 * client library. On the way out, ToWire picks a conversion by the parameter's type and fills a
 * WireValue with a format and bytes that belong together. On the way in, a Cell chooses the form
 * and room for a column, Format describes that room to the library, and Take turns what was put
 * there into text again. Numbers that do not fit are refused, while surplus decimal places of
 * money and numerics are rounded.
 */
#include "adapters/db/sybase/wire_values.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "host/texts.h"

namespace weft::db {
namespace {

// Money travels as a whole number of ten-thousandths, so 12.5 is 125000 units. PutMoney and
// MoneyText both rely on it.
constexpr int kPlacesOfMoney = 4;
constexpr size_t kLongestShort = 255;  ///< longer texts and binary values have types of their own

// Text of blanks alone becomes empty: the first search finds nothing and the minimum removes
// everything, and in the second, npos + 1 is 0.
std::string_view Trimmed(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// Copies the object as it lies in memory, in this machine's byte order. Number must therefore be a
// plain value without pointers.
template <class Number>
std::string BytesOf(const Number& number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

/// "-12.50" as its sign and digits.
struct DecimalText {
    // Either part may be empty, but ReadDecimal does not return both empty: ".5" has no whole part
    // and "12." no places.
    bool isNegative = false;
    std::string whole, places;
};
// Takes an optional sign, digits and at most one point. Exponents, blanks inside and a second
// point give nullopt, since all that is left must be digits.
std::optional<DecimalText> ReadDecimal(std::string_view text) {
    DecimalText out;
    out.isNegative = text.starts_with('-');
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    const size_t point = std::min(text.find('.'), text.size());
    out.whole = text.substr(0, point);
    // Without a point, `point` is the size of the text, and point + 1 would make substr throw; the
    // minimum gives empty places instead.
    out.places = text.substr(std::min(point + 1, text.size()));
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    const bool isNumber = std::ranges::all_of(out.whole, isDigit) && std::ranges::all_of(out.places, isDigit) &&
                          !(out.whole.empty() && out.places.empty());
    return isNumber ? std::optional(out) : std::nullopt;
}

/// Whole numbers may come with places that say nothing.
template <class Number>
bool PutWhole(std::string_view text, std::string& bytes) {
    // "12.00" becomes 12 and "12.5" is refused rather than cut.
    const std::optional<DecimalText> parts = ReadDecimal(text);
    if (!parts || parts->places.find_first_not_of('0') != std::string::npos) return false;
    const std::string digits = (parts->isNegative ? "-" : "") + (parts->whole.empty() ? "0" : parts->whole);
    Number number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    // The range of Number is checked here as well: "300" fails for a uint8_t, and so does anything
    // with a minus, which from_chars does not take for unsigned types.
    if (error != std::errc() || end != digits.data() + digits.size()) return false;
    bytes = BytesOf(number);
    return true;
}

template <class Number>
bool PutFloat(std::string_view text, std::string& bytes) {
    // from_chars accepts a minus but no plus.
    if (text.starts_with('+')) text.remove_prefix(1);
    Number number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The text must be used up to its end, and "inf" and "nan", which from_chars can read, are
    // refused.
    if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number)) return false;
    bytes = BytesOf(number);
    return true;
}

/// In units of a ten-thousandth; what lies behind is rounded.
bool PutMoney(std::string_view text, bool isSmall, std::string& bytes) {
    const std::optional<DecimalText> parts = ReadDecimal(text);
    if (!parts) return false;
    std::string places = parts->places;
    // Looks at the fifth place before resize cuts it off. "12.34567" keeps "3456", gives 123456
    // units and rounds up to 123457, that is 12.3457.
    const bool roundsUp = places.size() > kPlacesOfMoney && places[kPlacesOfMoney] >= '5';
    places.resize(kPlacesOfMoney, '0');
    const std::string digits = (parts->isNegative ? "-" : "") + parts->whole + places;
    int64_t units = 0;
    if (std::from_chars(digits.data(), digits.data() + digits.size(), units).ec != std::errc()) return false;
    // Rounding moves away from zero, so one more unit would overflow at either end of the range.
    if (roundsUp && (units == INT64_MAX || units == INT64_MIN)) return false;
    if (roundsUp) units += parts->isNegative ? -1 : 1;
    // Small money has 32 bits; a value that changes in the cast does not fit.
    if (isSmall && units != static_cast<int32_t>(units)) return false;
    // The eight-byte form is two halves, the high one signed and the low one unsigned. Cell::Take
    // puts them together in the same way.
    bytes = isSmall ? BytesOf(CS_MONEY4{static_cast<int32_t>(units)})
                    : BytesOf(CS_MONEY{static_cast<int32_t>(units >> 32), static_cast<uint32_t>(units)});
    return true;
}

/// With at most so many places. The client library would cut the others off.
std::string Rounded(const DecimalText& number, size_t places) {
    const size_t kept = std::min(number.places.size(), places);
    // The zero in front takes a carry that runs through all digits: "9.99" with one place starts
    // as "099", becomes "100", and ends as "10.0".
    std::string digits = "0" + number.whole + number.places.substr(0, kept);
    if (number.places.size() > places && number.places[places] >= '5') {
        size_t at = digits.size() - 1;
        // Stops at the leading zero at the latest, so `at` does not run below the first digit.
        for (; digits[at] == '9'; --at) digits[at] = '0';
        ++digits[at];
    }
    if (kept > 0) digits.insert(digits.size() - kept, ".");
    // Removes the zeros in front but keeps the last character, so that "000" still leaves "0".
    digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size() - 1));
    return (number.isNegative ? "-" : "") + digits;
}

// The target format has to hold precision and scale before cs_convert, which builds the number by
// them. A number with too many digits for the precision makes the conversion fail. As maxlength is
// set here, ToWire leaves it alone.
bool PutNumeric(CS_CONTEXT* context, std::string_view text, const SybaseParameter& parameter, WireValue& wire) {
    const std::optional<DecimalText> parts = ReadDecimal(text);
    if (!parts) return false;
    std::string digits = Rounded(*parts, static_cast<size_t>(std::max(parameter.scale, 0)));
    CS_DATAFMT from{};
    from.datatype = CS_CHAR_TYPE;
    from.maxlength = CS_INT(digits.size());
    from.locale = nullptr;
    CS_NUMERIC number{};
    wire.format.precision = parameter.precision;
    wire.format.scale = parameter.scale;
    wire.format.maxlength = sizeof number;
    CS_INT length = 0;
    if (cs_convert(context, &from, digits.data(), &wire.format, &number, &length) != CS_SUCCEED) return false;
    wire.bytes = BytesOf(number);
    return true;
}

// Counts the bytes that do not continue a UTF-8 character, so an "é" of two bytes is one. Lengths
// of columns are compared in characters, not bytes.
size_t Characters(std::string_view text) {
    return static_cast<size_t>(std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; }));
}

// 125000 units give "12.50", and 5 units give "0.0005".
std::string MoneyText(int64_t units) {
    // Negated as an unsigned number, since the smallest int64_t has no positive counterpart.
    std::string digits = std::to_string(units < 0 ? 0 - static_cast<uint64_t>(units) : static_cast<uint64_t>(units));
    // Fills up to five digits, so that at least one stands in front of the point.
    if (digits.size() <= kPlacesOfMoney) digits.insert(0, kPlacesOfMoney + 1 - digits.size(), '0');
    digits.insert(digits.size() - kPlacesOfMoney, ".");
    for (int most = 2; most > 0 && digits.ends_with('0'); --most) digits.pop_back();  // cents are always told
    return (units < 0 ? "-" : "") + digits;
}

// Gives the day alone for a date, adds minutes for the short date and time, and seconds with
// milliseconds for the long one. If the library cannot take the value apart, the text is empty.
std::string DateText(CS_CONTEXT* context, CS_INT type, const char* bytes) {
    CS_DATEREC date{};
    if (cs_dt_crack(context, type, const_cast<char*>(bytes), &date) != CS_SUCCEED) return {};
    // The library counts months from 0.
    const std::string day = FormatTemplate("%04d-%02d-%02d", static_cast<int>(date.dateyear),
                                           static_cast<int>(date.datemonth) + 1, static_cast<int>(date.datedmonth));
    if (type == CS_DATE_TYPE) return day;
    const std::string time =
        FormatTemplate(" %02d:%02d", static_cast<int>(date.datehour), static_cast<int>(date.dateminute));
    if (type == CS_DATETIME4_TYPE) return day + time;
    return day + time +
           FormatTemplate(":%02d.%03d", static_cast<int>(date.datesecond), static_cast<int>(date.datemsecond));
}

// to_chars writes the shortest text that reads back as the same number, which fits well into 64
// characters. The copy is needed as the bytes need not be aligned for a Number.
template <class Number>
std::string FloatText(const char* bytes) {
    Number number;
    std::memcpy(&number, bytes, sizeof number);
    char text[64];
    return {text, std::to_chars(text, std::end(text), number).ptr};
}

}  // namespace

// Fills the format even for NULL, as the server still has to know the type. Values that are too
// long return at once, while a failed conversion is reported at the end.
int ToWire(CS_CONTEXT* context, const SybaseParameter& parameter, WireValue& wire) {
    wire = {};
    wire.isNull = parameter.value.isNull;
    CS_DATAFMT& format = wire.format;
    // Longer names are cut, which leaves the last byte of the zeroed field as a terminator.
    const size_t name = std::min(parameter.name.size(), sizeof format.name - 1);
    std::memcpy(format.name, parameter.name.data(), name);
    format.namelen = CS_INT(name);
    format.datatype = CS_INT(parameter.type);
    format.status = parameter.isOutput ? CS_RETURN : CS_INPUTVALUE;
    format.count = 1;

    const std::string& text = parameter.value.text;
    const std::string_view number = Trimmed(text);
    bool isRight = true;
    // For NULL no conversion runs: the bytes stay empty and the result is good whatever the text
    // holds.
    const auto put = [&](auto&& convert) {
        if (!wire.isNull) isRight = convert();
    };
    switch (parameter.type) {
        case WireType::TinyInt:
            put([&] { return PutWhole<uint8_t>(number, wire.bytes); });
            break;
        case WireType::SmallInt:
            put([&] { return PutWhole<int16_t>(number, wire.bytes); });
            break;
        case WireType::Int:
            put([&] { return PutWhole<int32_t>(number, wire.bytes); });
            break;
        case WireType::BigInt:
            put([&] { return PutWhole<int64_t>(number, wire.bytes); });
            break;
        case WireType::Bit:
            put([&] {
                const bool isNumber = PutWhole<int64_t>(number, wire.bytes);
                // PutWhole only checks the text here; its eight bytes are replaced by one. Any
                // digit but 0 sets the bit, so "2" is sent as 1 and "0.0" as 0.
                wire.bytes.assign(1, number.find_first_of("123456789") != number.npos ? '\1' : '\0');
                return isNumber;
            });
            break;
        case WireType::Real:
            put([&] { return PutFloat<float>(number, wire.bytes); });
            break;
        case WireType::Float:
            put([&] { return PutFloat<double>(number, wire.bytes); });
            break;
        case WireType::Money:
        case WireType::SmallMoney:
            put([&] { return PutMoney(number, parameter.type == WireType::SmallMoney, wire.bytes); });
            break;
        case WireType::Numeric:
        case WireType::Decimal:
            format.precision = parameter.precision;
            format.scale = parameter.scale;
            put([&] { return PutNumeric(context, number, parameter, wire); });
            break;
        case WireType::Binary:
        case WireType::VarBinary:
        case WireType::LongBinary:
        case WireType::Image:
            // A `longest` of 0 or less means no limit. Binary values are measured in bytes, texts
            // further down in characters.
            if (parameter.longest > 0 && text.size() > static_cast<size_t>(parameter.longest)) return DB_VALUE_TOO_LONG;
            // The size of the value decides, not the declared type: 256 bytes for a VARBINARY go
            // as long binary.
            format.datatype = text.size() > kLongestShort ? CS_LONGBINARY_TYPE : CS_BINARY_TYPE;
            wire.bytes = text;
            break;
        default:  // dates, too: the server reads them
            if (parameter.longest > 0 && Characters(text) > static_cast<size_t>(parameter.longest))
                return DB_VALUE_TOO_LONG;
            format.datatype = text.size() > kLongestShort ? CS_LONGCHAR_TYPE : CS_CHAR_TYPE;
            wire.bytes = text.empty() ? " " : text;  // what the server makes of an empty text; without bytes it is NULL
    }
    // Bits and numbers of eight bytes have no form without a value; the client library would end the process.
    if (wire.isNull && parameter.type == WireType::Bit) format.datatype = CS_TINYINT_TYPE;
    if (wire.isNull && parameter.type == WireType::BigInt) format.datatype = CS_INT_TYPE;
    constexpr int kLeastRoom = 16;
    // PutNumeric has set its own size, which must stay. Otherwise the largest of the value, the
    // declared length and 16 counts, so that a short value does not make the room of the parameter
    // short.
    if (format.maxlength == 0) format.maxlength = std::max({CS_INT(wire.bytes.size()), parameter.longest, kLeastRoom});
    return isRight ? 0 : static_cast<int>(DB_NOT_CONVERTED);
}

// Floats, money and dates are fetched in binary and turned into text by Take, which keeps their
// form independent of the library. Binary columns come as bytes, and whatever else, whole numbers
// and numerics included, as characters.
Cell::Cell(const SybaseItem& item) {
    constexpr size_t kShortest = 64, kLongest = 1 << 20, kBytesOfCharacter = 4;
    size_t room = kShortest;
    // Limits the room per column to a mebibyte of bytes, or as many characters, whatever length
    // the server declares.
    const size_t longest = std::min(static_cast<size_t>(std::max(item.longest, 0)), kLongest);
    if (item.IsLong()) return;  // read by pieces
    switch (item.type) {
        case WireType::Real:
        case WireType::Float:
        case WireType::Money:
        case WireType::SmallMoney:
        case WireType::DateTime:
        case WireType::SmallDateTime:
        case WireType::Date:
            type = CS_INT(item.type);
            break;
        case WireType::Binary:
        case WireType::VarBinary:
        case WireType::LongBinary:
            type = CS_BINARY_TYPE;
            room = std::max(room, longest);
            break;
        default:
            // A character may take four bytes in UTF-8: 30 characters need 120 bytes, while 10
            // stay at the least room of 64.
            room = std::max(room, longest * kBytesOfCharacter);
    }
    bytes.resize(room + 1);
}

// No padding or terminator is asked for, so Take has to go by `length` for texts and binary
// values.
CS_DATAFMT Cell::Format() const {
    CS_DATAFMT format{};
    format.datatype = type;
    format.format = CS_FMT_UNUSED;
    format.maxlength = CS_INT(bytes.size());
    format.count = 1;
    return format;
}

// Reads what the last fetch left in bytes, length and state. The item must be the one the cell was
// made for.
Value Cell::Take(CS_CONTEXT* context, const SybaseItem& item) const {
    if (state == CS_NULLDATA) return {};
    const char* data = bytes.data();
    Value value{{}, false};
    switch (type) {
        case CS_REAL_TYPE:
            value.text = FloatText<float>(data);
            break;
        case CS_FLOAT_TYPE:
            value.text = FloatText<double>(data);
            break;
        case CS_MONEY_TYPE: {
            CS_MONEY money;
            std::memcpy(&money, data, sizeof money);
            // The high half passes through unsigned types, so that a negative amount is put
            // together bit by bit: -1 and 0xFFFFFFFF give -1 unit, "-0.0001".
            value.text = MoneyText(
                static_cast<int64_t>(static_cast<uint64_t>(static_cast<uint32_t>(money.mnyhigh)) << 32 | money.mnylow));
            break;
        }
        case CS_MONEY4_TYPE: {
            CS_MONEY4 money;
            std::memcpy(&money, data, sizeof money);
            value.text = MoneyText(money.mny4);
            break;
        }
        case CS_DATETIME_TYPE:
        case CS_DATETIME4_TYPE:
        case CS_DATE_TYPE:
            value.text = DateText(context, type, data);
            break;
        default:
            // Keeps to the room of the cell, whatever length was reported.
            value.text.assign(data, static_cast<size_t>(std::clamp<CS_INT>(length, 0, CS_INT(bytes.size()))));
    }
    // Columns of a fixed length that may be NULL come without the blanks at their end.
    constexpr int kChar = 1, kNChar = 24;
    if (item.userType == kChar || item.userType == kNChar) {
        const size_t characters = Characters(value.text);
        // Fills up by characters, not bytes: "ab" in a CHAR(5) gets three blanks, and so does
        // "éb", although it has three bytes.
        if (characters < static_cast<size_t>(item.longest))
            value.text.append(static_cast<size_t>(item.longest) - characters, ' ');
    }
    return value;
}

}  // namespace weft::db
