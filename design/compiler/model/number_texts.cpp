// How numbers in characters are spelled: the element row of Pool::Presentations, and the size where the digits fix it.

#include <algorithm>
#include <optional>

#include "design/compiler/model/item_properties.h"
#include "design/compiler/model/target_texts.h"
#include "design/compiler/model/types.h"
#include "formats/presentations.h"

namespace weft::compiler {
namespace {

/// Bits of byNumSepFlags and byDecSepFlags.
enum SeparatorFlag : uint8_t {
    kFromItem = 0x02,
    kPredefined = 0x04,
    kRequired = 0x08,
    kMarkedBefore = 0x10,
    kMarkedBehind = 0x20,
    kAtCursor = 0x40,
};

/// Values of bySign.
enum SignPlace : uint8_t {
    kDefaultLeading = 0,
    kDefaultTrailing = 1,
    kEachLeading = 2,
    kEachTrailing = 3,
    kOwnTexts = 4,
    kInLastDigit = 6  ///< of zoned numbers
};
/// Bits of bySignFlags: every value of that sign has the text.
enum SignFlag : uint8_t { kPlusRequired = 0x01, kMinusRequired = 0x02, kZeroRequired = 0x04, kAllRequired = 0x07 };

// The texts are views into the buffers of the attribute struct, so a Separator must not outlive
// them.
struct Separator {
    uint16_t kind;  ///< of a predefined one; the type of one from an item
    std::u16string_view text, standIn;
    uint8_t flags;

    bool IsAbsent() const { return text.empty() && kind == 0; }
};

// Reads the attributes of one number in two ways: Elements writes the row, FixedSize measures the
// same spelling. Elements moves its result out and is meant to be called once; FixedSize changes
// nothing and can be called before it.
class NumberSpelling {
  public:
    NumberSpelling(Compilation& c, CompiledType& type, const StructNumberAttributesEx& number, const ItemTexts& texts)
        : c_(c),
          type_(type),
          number_(number),
          texts_(texts),
          thousands_{number.wNumSepItem, TextView(number.lpbyNumSep), TextView(number.lpbyNumDefault),
                     number.byNumSepFlags},
          decimal_{number.wDecSepItem, TextView(number.lpbyDecSep), TextView(number.lpbyDecDefault),
                   number.byDecSepFlags} {}

    // Builds the row in a set order: texts for no value and for zero, leading signs, thousands
    // separator, decimal separator, trailing signs, end mark.
    std::vector<uint8_t> Elements() {
        AddText(NumberCode::None, TextView(number_.lpbyBuildNone));
        AddText(NumberCode::Zero, TextView(number_.lpbyBuildZero));
        AddLeadingSigns();
        // A separator from an item takes precedence over a text of its own, and that over a
        // predefined kind.
        if ((thousands_.flags & kFromItem) != 0) {
            AddItemSeparator(NumberCode::ItemThousands, thousands_);
        } else if (!thousands_.text.empty()) {
            AddSeparator(NumberCode::Thousands, thousands_.text, (thousands_.flags & kRequired) != 0);
        } else if (thousands_.kind >= 1 && thousands_.kind <= 4) {
            // Kinds 1 and 2 are a point, 3 and 4 a comma.
            AddSeparator(NumberCode::Thousands, thousands_.kind <= 2 ? u"." : u",", false);
        }
        AddDecimalSeparator();
        AddTrailingSigns();
        // A row without elements stays entirely empty and gets no end mark.
        if (!elements_.empty()) elements_.push_back(static_cast<uint8_t>(NumberCode::End));
        return std::move(elements_);
    }

