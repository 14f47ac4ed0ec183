/*
 * Translates single values between the texts and digits that databases use and the bytes of a
 * card's items. A RowFormat is read from a query block: the delimiters, then one CardColumn per
 * entry. Match pairs these items in order with a result's columns and makes Fields, whose FromCard
 * turns an item's bytes into UTF-8 text or digits and whose ToCard goes the other way. Fields keep
 * the address of their column, so the columns must outlive them. Where an item is lacking, a value
 * is treated as text, or as bytes if it is binary.
 */
#include "adapters/db/framework/row_format.h"

#include <unicode/ucnv.h>
#include <unicode/ucnv_err.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>

#include "adapters/db/framework/date_values.h"
#include "adapters/db/framework/host_numbers.h"
#include "host/blocks.h"
#include "host/process.h"
#include "host/remarks.h"
#include "host/texts.h"

namespace weft::db {
namespace {

template <size_t kSize>
size_t DigitsIn(const char (&field)[kSize]) {
    return static_cast<size_t>(std::find_if_not(field, field + kSize, [](char c) { return c >= '0' && c <= '9'; }) -
                               field);
}

template <size_t kSize>
std::string Bytes(const char (&field)[kSize], size_t size) {
    return {field, std::min(size, kSize)};
}

// ---- Characters

/// What is not valid UTF-8 is windows-1252.
class PlainText : public TextConverter {
  public:
    void FromCard(std::string& text) override {
        if (!IsUtf8(text)) text = ToUtf8(ToUtf16(text));
    }
    char32_t ToCard(std::string&) override { return 0; }
};

// Converts through ICU, with one converter for the card's charset and one for UTF-8. ICU keeps the
// address of lost_ as the callback's context, so the object must stay where it was made.
class OtherCharset : public TextConverter {
  public:
    explicit OtherCharset(const std::string& name) : card_(Open(name)), utf8_(Open("UTF-8")) {
        UErrorCode status = U_ZERO_ERROR;
        if (card_) ucnv_setFromUCallBack(card_.get(), Substitute, &lost_, nullptr, nullptr, &status);
    }

    void FromCard(std::string& text) override { Convert(*utf8_, *card_, text); }
    char32_t ToCard(std::string& text) override {
        // Reset for each value, so the answer is the first character of this value that the
        // charset lacks, or 0.
        lost_ = 0;
        Convert(*card_, *utf8_, text);
        return lost_;
    }
    bool IsOpen() const { return card_ && utf8_; }

  private:
    using Converter = std::unique_ptr<UConverter, decltype(&ucnv_close)>;

    static Converter Open(const std::string& name) {
        UErrorCode status = U_ZERO_ERROR;
        return {ucnv_open(name.c_str(), &status), ucnv_close};
    }
    static void Substitute(const void* lost, UConverterFromUnicodeArgs* arguments, const UChar* units, int32_t length,
                           UChar32 character, UConverterCallbackReason reason, UErrorCode* status) {
        char32_t& first = *static_cast<char32_t*>(const_cast<void*>(lost));
        // Only characters without a place in the charset count as lost, and only the first is
        // kept. ICU's own callback then writes the substitute, so the text goes out all the same.
        if (reason == UCNV_UNASSIGNED && first == 0) first = static_cast<char32_t>(character);
        UCNV_FROM_U_CALLBACK_SUBSTITUTE(nullptr, arguments, units, length, character, reason, status);
    }
    static void Convert(UConverter& to, UConverter& from, std::string& text) {
        constexpr size_t kLongestCharacter = 8, kShifts = 4;
        std::string out(text.size() * kLongestCharacter + kShifts, '\0');
        char* end = out.data();
        const char* source = text.data();
        UErrorCode status = U_ZERO_ERROR;
        // Without a pivot buffer ICU wants the whole text in one call, hence the flush; the reset
        // keeps the state of one text out of the next.
        ucnv_convertEx(&to, &from, &end, out.data() + out.size(), &source, source + text.size(), nullptr, nullptr,
                       nullptr, nullptr, true, true, &status);
        out.resize(static_cast<size_t>(end - out.data()));
        text = std::move(out);
    }

