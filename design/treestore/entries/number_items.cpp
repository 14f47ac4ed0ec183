// The properties of number items.

#include <array>

#include "design/treestore/schemas/kept_trees.h"
#include "design/treestore/tree/item_properties.h"
#include "design/treestore/tree/separators.h"

using namespace weft;
using namespace weft::treestore;

namespace {

// ---- Signs: a row of tagged texts, {tag, 16-bit length, text}, without those that are empty

/// The texts of the three signs in the order of their tags, which begin at 1.
template <class Char, class Number, class Work>
void EachSignText(Number& number, Work&& work) {
    // Tags run 1 and 2 for the leading and trailing text of plus, 3 and 4 for minus, 5 and 6 for
    // zero. They are stored in the tree's texts, so this order must not change. Number is deduced
    // as const or not, which lets the same walk serve PackSigns and the filling of a caller's
    // record.
    uint8_t tag = 1;
    for (auto* sign : {&number.ssSignPlus, &number.ssSignMinus, &number.ssSignZero}) {
        work(tag++, sign->lpbyLeading, sign->nLeadingLen);
        work(tag++, sign->lpbyTrailing, sign->nTrailingLen);
    }
}

// Three signs, each with a leading and a trailing text.
constexpr size_t kSignTexts = 6;

// Reads what PackSigns writes. The result is indexed by tag, so slot 0 stays empty, as does the
// slot of a sign that was left out; if a tag occurs twice, the later text wins. The bytes 02 01 00
// 2D put "-" in slot 2. The views point into the given bytes and must not outlive them.
std::array<std::string_view, kSignTexts + 1> SignTexts(std::string_view bytes) {
    std::array<std::string_view, kSignTexts + 1> texts;
    constexpr size_t kHeader = 3;
    while (bytes.size() >= kHeader) {
        const uint8_t tag = static_cast<uint8_t>(bytes[0]);
        if (tag == 0 || tag > kSignTexts) {
            // After an unknown tag the next byte is tried as one. Each round drops at least a
            // byte, so the loop ends on any input.
            bytes.remove_prefix(1);
            continue;
        }
        // A length that runs past the end is cut to what is left: 10 with 4 bytes remaining reads
        // 4. This also keeps remove_prefix within its bounds.
        const size_t length = std::min<size_t>(LoadLe16(bytes.data() + 1), bytes.size() - kHeader);
        texts[tag] = bytes.substr(kHeader, length);
        bytes.remove_prefix(kHeader + length);
    }
    return texts;
}

template <class Char>
std::string PackSigns(const NumberAttributes<Char>& from) {
    std::string bytes;
    EachSignText<Char>(from, [&](uint8_t tag, const Char* text, int16_t length) {
        const std::string sign = GivenText(text, length);
        if (sign.empty()) return;
        // The length field has 16 bits, and the cast below would cut a longer one. SetNumber packs
        // the signs before it replaces anything, so the type still has its old number record when
        // this throws.
        if (sign.size() > UINT16_MAX) throw TreeRefusal{};
        bytes += static_cast<char>(tag);
        AppendLe(bytes, static_cast<uint16_t>(sign.size()));
        bytes += sign;
    });
    return bytes;
}

// ---- `required` of the record: the text for zero, that for none, and three flags of signs

constexpr uint8_t kZeroRequired = 0x01, kNoneRequired = 0x02;
// The sign flags sit in bits 2 to 4, above the two flags for zero and none. Sign flags of 5 with
// zero required are stored as 0x15, and shifting that right by 2 under the mask gives 5 again.
constexpr uint8_t kSignFlags = 0x07, kSignFlagsShift = 2;

constexpr uint8_t kUsingBytes = 1, kUsingCharacters = 2;

template <class Char>
void GiveSeparator(const SeparatorValue& value, Char* text, int16_t& length, Char* standIn, int16_t& standInLength,
                   uint16_t& item, uint8_t& flags) {
    GiveText(text, length, value.text, RoomOf(text, kTreeSeparatorBuffer));
    GiveText(standIn, standInLength, value.standIn, RoomOf(standIn, kTreeSeparatorBuffer));
    item = value.item;
    flags = value.flags.bits;
}

// Answers 0 for a null record, a type that is no item and an item without number properties. The
// record is input as well as output: its buffers, and the lengths of its signs, are looked at
// before they are filled.
template <class Char>
int GetNumber(TypeTreeHandle handle, uint16_t type, NumberAttributes<Char>* out) {
    if (!out) return 0;
    return WithType(handle, Access::Read, type, [&](const Tree& tree, uint16_t index) {
        const NumberRecord* number = tree.types[index].IsItem() ? tree.NumberOf(index) : nullptr;
        if (!number) return 0;
        out->wMin = number->minimum;
        out->wMax = number->maximum;
        out->wLeftMin = number->leftMinimum;
        out->wLeftMax = number->leftMaximum;
        out->wRightMin = number->rightMinimum;
        out->wRightMax = number->rightMaximum;
        out->wPresent = number->present;
        out->byLanguage = number->language;
        out->byCharSet = number->charSet;
        out->bySign = number->sign;
        out->bySignFlags = (number->required >> kSignFlagsShift) & kSignFlags;
        out->byBidiFlags = number->bidiFlags;

        // Lengths are counted in characters unless the call says otherwise, as the one for the
        // default value does.
        const auto give = [&](Char* buffer, int16_t& length, std::string_view text, Count count = Count::Characters) {
            GiveText(buffer, length, text, RoomOf(buffer, kTreeTextBuffer), count);
        };
        // The zero and none texts are stored packed as a LocalText, of which only the text part is
        // handed out.
        const auto local = [&](uint16_t id) { return LocalText::Read(tree.Text(Pool::Syntax, id)).text; };
        give(out->lpbyDefault, out->nDefaultLen, tree.Text(Pool::Syntax, number->defaultValue), Count::Bytes);
        give(out->lpbyBuildZero, out->nBuildZeroLen, local(number->zero));
        give(out->lpbyBuildNone, out->nBuildNoneLen, local(number->none));
        out->bZeroRequired = (number->required & kZeroRequired) != 0;
        out->bNoneRequired = (number->required & kNoneRequired) != 0;

        const auto signs = SignTexts(tree.Text(Pool::Syntax, number->signTexts));
        EachSignText<Char>(*out, [&](uint8_t tag, Char*& buffer, int16_t& length) {
            // A positive length on entry asks for a buffer to be provided for this sign. It has to
            // be tested before GiveText, which sets the length to that of the text given.
            if (length > 0) ProvideBuffer(buffer, signs[tag]);
            GiveText(buffer, length, signs[tag], RoomOf(buffer, kTreePadBuffer));
        });
        GiveSeparator(ReadSeparator(tree, *number, number->thousands), out->lpbyNumSep, out->nNumSepLen,
                      out->lpbyNumDefault, out->nNumDefLen, out->wNumSepItem, out->byNumSepFlags);
        GiveSeparator(ReadSeparator(tree, *number, number->decimal), out->lpbyDecSep, out->nDecSepLen,
                      out->lpbyDecDefault, out->nDecDefLen, out->wDecSepItem, out->byDecSepFlags);
        GetPad(tree, *number, out->paPad);
        return 1;
    });
}

// Builds a whole new record and swaps it in at the end, so the caller has to fill in every field:
// nothing is merged with the number properties that the item had. To change one value, read with
// GetNumber first.
template <class Char>
int SetNumber(TypeTreeHandle handle, uint16_t type, const NumberAttributes<Char>* from) {
    if (!from) return 0;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        if (!tree.types[index].IsItem()) return 0;
        NewTexts texts(tree);
        NumberRecord number;
        number.minimum = from->wMin;
        number.maximum = from->wMax;
        number.leftMinimum = from->wLeftMin;
        number.leftMaximum = from->wLeftMax;
        number.rightMinimum = from->wRightMin;
        number.rightMaximum = from->wRightMax;
        number.present = from->wPresent;
        number.language = from->byLanguage;
        number.charSet = from->byCharSet;
        number.sign = from->bySign;
        number.bidiFlags = from->byBidiFlags;

        // The calls from here on are handed the half-built record, so its language and character
        // set have to be filled in above them.
        number.defaultValue = texts.Add(Pool::Syntax, GivenText(from->lpbyDefault, from->nDefaultLen));
        number.zero = AddLocalText(texts, number, GivenText(from->lpbyBuildZero, from->nBuildZeroLen));
        number.none = AddLocalText(texts, number, GivenText(from->lpbyBuildNone, from->nBuildNoneLen));
        // Masked before the shift, so stray bits of the caller cannot reach beyond bit 4.
        number.required = static_cast<uint8_t>((from->bySignFlags & kSignFlags) << kSignFlagsShift);
        // A text can be required only if there is one: with the flag set but no zero text stored,
        // the id is 0 and the flag is dropped. The same goes for none.
        if (number.zero != 0 && from->bZeroRequired) number.required |= kZeroRequired;
        if (number.none != 0 && from->bNoneRequired) number.required |= kNoneRequired;
        number.signTexts = texts.Add(Pool::Syntax, PackSigns(*from));

        const SeparatorValue thousands{{from->byNumSepFlags},
                                       from->wNumSepItem,
                                       GivenText(from->lpbyNumSep, from->nNumSepLen),
                                       GivenText(from->lpbyNumDefault, from->nNumDefLen)};
        const SeparatorValue decimal{{from->byDecSepFlags},
                                     from->wDecSepItem,
                                     GivenText(from->lpbyDecSep, from->nDecSepLen),
                                     GivenText(from->lpbyDecDefault, from->nDecDefLen)};
        number.thousands = MakeSeparator(texts, tree, index, number, thousands, Use::Thousands);
        number.decimal = MakeSeparator(texts, tree, index, number, decimal, Use::Decimal);
        SetPad(texts, number, from->paPad);
        // Comes after SetPad, so that this value stands. The characters bit wins and anything
        // without it means bytes: 3 becomes 2, and 0 becomes 1.
        number.padUsing = (from->paPad.byPadUsing & kUsingCharacters) != 0 ? kUsingCharacters : kUsingBytes;
        ReplaceNumber(tree, index, std::move(number));
        // Last of all, once the record that holds the ids of the new texts is in place.
        texts.Keep();
        return 1;
    });
}

}  // namespace

extern "C" {

int GetNumberAttributesEx(TypeTreeHandle handle, uint16_t type, StructNumberAttributesEx* record) {
    // Handles of trees that a schema backs are answered by another store and have to be sorted out
    // before GetNumber, which works on the records of a Tree.
    if (IsXmlTypeTree(handle)) return __GetNumberAttributesEx(handle, type, record);
    return GetNumber(handle, type, record);
}
int GetNumberAttributes(TypeTreeHandle handle, uint16_t type, StructNumberAttributes* record) {
    if (IsXmlTypeTree(handle)) return GetKept(handle, type, record);
    return GetNumber(handle, type, record);
}
int SetNumberAttributesEx(TypeTreeHandle handle, uint16_t type, const StructNumberAttributesEx* record) {
    return SetNumber(handle, type, record);
}
int SetNumberAttributes(TypeTreeHandle handle, uint16_t type, const StructNumberAttributes* record) {
    return SetNumber(handle, type, record);
}

}  // extern "C"