    /// In bytes, where every value has the same one.
    std::optional<size_t> FixedSize() const {
        // Without an equal minimum and maximum the number of digits varies, and so does the size.
        // A maximum of 0 is not taken as a fixed length either.
        const bool isFixed = number_.wMax != 0 && number_.wMax == number_.wMin;
        if (!isFixed || !IsFixed(thousands_) || !IsFixed(decimal_)) return std::nullopt;
        const bool hasAllSigns = (number_.bySignFlags & kAllRequired) == kAllRequired;
        const bool hasFixedSigns =
            (number_.bySign >= kEachLeading && number_.bySign <= kOwnTexts) || number_.bySign == kInLastDigit;
        if (!hasFixedSigns && !(hasAllSigns && SignsHaveOneLength())) return std::nullopt;

        // Nine digits, two of them behind a decimal point, with thousands separators and bySign 3
        // in a character set of one byte: 9 digits, 2 thousands separators, 1 point and 1 sign
        // give 13, as in 1,234,567.89-.
        size_t size = number_.wMax * CharacterWidth(texts_.Charset());
        if (!thousands_.IsAbsent()) {
            const std::optional<size_t> left = LeftDigits();
            if (!left) return std::nullopt;
            // Every three digits take a separator except the leading group: 7 digits need 2, 6
            // need 1. The check for 0 keeps the unsigned subtraction from wrapping around.
            if (*left > 0) size += (*left - 1) / 3 * SeparatorSize(thousands_);
        }
        if (!decimal_.IsAbsent()) size += SeparatorSize(decimal_);
        // The plus sign is taken to be as long as the minus sign, so measuring one of them is
        // enough.
        if (number_.bySign == kEachLeading || number_.bySign == kEachTrailing) size += texts_(u"-").size();
        if (hasAllSigns) {
            size += texts_(number_.ssSignPlus.lpbyLeading).size() + texts_(number_.ssSignPlus.lpbyTrailing).size();
        }
        return size;
    }

  private:
    void Add(const NumberElement& element) { AppendNumberElement(elements_, element, c_.platform.order); }
    void Add(NumberCode code, std::u16string_view text) {
        const std::vector<uint8_t> bytes = texts_(text);
        Add({code, bytes});
    }
    void AddText(NumberCode code, std::u16string_view text) {
        if (!text.empty()) Add(code, text);
    }

    void AddLeadingSigns() {
        const uint8_t sign = number_.bySign;
        const uint8_t flags = number_.bySignFlags;
        // Trailing signs come through here as well. Their leading texts are used if there are any,
        // and AddSign passes over empty ones.
        if (sign != kDefaultLeading && sign != kEachLeading) {
            AddSign(NumberCode::LeadingSign, NumberCode::LeadingMinus, number_.ssSignMinus.lpbyLeading,
                    flags & kMinusRequired);
            AddSign(NumberCode::LeadingSign, NumberCode::LeadingPlus, number_.ssSignPlus.lpbyLeading,
                    flags & kPlusRequired);
            AddSign(NumberCode::LeadingSign, NumberCode::LeadingZero, number_.ssSignZero.lpbyLeading,
                    flags & kZeroRequired);
            return;
        }
        // With kDefaultLeading only the minus is marked as present in every value of its sign;
        // plus and zero get their text without the mark. kEachLeading marks all three.
        const bool everyValue = sign == kEachLeading;
        AddSign(NumberCode::LeadingSign, NumberCode::LeadingMinus, u"-", true);
        AddSign(NumberCode::LeadingSign, NumberCode::LeadingPlus, u"+", everyValue);
        AddSign(NumberCode::LeadingSign, NumberCode::LeadingZero, u"+", everyValue);
    }

    void AddTrailingSigns() {
        const uint8_t sign = number_.bySign;
        const uint8_t flags = number_.bySignFlags;
        // Mirrors AddLeadingSigns for the two trailing forms. For the remaining values of bySign
        // the texts come from the source.
        if (sign == kDefaultTrailing || sign == kEachTrailing) {
            const bool everyValue = sign == kEachTrailing;
            AddSign(NumberCode::TrailingSign, NumberCode::TrailingMinus, u"-", true);
            AddSign(NumberCode::TrailingSign, NumberCode::TrailingPlus, u"+", everyValue);
            AddSign(NumberCode::TrailingSign, NumberCode::TrailingZero, u"+", everyValue);
            return;
        }
        // A sign may have text on both sides. The trailing part then gets the "Too" code, which
        // tells a reader of the row that a leading part belongs to it.
        const auto trailing = [](const char16_t* leading, NumberCode alone, NumberCode too) {
            return TextView(leading).empty() ? alone : too;
        };
        AddSign(NumberCode::TrailingSign,
                trailing(number_.ssSignMinus.lpbyLeading, NumberCode::TrailingMinus, NumberCode::TrailingMinusToo),
                number_.ssSignMinus.lpbyTrailing, flags & kMinusRequired);
        AddSign(NumberCode::TrailingSign,
                trailing(number_.ssSignPlus.lpbyLeading, NumberCode::TrailingPlus, NumberCode::TrailingPlusToo),
                number_.ssSignPlus.lpbyTrailing, flags & kPlusRequired);
        // Zero has a single code here, whether or not it has a leading text.
        AddSign(NumberCode::TrailingSign, NumberCode::TrailingZero, number_.ssSignZero.lpbyTrailing,
                flags & kZeroRequired);
    }