    Converter card_, utf8_;
    char32_t lost_ = 0;
};

bool IsPlainCharset(CharsetCode charset) {
    return charset <= kCharsetAscii || charset == kCharsetUtf8 || charset == kConverterUtf8;
}

std::shared_ptr<TextConverter> ConverterFor(CharsetCode charset) {
    if (IsPlainCharset(charset)) return std::make_shared<PlainText>();
    const auto converter = std::make_shared<OtherCharset>(ConverterName(charset));
    // A charset that ICU cannot open is handled as plain text: values go out in UTF-8, and no loss
    // is told.
    return converter->IsOpen() ? std::shared_ptr<TextConverter>(converter) : std::make_shared<PlainText>();
}

/// The first of two variables that has one of these words.
std::string WordOf(std::string_view name, std::span<const std::string_view> words) {
    for (const std::string_view prefix : {"VRX_LOCALE_", "QUIL_LOCALE_"}) {
        const std::string value = GetVariable(std::string(prefix).append(name)).value_or("");
        // A word that is not in the list counts as unset, so the second variable still gets its
        // turn.
        if (std::ranges::find(words, value) != words.end()) return value;
    }
    return {};
}

/// Of texts that no type tree describes.
CharsetCode LocaleCharset() {
    constexpr std::string_view kLanguages[] = {"WESTERN", "JAPANESE"};
    constexpr std::string_view kSets[] = {"ASCII", "SJIS", "EUC", "UNICODE", "UNICODEL"};
    // kSets and kCodes belong together by position: "EUC" is at 2 in both. Only when no charset
    // word is found does the language decide.
    constexpr CharsetCode kCodes[] = {kCharsetAscii, kCharsetShiftJis, kCharsetEuc, kCharsetUtf16Be, kCharsetUtf16Le};
    const auto set = std::ranges::find(kSets, WordOf("CHARSET", kSets));
    if (set != std::end(kSets)) return kCodes[set - kSets];
    return WordOf("LANGUAGE", kLanguages) == "JAPANESE" ? kCharsetShiftJis : kCharsetAscii;
}

// ---- Binary numbers

std::string DigitsOf(std::string bytes, const CardColumn& column) {
    uint64_t bits = 0;
    if (column.hasHighestFirst) std::ranges::reverse(bytes);
    std::memcpy(&bits, bytes.data(), std::min(bytes.size(), sizeof bits));
    if (column.form == CardColumn::Form::Float) {
        char digits[64];
        // Four bytes are written as a float, not widened: 0.1 gives "0.1", where the same value as
        // a double would give "0.10000000149011612".
        const auto end =
            bytes.size() == sizeof(float)
                ? std::to_chars(digits, std::end(digits), std::bit_cast<float>(static_cast<uint32_t>(bits))).ptr
                : std::to_chars(digits, std::end(digits), std::bit_cast<double>(bits)).ptr;
        return {digits, end};
    }
    if (!column.isSigned) return std::to_string(bits);
    // Moves the sign bit to the top and back to spread it. FF FE with the highest byte first is
    // reversed, so bits is 0xFFFE, and shifting by 48 both ways gives -2; unsigned it is 65534.
    // The clamp keeps the shift below 64 for an empty value.
    const unsigned unused = 64 - 8 * static_cast<unsigned>(std::clamp<size_t>(bytes.size(), 1, 8));
    return std::to_string(static_cast<int64_t>(bits << unused) >> unused);
}

std::string RawNumberOf(const std::string& digits, const CardColumn& column, size_t size) {
    std::string out(size, '\0');
    if (column.form == CardColumn::Form::Float) {
        double value = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), value);
        const float narrow = static_cast<float>(value);
        std::memcpy(out.data(), size == sizeof narrow ? static_cast<const void*>(&narrow) : &value,
                    std::min(size, sizeof value));
        return out;
    }
    uint64_t value = 0;
    const bool isNegative = digits.starts_with('-');
    // Stops at the first character that is no digit, so "12.7" gives 12; a text without a leading
    // number leaves 0.
    std::from_chars(digits.data() + (isNegative ? 1 : 0), digits.data() + digits.size(), value);
    // Unsigned negation gives the two's complement: "-2" in two bytes is FE FF, or FF FE with the
    // highest byte first.
    if (isNegative) value = 0 - value;
    std::memcpy(out.data(), &value, std::min(size, sizeof value));
    if (column.hasHighestFirst) std::ranges::reverse(out);
    return out;
}

CardColumn::Form FormOf(const ColumnEntry& entry) {
    using Form = CardColumn::Form;
    constexpr size_t kNumber = 0;
    const size_t presentation = NumberIn(entry.nPresentation);
    const bool isRaw = UpperAscii(entry.cBinary) == 'Y';
    if (NumberIn(entry.nKind) != kNumber) return isRaw ? Form::Bytes : Form::Text;
    // Zoned comes before the question of cBinary, which does not matter for it. Binary numbers of
    // a presentation not listed below end as Unknown.
    if (presentation == ColumnPresentation::Zoned) return Form::Zoned;
    if (!isRaw) return Form::Number;
    return presentation == ColumnPresentation::Float     ? Form::Float
           : presentation == ColumnPresentation::Packed  ? Form::Packed
           : presentation == ColumnPresentation::Integer ? Form::Integer
                                                         : Form::Unknown;
}

