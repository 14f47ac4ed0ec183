// Items and their restriction values in type-tree scripts.

#include <vector>

#include "design/number_format.h"
#include "design/treestore/script/script_parts.h"
#include "design/treestore/tree/item_properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/restriction_value.h"
#include "design/treestore/tree/separators.h"
#include "formats/patterns.h"

namespace weft::treestore {

namespace {

// The keyword brings the opening bracket and the end closes it. A maximum of 0 is written as S, so
// 1 and 0 give "1,S" and 1 and 8 give "1,8".
std::string RangeOf(std::string_view keyword, uint16_t minimum, uint16_t maximum) {
    return (std::string(keyword) += std::to_string(minimum)) + "," + (maximum == 0 ? "S" : std::to_string(maximum)) +
           "]";
}

std::string_view LocalTextOf(const Tree& tree, uint16_t id) {
    return LocalText::Read(tree.Text(Pool::Syntax, id)).text;
}

/// The text that stands for zero or for no value.
std::string SpecialPart(const Tree& tree, std::string_view keyword, uint16_t id, bool isRequired) {
    // The number 0 means that there is no such text. One that is not required is written without a
    // second field, not with NO.
    if (id == 0) return {};
    ScriptLine part{std::string(keyword)};
    part.Field(Escape(LocalTextOf(tree, id)));
    if (isRequired) part.Field("YES");
    return part.Closed();
}

// ---- Padding

constexpr uint8_t kOnlyInPart = 0x02, kOtherPart = 0x08, kAnyContext = 0x20;

template <class Record>
std::string PadPart(const Tree& tree, const Record& record, std::string keyword, bool tellsPlace) {
    constexpr uint8_t kCharacters = 2;
    // The stored text begins with a 16-bit size, low byte first, and the padding characters follow
    // as a local text. Fewer than two bytes therefore mean no padding, and the check guards both
    // reads below.
    const std::string_view bytes = tree.Text(Pool::Syntax, record.pad);
    if (bytes.size() < sizeof(uint16_t)) return {};
    const uint8_t flags = record.padFlags.bits;
    const std::string_view unit = record.padUsing == kCharacters ? "CHARACTERS" : "BYTES";
    ScriptLine size(record.padFlags.Has(PadFlag::ToContent) ? "[<PaddedToMinContent>" : "[<PaddedToFixedSize>");
    if (record.padFlags.Has(PadFlag::ToContent)) {
        // With 0x02 unset the fields are YES and an empty one, whatever 0x08 says. With it set
        // they are NO and then the word for 0x08: flags of 0x0A give NO, YES and 0x02 gives NO,
        // NO.
        size.Field(YesOrNo((flags & kOnlyInPart) == 0));
        size.Field((flags & kOnlyInPart) == 0 ? "" : YesOrNo((flags & kOtherPart) != 0));
    } else {
        // Padding to a fixed size tells that size: the bytes 0x0A 0x00 give 10.
        size.Field(std::to_string(LoadLe16(bytes.data())));
    }
    size.Field(unit);
    ScriptLine part(std::move(keyword));
    part.Field(Escape(LocalText::Read(bytes.substr(sizeof(uint16_t))).text));
    part.Field(size.Closed());
    part.Field(record.padFlags.Has(PadFlag::JustifyRight) ? "RIGHT" : "LEFT");
    part.Field((flags & kAnyContext) != 0 ? "ANYCONTEXT" : "FIXEDGROUP");
    // BEFORE or AFTER is about the sign, so the callers for texts, dates and zoned numbers leave
    // it out.
    if (tellsPlace) part.Field(record.padFlags.Has(PadFlag::BehindSign) ? "AFTER" : "BEFORE");
    return part.Closed();
}

// ---- Writing from right to left

struct BidiWord {
    uint8_t bit;
    std::string_view word;
};

std::string BidiPart(const ItemRecord& item) {
    // These bits belong to two fields: 0x04 in bidiFlags means shaped, while 0x04 in
    // bidiProperties, in the table below, means LTR.
    constexpr uint8_t kVisual = 0x02, kSwapping = 0x40, kShaped = 0x04;
    constexpr BidiWord kDirections[] = {{0x04, "LTR"}, {0x08, "RTL"}, {0x20, "CRTL"}, {0x10, "CLTR"}};
    if (item.bidiFlags == 0) return {};
    std::string_view direction = kDirections[0].word;
    // The order of the table decides when several bits are set: 0x30 gives CRTL, since 0x20 stands
    // before 0x10. With none of them LTR remains.
    for (const BidiWord& known : kDirections) {
        if ((item.bidiProperties & known.bit) == 0) continue;
        direction = known.word;
        break;
    }
    ScriptLine part("[<BIDI>");
    part.Field((item.bidiProperties & kVisual) != 0 ? "VISUAL" : "LOGICAL");
    part.Field(direction);
    part.Field((item.bidiProperties & kSwapping) != 0 ? "SWAPPING" : "NOSWAPPING");
    part.Field((item.bidiFlags & kShaped) != 0 ? "SHAPED" : "NOSHAPE");
    return part.Closed();
}

// ---- Texts, dates and syntax items

std::string TextLine(const Tree& tree, const TypeRecord& type, const ItemRecord& item) {
    constexpr uint8_t kWestern = 0, kJapanese = 1;
    const bool isBinary = type.format.Has(Format::Binary);
    // Binary is asked first, so the language plays no part in the keyword of a binary text.
    ScriptLine line(isBinary                     ? "<BinaryText>"
                    : item.language == kWestern  ? "<CharTextWestern>"
                    : item.language == kJapanese ? "<CharTextJapanese>"
                                                 : "<CharText>");
    // Made ahead as both forms need it, but at different places: right after the size in binary
    // text, behind the padding in character text.
    const std::string none = SpecialPart(tree, "[<NONE>", item.none, item.RequiresNone());
    line.Field(RangeOf("[<SIZE>", item.minimum, item.maximum));
    if (isBinary) {
        line.Optional(none);
        return line.Text();
    }
    line.Field(RangeOf("[<CHARSIZE>", item.minChars, item.maxChars));
    line.Field(CharsetPart(item.language, item.charSet));
    line.Optional(PadPart(tree, item, "[<PadText>", false));
    line.Optional(none);
    line.Optional(BidiPart(item));
    return line.Text();
}

// Takes no tree, because it writes nothing that lies in the text pools. ItemLines comes here for
// items with neither the Text nor the DateTime mark.
std::string SyntaxLine(const TypeRecord& type, const ItemRecord& item) {
    ScriptLine line("<SyntaxItem>");
    line.Field(RangeOf("[<SIZE>", item.minimum, item.maximum));
    line.Field(RangeOf("[<CHARSIZE>", item.minChars, item.maxChars));
    line.Field(CharsetPart(item.language, item.charSet));
    line.Field(YesOrNo(type.item.Has(ItemMark::IgnoreCase)));
    return line.Text();
}

std::string DateLine(const Tree& tree, const TypeRecord& type, const ItemRecord& item) {
    // For dates the field minimum holds no size but the number of the format text in the pool.
    const std::string_view format = tree.Text(Pool::Syntax, item.minimum);
    const std::string pattern =
        Escape(DatePatternText({reinterpret_cast<const uint8_t*>(format.data()), format.size()}));
    if (type.format.Has(Format::Binary)) {
        constexpr uint8_t kPacked = 0;
        // The high byte of present holds the form: 0x0000 gives PACKED and 0x0100 gives BCD. The
        // low byte has no say.
        return "<BinaryDatetime>" + pattern + (item.present >> 8 == kPacked ? ",PACKED" : ",BCD");
    }
    ScriptLine line("<CharDatetime>");
    line.Field(CharsetPart(item.language, item.charSet));
    line.Field(pattern);
    line.Optional(PadPart(tree, item, "[<PadText>", false));
    line.Optional(SpecialPart(tree, "[<Zero>", item.zero, item.flags.Has(ItemFlag::ZeroRequired)));
    line.Optional(SpecialPart(tree, "[<NONE>", item.none, item.flags.Has(ItemFlag::NoneRequired)));
    return line.Text();
}

// ---- Numbers

enum NumberForm : uint16_t { kInteger = 0, kDecimal = 1, kZoned = 2, kFloat = 3, kPacked = 4, kBcd = 5 };
enum SignForm : uint8_t { kMinusSign = 1, kPlusSign = 3, kWithoutSign = 4, kWithSign = 6 };

std::string BinaryNumberPart(const NumberRecord& number) {
    constexpr std::string_view kByteOrders[] = {"", "NATIVE", "BIGENDIAN", "LITTLEENDIAN"};
    const std::string size = std::to_string(number.minimum);
    switch (number.present) {
        case kInteger: {
            ScriptLine part("[<BinInt>");
            part.Field(size);
            part.Field(YesOrNo(number.sign == kWithSign));
            // For binary integers maximum is no size but the byte order: 1, 2 and 3 are NATIVE,
            // BIGENDIAN and LITTLEENDIAN, and 0 or anything from 4 on gives an empty word.
            part.Optional(number.maximum < std::size(kByteOrders) ? kByteOrders[number.maximum] : "");
            return part.Closed();
        }
        case kFloat:
            return "[<BinFloat>" + size + "]";
        case kPacked: {
            ScriptLine part("[<Packed>");
            part.Field(size);
            part.Field(std::to_string(number.rightMinimum));
            part.Optional(number.sign == kMinusSign ? "-" : number.sign == kPlusSign ? "+" : "");
            return part.Closed();
        }
        case kBcd:
            return "[<BCD>" + RangeOf("[<SIZE>", number.minimum, number.maximum) + "]";
        // Decimal and zoned forms have no binary spelling and give an empty part.
        default:
            return {};
    }
}

/// Signs, separators and digits. What stands in for a separator that comes from a type is told here.
std::string PatternOf(TypeTreeHandle handle, uint16_t type) {
    // The counts must match the two loops below: three signs with two texts each make 6, and four
    // separators make 4. A text added to a loop without raising its count would run past the
    // buffer.
    constexpr size_t kSignTexts = 6, kSeparatorTexts = 4;
    std::vector<char> texts(kSignTexts * kTreePadBuffer + kSeparatorTexts * kTreeSeparatorBuffer);
    char* next = texts.data();
    const auto take = [&next](size_t size) { return std::exchange(next, next + size); };
    StructNumberAttributes number{};
    for (StructSignString* sign : {&number.ssSignPlus, &number.ssSignMinus, &number.ssSignZero}) {
        sign->lpbyLeading = take(kTreePadBuffer);
        sign->lpbyTrailing = take(kTreePadBuffer);
    }
    for (char** text : {&number.lpbyNumSep, &number.lpbyDecSep, &number.lpbyNumDefault, &number.lpbyDecDefault}) {
        *text = take(kTreeSeparatorBuffer);
    }
    // This call takes the type's handle, which is one above its record number, and gets the
    // buffers lent to it above.
    GetNumberAttributes(handle, type + 1, &number);
    NumberPattern pattern = NumberPatternOf(number);
    // Replaces a separator only when it comes from a type; its default text then takes its place
    // in the pattern, along with whether it is required.
    const auto standIn = [](uint8_t flags, const char* text, NumberSeparator& separator) {
        if ((flags & kSeparatorByItem) != 0) separator = {text, (flags & kSeparatorRequired) != 0};
    };
    standIn(number.byNumSepFlags, number.lpbyNumDefault, pattern.thousands);
    standIn(number.byDecSepFlags, number.lpbyDecDefault, pattern.decimal);
    // The braces around the pattern count those inside.
    const std::string text = NumberPatternText(pattern);
    // The outer braces are taken off before escaping, since braces are among the escaped
    // characters, and put back afterwards. The text must therefore begin and end with one.
    return "{" + Escape(std::string_view(text).substr(1, text.size() - 2), ",;\\]{}\r\n") + "}";
}

std::string SeparatorPart(const Tree& tree, const NumberRecord& number, const Separator& separator,
                          std::string keyword) {
    // A separator that does not come from a type is told by the pattern and gets no part.
    if (!separator.flags.Has(SeparatorFlag::Item)) return {};
    ScriptLine part(std::move(keyword));
    part.Field(Escape(ReadSeparator(tree, number, separator).text));
    part.Field(YesOrNo(separator.flags.Has(SeparatorFlag::Find)));
    return part.Closed();
}

std::string CharacterNumberPart(TypeTreeHandle handle, const Tree& tree, uint16_t type, const NumberRecord& number) {
    const std::string digits = RangeOf("[<TotalDigits>", number.minimum, number.maximum);
    if (number.present == kZoned) {
        ScriptLine part("[<Zoned>");
        part.Field(std::to_string(number.rightMinimum));
        part.Field(YesOrNo(number.sign == kWithSign));
        part.Field(digits);
        part.Optional(PadPart(tree, number, "[<PadText>", false));
        return part.Closed();
    }
    ScriptLine part(number.present == kDecimal ? "[<Decimal>" : "[<CharInt>");
    part.Field(PatternOf(handle, type));
    part.Optional(SeparatorPart(tree, number, number.thousands, "[<ThousandsItem>"));
    if (number.present == kDecimal) {
        part.Optional(SeparatorPart(tree, number, number.decimal, "[<FractionItem>"));
    }
    part.Field(digits);
    // Without a sign there is no place to tell, unless BehindSign is set anyway: sign 4 alone
    // writes no word, sign 4 with the mark writes AFTER, and sign 6 without it writes BEFORE.
    const bool tellsPlace = number.sign != kWithoutSign || number.padFlags.Has(PadFlag::BehindSign);
    part.Optional(PadPart(tree, number, "[<PadNumber>", tellsPlace));
    return part.Closed();
}

std::string NumberLine(TypeTreeHandle handle, const Tree& tree, uint16_t type, const NumberRecord& number) {
    constexpr uint8_t kZeroRequired = 0x01, kNoneRequired = 0x02, kShaped = 0x04;
    if (tree.types[type].format.Has(Format::Binary)) return "<BinaryNumber>" + BinaryNumberPart(number);
    ScriptLine line("<CharNumber>");
    line.Field(CharacterNumberPart(handle, tree, type, number));
    line.Field(CharsetPart(number.language, number.charSet));
    line.Optional(SpecialPart(tree, "[<Zero>", number.zero, (number.required & kZeroRequired) != 0));
    line.Optional(SpecialPart(tree, "[<NONE>", number.none, (number.required & kNoneRequired) != 0));
    if (number.bidiFlags != 0) line.Field((number.bidiFlags & kShaped) != 0 ? "[<BIDI>SHAPED]" : "[<BIDI>UNSHAPED]");
    return line.Text();
}

// ---- Restriction values

std::string RestrictionLine(ItemMark kind, bool areIncluded, const RestrictionValue& value,
                            std::string_view description) {
    const std::string low = Escape(value.low), high = Escape(value.high);
    const std::string end(kLineEnd);
    if (kind == ItemMark::Characters) {
        // Excluded characters take one line with both values. Included ones take a line of their
        // own and then one for each value that is not empty; description and flags are not written
        // for characters.
        if (!areIncluded) return "<ExcludeChar>" + low + "," + high + end;
        return "<IncludeChar>" + end + (low.empty() ? "" : "<IncludeFirst>" + low + end) +
               (high.empty() ? "" : "<IncludeAfter>" + high + end);
    }
    ScriptLine line(kind == ItemMark::Ranges ? "<Range>" : "<Value>");
    line.Field(low);
    if (kind == ItemMark::Ranges) line.Field(high);
    line.Optional(Escape(description));
    // Both fields appear as soon as one end is excluded: with the low end alone they are YES and
    // NO. A range without flags ends before them.
    if (kind == ItemMark::Ranges && value.flags != 0) {
        line.Field(YesOrNo((value.flags & RestrictionValue::kExcludesLow) != 0));
        line.Field(YesOrNo((value.flags & RestrictionValue::kExcludesHigh) != 0));
    }
    return line.Text() + end;
}

std::string RestrictionLines(const Tree& tree, uint16_t type) {
    const TypeRecord& record = tree.types[type];
    const bool areIncluded = record.restrictionMode.Has(RestrictionMode::Included);
    const std::string ignoresCase(YesOrNo(record.item.Has(ItemMark::IgnoreCase)));
    const std::string mode = areIncluded ? "INCLUDE" : "EXCLUDE";
    const ItemRecord* item = tree.ItemOf(type);

    // Ranges win over characters, and plain values remain when neither mark is set. The header
    // line depends on the same choice, and the kind must agree with it for the lines that follow.
    ItemMark kind = ItemMark::Values;
    std::string lines = "<ValueRestrictions>" + ignoresCase + "," + mode;
    if (record.item.Has(ItemMark::Ranges)) {
        kind = ItemMark::Ranges;
        lines = "<RangeRestrictions>" + mode;
    } else if (record.item.Has(ItemMark::Characters)) {
        kind = ItemMark::Characters;
        // Without a release text the field is still written, empty, so the mode keeps its place.
        const std::string_view release =
            item && HasReleaseText(record, *item) ? tree.Text(Pool::Texts, item->release) : std::string_view();
        lines = "<CharRestrictions>" + ignoresCase + "," + Escape(release) + "," + mode;
    }
    lines += kLineEnd;
    // A type without restrictions keeps the header line alone.
    if (const std::vector<Restriction>* restrictions = tree.RestrictionsOf(type)) {
        for (const Restriction& restriction : *restrictions) {
            lines += RestrictionLine(kind, areIncluded,
                                     RestrictionValue::Read(tree.Text(Pool::Restrictions, restriction.value)),
                                     tree.Text(Pool::RestrictionDescriptions, restriction.description));
        }
    }
    return lines;
}

}  // namespace

std::string ItemLines(TypeTreeHandle handle, const Tree& tree, uint16_t type) {
    const TypeRecord& record = tree.types[type];
    std::string line;
    // Numbers are asked for first, so the marks for text and dates count for items alone. A type
    // with neither record gives no lines, not even the header for restrictions.
    if (const NumberRecord* number = tree.NumberOf(type)) {
        line = NumberLine(handle, tree, type, *number);
    } else if (const ItemRecord* item = tree.ItemOf(type)) {
        line = record.item.Has(ItemMark::Text)       ? TextLine(tree, record, *item)
               : record.item.Has(ItemMark::DateTime) ? DateLine(tree, record, *item)
                                                     : SyntaxLine(record, *item);
    } else {
        return {};
    }
    return line + std::string(kLineEnd) + RestrictionLines(tree, type);
}

std::string DefaultValue(const Tree& tree, uint16_t type) {
    const NumberRecord* number = tree.NumberOf(type);
    const ItemRecord* item = tree.ItemOf(type);
    // A number's record goes before an item's. The stored text is answered as it is, neither
    // escaped nor read as a local text.
    const uint16_t id = number ? number->defaultValue : item ? item->defaultValue : uint16_t{0};
    return std::string(tree.Text(Pool::Syntax, id));
}

}  // namespace weft::treestore