    // The marker goes directly before the text that it qualifies. When the text is empty neither
    // is written, so a required flag without a text has no effect.
    void AddSign(NumberCode marker, NumberCode code, const char16_t* text, bool everyValue) {
        if (TextView(text).empty()) return;
        if (everyValue) Add({marker});
        Add(code, TextView(text));
    }

    void AddSeparator(NumberCode code, std::u16string_view text, bool isRequired) {
        const std::vector<uint8_t> bytes = texts_(text);
        NumberElement element{code, bytes};
        element.required = isRequired;
        Add(element);
    }

    void AddItemSeparator(NumberCode code, const Separator& separator) {
        const std::vector<uint8_t> bytes = texts_(separator.standIn);
        NumberElement element{code, bytes};
        element.required = (separator.flags & kRequired) != 0;
        element.atCursor = (separator.flags & kAtCursor) != 0;
        // Here `kind` is the number of a type in the tree, which is compiled on the spot so that
        // the element can refer to its number in the Compilation. With 0 the element names no
        // type.
        if (separator.kind != 0) {
            const auto compile = element.atCursor ? CompileUsedType : CompileType;
            element.type = static_cast<uint16_t>(compile(c_, *type_.tree, separator.kind));
        }
        Add(element);
    }

    void AddDecimalSeparator() {
        struct Predefined {
            std::u16string_view text;
            bool isRequired = false, isMarkedBefore = false, isMarkedBehind = false;
        };
        // Indexed by the predefined kind. Kind 1 is a required point; kind 3 is an optional point
        // with the mark before it; kind 5 is an optional comma with marks on both sides. The size
        // check below keeps larger kinds from reading past the table.
        constexpr Predefined kKinds[] = {
            {}, {u".", true}, {u","}, {u".", false, true}, {u",", false, true}, {u",", false, true, true}};
        const uint8_t flags = decimal_.flags;
        bool isMarkedBehind = (flags & kMarkedBehind) != 0;
        // The marks are single bytes in the row itself, and their position matters: this one has
        // to be written before the separator and kAfterDecimal behind it.
        if ((flags & kMarkedBefore) != 0) elements_.push_back(kBeforeDecimal);
        if ((flags & kFromItem) != 0) {
            AddItemSeparator(NumberCode::ItemDecimal, decimal_);
        } else if (!decimal_.text.empty()) {
            AddSeparator(NumberCode::Decimal, decimal_.text, (flags & kRequired) != 0);
        } else if (decimal_.kind != 0 && decimal_.kind < std::size(kKinds)) {
            const Predefined& kind = kKinds[decimal_.kind];
            // The flag may have written the mark already; it must not appear twice.
            if (kind.isMarkedBefore && (flags & kMarkedBefore) == 0) elements_.push_back(kBeforeDecimal);
            AddSeparator(NumberCode::Decimal, kind.text, kind.isRequired);
            isMarkedBehind |= kind.isMarkedBehind;
        }
        // Without a separator the row has to say where the fraction starts. With wRightMin 2 the
        // digits 12345 mean 123.45.
        if (number_.wRightMin != 0 && decimal_.IsAbsent()) {
            NumberElement element{NumberCode::ImpliedPlaces};
            element.places = static_cast<uint8_t>(number_.wRightMin);
            Add(element);
        }
        if (isMarkedBehind) elements_.push_back(kAfterDecimal);
    }

    // Compares the lengths in converted bytes, leading and trailing texts each on their own. When
    // it holds, FixedSize can measure the texts of the plus sign and let them stand for all three.
    bool SignsHaveOneLength() const {
        const auto sameLengths = [this](char16_t* StructSignStringEx::*text) {
            const size_t length = texts_(number_.ssSignPlus.*text).size();
            return texts_(number_.ssSignMinus.*text).size() == length &&
                   texts_(number_.ssSignZero.*text).size() == length;
        };
        return sameLengths(&StructSignStringEx::lpbyLeading) && sameLengths(&StructSignStringEx::lpbyTrailing);
    }