// A group takes no item itself, only its members do: one with two plain members and a group of two
// needs 4.
size_t CountItems(const Column& column) {
    if (!IsGroup(column.kind)) return 1;
    size_t count = 0;
    for (const Column& member : column.members) count += CountItems(member);
    return count;
}

// The caller's item moves on by one for each column that is not a group, also within nested
// groups; a null item stays null.
Field MakeField(const Column& column, const CardColumn*& item, CharsetCode charset) {
    Field field{&column};
    if (IsGroup(column.kind)) {
        for (const Column& member : column.members) field.members.push_back(MakeField(member, item, charset));
        return field;
    }
    if (item) {
        field.card = *item++;
    } else {
        field.card.form = column.kind == ValueKind::Binary ? CardColumn::Form::Bytes : CardColumn::Form::Text;
        field.card.charset = charset;
    }
    field.width = field.card.size != 0 ? field.card.size : column.width;
    field.hasLength = field.card.IsRaw() && (column.kind == ValueKind::Binary || column.kind == ValueKind::Float);
    if (!field.card.IsRaw()) field.converter = ConverterFor(field.card.charset);
    const bool isNumber =
        column.kind == ValueKind::Whole || column.kind == ValueKind::Decimal || column.kind == ValueKind::Float;
    const bool isDateItem = field.card.form == CardColumn::Form::Text;
    // A spelling counts only if the column suits it: dates for text items, numbers for the others.
    // A date pattern on a character column changes nothing.
    field.isSpelled = field.card.spelling && (isDateItem ? IsDate(column.kind) : isNumber);
    const bool isFitted = IsDate(column.kind) && field.card.size != 0;
    field.isPlain = field.card.form <= CardColumn::Form::Number && IsPlainCharset(field.card.charset) && !isFitted &&
                    !field.isSpelled;
    // The counter is an int, as a uint8_t would never reach 256. One possible lead byte is enough
    // to set hasPairs.
    for (int byte = 0; byte < 256; ++byte)
        field.card.hasPairs |= IsLeadByte(static_cast<uint8_t>(byte), field.card.charset);
    return field;
}

}  // namespace

// Offsets count from the end of the QueryBlock. The length is compared with what is left behind
// start, since start + length could overflow; what reaches beyond the block gives an empty view.
std::string_view BytesBehind(const QueryBlock& block, const char (&at)[6], size_t length) {
    const size_t size = BlockSize(&block), start = sizeof block + NumberIn(at);
    if (start > size || length > size - start) return {};
    return {reinterpret_cast<const char*>(&block) + start, length};
}

namespace {

std::string_view BehindColumns(const QueryBlock& block, std::string_view entries) {
    if (entries.empty()) return {};
    const char* end = reinterpret_cast<const char*>(&block) + BlockSize(&block);
    return {entries.data() + entries.size(), end};
}

}  // namespace

RowFormat::RowFormat(const QueryBlock& block, const DateRules& dates)
    : isFixed(block.cForm == 'F'), mayLackEnd(false), release(block.cRelease) {
    RowLayout layout;
    std::memcpy(&layout, block.Layout, sizeof layout);
    delimiter = Bytes(layout.Delimiter, NumberIn(layout.nDelimiter));
    terminator = Bytes(layout.Terminator, NumberIn(layout.nTerminator));
    const std::string_view entries =
        BytesBehind(block, block.nColumnsAt, NumberIn(block.nColumns) * sizeof(ColumnEntry));
    std::string_view patterns = BehindColumns(block, entries);
    for (size_t at = 0; at < entries.size(); at += sizeof(ColumnEntry)) {
        const auto& entry = *reinterpret_cast<const ColumnEntry*>(entries.data() + at);
        constexpr size_t kJapanese = 1;
        CardColumn column;
        column.name = TextView(entry.szName, sizeof entry.szName);
        column.form = FormOf(entry);
        column.size = NumberIn(entry.nSize);
        column.isSigned = entry.cSigned == 'Y';
        // Marks follow the digits of the size: B for the highest byte first, a point with the
        // decimal places, + at the end. "8.2+" leaves ".2+", where atoi stops at the plus and
        // gives 2 places. lastRepeats is set anew for each entry, so only the last one's + counts.
        const std::string_view behindSize = TextView(entry.nSize, sizeof entry.nSize).substr(DigitsIn(entry.nSize));
        column.hasHighestFirst = behindSize.starts_with('B');
        lastRepeats = behindSize.ends_with('+');
        if (behindSize.starts_with('.')) column.places = atoi(std::string(behindSize.substr(1)).c_str());
        column.charset = CharsetCode(NumberIn(entry.nCharset));
        if (column.charset == kCharsetNative && NumberIn(entry.nLanguage) == kJapanese)
            column.charset = kCharsetShiftJis;
        // Each entry has a pattern with its zero, even if it is empty: that one must be passed
        // over too, or the patterns behind it would go to the wrong items. min() covers a last
        // pattern without its zero.
        const std::string pattern(patterns.substr(0, patterns.find('\0')));
        patterns.remove_prefix(std::min(patterns.size(), pattern.size() + 1));
        if (!pattern.empty()) {
            column.spelling =
                column.form == CardColumn::Form::Number ? SpellingOfNumbers(pattern) : SpellingOfDates(pattern, dates);
        }
        columns.push_back(std::move(column));
    }
}