    static bool IsFixed(const Separator& separator) {
        // An absent separator adds nothing to any value, so it does not make the size vary.
        if (separator.IsAbsent()) return true;
        // The data decides which separator such an item holds, so its length is not known here.
        if ((separator.flags & kFromItem) != 0) return false;
        // A text of its own has one length, but it counts as fixed only if no value may leave it
        // out.
        if (!separator.text.empty()) return (separator.flags & kRequired) != 0;
        constexpr uint16_t kFixedKinds[] = {2, 4, 5, 7};
        return (separator.flags & kPredefined) != 0 &&
               std::ranges::find(kFixedKinds, separator.kind) != std::end(kFixedKinds);
    }
    size_t SeparatorSize(const Separator& separator) const {
        // A predefined separator has no text here and is measured as a comma, even where it is a
        // point.
        return texts_(separator.text.empty() ? u"," : separator.text).size();
    }
    /// Before the decimal separator.
    std::optional<size_t> LeftDigits() const {
        // FixedSize asks only after it has found wMin equal to wMax, so wMax is the exact number
        // of digits here. A fixed count on the left is taken as it is.
        if (number_.wLeftMin == number_.wLeftMax && number_.wLeftMin != 0) return number_.wLeftMin;
        // Otherwise a fixed fraction leaves the rest: 9 digits with 2 behind the separator have 7
        // before it. The second condition keeps the difference from becoming negative.
        if (number_.wRightMin == number_.wRightMax && number_.wRightMin <= number_.wMax) {
            return number_.wMax - number_.wRightMin;
        }
        // Without a decimal separator all digits count. With one, and a fraction that varies, the
        // answer is unknown and the number has no fixed size.
        return decimal_.IsAbsent() ? std::optional<size_t>(number_.wMax) : std::nullopt;
    }

    Compilation& c_;
    CompiledType& type_;
    const StructNumberAttributesEx& number_;
    const ItemTexts& texts_;
    const Separator thousands_, decimal_;
    // Grows as the Add functions are called, so their order is the order of the row.
    std::vector<uint8_t> elements_;
};

/// Numbers whose wPresent says that they may have a fraction, or are zoned.
bool HasFraction(uint16_t presentation) {
    return presentation == 1 || presentation == 2 || presentation == 4;
}

}  // namespace

// Expects minSize to be set already. It is replaced only when the spelling has a fixed size;
// maxSize stays as it was when neither branch below applies.
void CompileNumberText(Compilation& c, CompiledType& type, const StructNumberAttributesEx& number,
                       const ItemTexts& texts) {
    constexpr uint16_t kZonedPresentation = 2;
    NumberSpelling spelling(c, type, number, texts);

    ItemFields& item = type.record.item;
    // A pad at least as long as the most digits decides the size by itself. Length 12 with wMax 9
    // gives 12 bytes, or 24 when the pad counts characters of two bytes.
    const auto padLength = static_cast<uint16_t>(number.paPad.wLength);
    const bool countsCharacters = Flags<PadUsing>{number.paPad.byPadUsing}.Has(PadUsing::Characters);
    if (number.wMax != 0 && padLength >= number.wMax) {
        const size_t size = padLength * (countsCharacters ? CharacterWidth(texts.Charset()) : 1);
        // Sizes are stored in 16 bits; a larger product is held at 65535 instead of wrapping
        // around.
        item.maxSize = static_cast<uint16_t>(std::min<size_t>(size, UINT16_MAX));
    } else if (const std::optional<size_t> size = spelling.FixedSize()) {
        item.minSize = item.maxSize = static_cast<uint16_t>(std::min<size_t>(*size, UINT16_MAX));
    }
    const bool isWhole = number.wPresent == 0;
    item.minDigits = static_cast<uint8_t>(number.wMin);
    item.maxDigits = static_cast<uint8_t>(number.wMax);
    item.minIntDigits = static_cast<uint8_t>(number.wLeftMin);
    // In a whole number all digits can stand on the left, so wLeftMax 0 with wMax 9 still allows
    // 9.
    item.maxIntDigits = static_cast<uint8_t>(isWhole ? std::max(number.wLeftMax, number.wMax) : number.wLeftMax);
    // Other presentations keep the fraction digits that the item had.
    if (HasFraction(number.wPresent)) {
        item.minFracDigits = static_cast<uint8_t>(number.wRightMin);
        item.maxFracDigits = static_cast<uint8_t>(number.wRightMax);
    }
    item.flags.Set(ItemFlag::Zoned, number.wPresent == kZonedPresentation);
    // Only a sign within the last digit needs the flag; signs that are written as text are
    // described by the presentation row.
    item.flags.Set(ItemFlag::Signed, number.bySign == kInLastDigit);

    // Comes after FixedSize and may compile the types of separators that are items. The row is
    // interned even when it is empty.
    item.presentation = c.Intern(Pool::Presentations, ByteView(spelling.Elements()));
}

}  // namespace weft::compiler