// Appends one field for each wanted column. Without a connection a failure only answers its code.
// Items left over at the end are no failure.
int RowFormat::Match(std::span<const Column* const> wanted, WithoutItem rest, Connection* connection,
                     std::vector<Field>& fields) const {
    const auto refuse = [&](int code, std::string_view text, const Column& column) {
        if (connection) {
            connection->lastError = FormatTemplate(text, column.name);
            connection->trace.Error("%s", connection->lastError);
        }
        return code;
    };
    const CardColumn *item = columns.empty() ? nullptr : columns.data(), *end = columns.data() + columns.size();
    const CharsetCode charset = columns.empty() ? LocaleCharset() : columns.back().charset;
    for (const Column* column : wanted) {
        // The last item serves all columns from its place on: with items A and B+, five columns
        // get A, B, B, B, B. MakeField moves only the copy in last. Binary values and groups do
        // not suit its form and get made-up items.
        if (lastRepeats && item + 1 >= end) {
            const bool hasItsForm = column->kind != ValueKind::Binary && !IsGroup(column->kind);
            const CardColumn* last = hasItsForm ? end - 1 : nullptr;
            fields.push_back(MakeField(*column, last, charset));
            item = end;
            continue;
        }
        // A group needs all its items at once. With WithoutItem::Text, the first column that lacks
        // them sets item to null, and all columns after it go without one, too.
        const bool lacksItem = item && static_cast<size_t>(end - item) < CountItems(*column);
        if (lacksItem && rest == WithoutItem::Refused) {
            return refuse(DB_COLUMNS_CHANGED,
                          "No type definition could be found matching column name %s.  The type tree needs to be "
                          "re-generated due to the column mismatch.",
                          *column);
        }
        if (lacksItem) item = nullptr;  // such as a row of any number of fields
        if (item && !IsGroup(column->kind) && item->form == CardColumn::Form::Unknown) {
            return refuse(DB_NO_PRESENTATION, "No suitable presentation could be determined for column %s", *column);
        }
        fields.push_back(MakeField(*column, item, charset));
    }
    return 0;
}

bool Field::IsNumber() const {
    if (card.form == CardColumn::Form::Number) return true;
    // A text item without a name is taken for one that MakeField made up, so the column's kind
    // decides; a named one is text, whatever the column holds.
    return card.form == CardColumn::Form::Text && card.name.empty() &&
           (column->kind == ValueKind::Whole || column->kind == ValueKind::Decimal);
}

namespace {

/// "-1.5e-03" becomes "-0.0015".
void WriteOut(std::string& number) {
    constexpr int kMostPlaces = 400;  // of the smallest and largest ones that databases know
    const size_t mark = number.find_first_of("eE"), sign = number.starts_with('-') ? 1 : 0;
    const int exponent = atoi(number.c_str() + mark + 1);
    // Beyond this limit the number keeps its exponent, which bounds the zeros written below.
    if (std::abs(exponent) > kMostPlaces) return;
    std::string digits = number.substr(sign, mark - sign);
    const size_t point = std::min(digits.find('.'), digits.size());
    digits.erase(point, 1);
    // For "-1.5e-03" the digits are "15" and whole is 1 - 3 = -2. Three zeros go in front, whole
    // becomes 1, and the point turns "00015" into "0.0015". "2.5e+03" has whole 4, is filled up to
    // "2500" and gets no point.
    int whole = static_cast<int>(point) + exponent;  // digits in front of the point
    if (whole <= 0) digits.insert(0, static_cast<size_t>(1 - std::exchange(whole, 1)), '0');
    if (digits.size() < static_cast<size_t>(whole)) digits.resize(static_cast<size_t>(whole), '0');
    if (digits.size() > static_cast<size_t>(whole)) digits.insert(static_cast<size_t>(whole), ".");
    number = number.substr(0, sign) + digits;
}

/// Blanks may fill an item up; databases pass over them.
bool ReadPadded(const ItemSpelling& spelling, std::string& value) {
    // Tried untouched first, as blanks may belong to the pattern. An item of blanks alone becomes
    // an empty value and counts as read.
    if (spelling.FromCard(value)) return true;
    const size_t first = std::min(value.find_first_not_of(' '), value.size());
    std::string text = value.substr(first, value.find_last_not_of(' ') + 1 - first);
    if (!text.empty() && !spelling.FromCard(text)) return false;
    value = std::move(text);
    return true;
}

}  // namespace

bool Field::FromCard(std::string& value) const {
    using Form = CardColumn::Form;
    if (card.form == Form::Bytes || value.empty()) return true;
    // The charset goes first, since spellings are read from UTF-8. False is answered when the
    // spelling or the packed or zoned digits cannot be read; a Number without a spelling is not
    // checked here.
    if (converter) converter->FromCard(value);
    if (isSpelled) return ReadPadded(*card.spelling, value);
    if (card.form == Form::Integer || card.form == Form::Float) value = DigitsOf(value, card);
    if (card.form != Form::Packed && card.form != Form::Zoned) return true;
    const auto digits = (card.form == Form::Packed ? PackedToDigits : ZonedToDigits)(value, card.places);
    if (digits) value = *digits;
    return digits.has_value();
}

bool Field::HasExponent(std::string_view value) const {
    // Text items keep an exponent as it came. The range of kinds relies on the order of
    // ValueKind's enumerators.
    const bool isOfNumbers = card.form != CardColumn::Form::Text && card.form != CardColumn::Form::Bytes &&
                             column->kind >= ValueKind::Whole && column->kind <= ValueKind::Float;
    return isOfNumbers && value.find_first_of("eE") != value.npos;
}

void Field::ToCard(std::string& value) const {
    using Form = CardColumn::Form;
    // Exponents go before all else, as RawNumberOf would read just the 1 of "1.2e+03" for an
    // integer. The charset comes last, when the text is finished.
    if (HasExponent(value)) WriteOut(value);
    if (isSpelled) {
        card.spelling->ToCard(value);
    } else if (IsDate(column->kind) && !card.IsRaw()) {
        FitDate(value, card.size);
    }
    if (card.form == Form::Integer || card.form == Form::Float) value = RawNumberOf(value, card, width);
    if (card.form == Form::Packed || card.form == Form::Zoned) {
        // As everywhere in the system, what does not fit is seen in the data.
        value = (card.form == Form::Packed ? DigitsToPacked : DigitsToZoned)(value, card.places, card.size)
                    .value_or(std::string(std::max<size_t>(card.size, 1), '#'));
    }
    // The value still goes out, with the substitute in it; the remark names only the first lost
    // character.
    if (const char32_t lost = converter ? converter->ToCard(value) : 0) {
        std::string character;
        icu::UnicodeString(UChar32(lost)).toUTF8String(character);
        TellLoss("Column " + column->name + " lost " + character + ", which " + FamiliarName(card.charset) + " lacks");
    }
}

// Tells whether a byte can begin a character of several bytes. In Shift-JIS 0x83 does, while 0xB1
// is a character by itself. For the charsets in kTwoByteUnits every byte counts, even 0x41. A
// charset not named here answers false.
bool IsLeadByte(uint8_t byte, CharsetCode charset) {
    constexpr CharsetCode kTwoByteUnits[] = {3, 9, 13, 14, 15, 19, 20}, kDoubleByte[] = {30, 49, 54};
    if (charset == kCharsetShiftJis) return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC);
    if (charset == kCharsetEuc) return byte >= 0x80;
    if (std::ranges::find(kTwoByteUnits, charset) != std::end(kTwoByteUnits)) return true;
    const bool isDouble = std::ranges::find(kDoubleByte, charset) != std::end(kDoubleByte);
    return isDouble && byte > 0x80 && byte != 0xFF;
}

}  // namespace weft::db
