/*
 * Turns the attributes that a type tree keeps for an item into the item fields of the compiled
 * record. CompileItem picks a function by the item's kind; each one lends buffers to a call that
 * fills an attribute struct, resolves the character set, and then stores sizes directly and texts
 * through the shared pools. The character set has to be resolved before any text is converted. For
 * numbers and dates the pad is compiled after the sizes, because a padded size can raise the
 * maximum. An unknown character set on the way becomes a CompileError with the tree's file.
 */
#include "design/compiler/model/item_properties.h"

#include <algorithm>

#include "design/compiler/model/target_texts.h"
#include "design/compiler/model/types.h"
#include "formats/literals.h"
#include "formats/presentations.h"

namespace weft::compiler {
namespace {

/// Bits of byPadFlags and byFill.
constexpr uint8_t kPadGiven = 0x80, kPadAnywhere = 0x20, kPadInCharacters = 0x40, kPadChoice1 = 0x02,
                  kPadChoice2 = 0x04, kPadChoice3 = 0x08, kNoFill = 0x10, kJustifyRight = 0x01;

// The returned struct only points into `buffers`, so the caller keeps them alive until the pad has
// been compiled.
StructPadAttributesEx PadBuffers(TextBuffers& buffers) {
    StructPadAttributesEx pad{};
    pad.lpbyPad = buffers.Next();
    pad.nPadLen = TextBuffers::kBytes;
    return pad;
}

// The byte is taken over bit by bit, so its bits have to agree with PadUsing; zero stands for
// WholePads.
void SetPadUsing(ItemFields& item, const StructPadAttributesEx& pad) {
    item.padUsing.bits = pad.byPadUsing != 0 ? pad.byPadUsing : static_cast<uint8_t>(PadUsing::WholePads);
}

void CompilePad(Compilation& c, ItemFields& item, const StructPadAttributesEx& pad, const ItemTexts& texts) {
    SetPadUsing(item, pad);
    // Without a pad only padUsing is set. The pad flags, the pad and paddedSize keep what they
    // had.
    if ((pad.byPadFlags & kPadGiven) == 0) return;
    item.padFlags.Set(PadFlag::Padded);
    item.padFlags.Set(PadFlag::OnTheLeft, (pad.byJustify & kJustifyRight) != 0);
    // This bit and kPadAnywhere are inverted: a set bit in the source clears the flag in the item.
    // With byPadFlags 0xC0 the item is Padded, InFixedGroup and InCharacters, and its paddedSize
    // is 0.
    item.padFlags.Set(PadFlag::Fill, (pad.byFill & kNoFill) == 0);
    item.padFlags.Set(PadFlag::InFixedGroup, (pad.byPadFlags & kPadAnywhere) == 0);
    item.padFlags.Set(PadFlag::InCharacters, (pad.byPadFlags & kPadInCharacters) != 0);
    item.padFlags.Set(PadFlag::Choice1, (pad.byPadFlags & kPadChoice1) != 0);
    item.padFlags.Set(PadFlag::Choice2, (pad.byPadFlags & kPadChoice2) != 0);
    item.padFlags.Set(PadFlag::Choice3, (pad.byPadFlags & kPadChoice3) != 0);
    item.pad = c.Intern(Pool::Literals, ByteView(WritePadText(texts(pad.lpbyPad), c.platform.order)));
    // A length in characters gives no size in bytes here. The 0 keeps it from raising maxSize when
    // CompileNumber and CompileDate take the larger of the two.
    item.paddedSize = (pad.byPadFlags & kPadInCharacters) != 0 ? 0 : static_cast<uint16_t>(pad.wLength);
}

/// Gives the item its character set and returns what texts in it need.
ItemTexts SetCharset(const Compilation& c, ItemFields& item, uint8_t language, CharsetCode charset) {
    item.language = language;
    // Texts are converted to the resolved character set, not to the code that the source gives.
    // The result depends on the language too.
    item.charset = c.Resolve(charset, language);
    return {c, item.charset};
}

void CompileText(Compilation& c, CompiledType& type) {
    TextBuffers buffers;
    StructTextAttributesEx text{};
    // The struct borrows these buffers, and the views made from it later still read them, so
    // `buffers` lives as long as the function.
    text.lpbyBuildNone = buffers.Next();
    text.lpbyDefault = buffers.Next();
    text.nBuildNoneLen = text.nDefaultLen = TextBuffers::kBytes;
    text.paPad = PadBuffers(buffers);
    if (!GetTextAttributesEx(type.tree->handle, type.source, &text)) FailType(*type.tree, type.source);

    ItemFields& item = type.record.item;
    const ItemTexts texts = SetCharset(c, item, text.byLanguage, text.byCharSet);
    item.minSize = text.wMin;
    item.maxSize = text.wMax;
    item.textPresentation = text.wPresent;
    item.minChars = text.wMinChars;
    item.maxChars = text.wMaxChars;
    const std::vector<uint8_t> none = texts(text.lpbyBuildNone);
    // An empty text for "no value" leaves the presentation as it was, whereas the default is
    // interned even when it is empty.
    if (!none.empty()) item.presentation = c.Intern(Pool::Presentations, ByteView(WriteNoneText(none)));
    item.defaultValue = c.Intern(Pool::Restrictions, ByteView(texts(text.lpbyDefault)));
    if (!type.Is(TypeClass::Binary)) return CompilePad(c, item, text.paPad, texts);

    // Binary text is padded with one raw zero byte that bypasses the character set. Of the
    // source's pad only byPadUsing counts, and the padded size is the maximum: wMax 10 gives
    // paddedSize 10.
    constexpr uint8_t kZero = 0;
    SetPadUsing(item, text.paPad);
    item.padFlags.Set(PadFlag::Padded);
    item.pad = c.Intern(Pool::Literals, ByteView(WritePadText({&kZero, 1}, c.platform.order)));
    item.paddedSize = text.wMax;
}

void CompileBinaryNumber(ItemFields& item, const StructNumberAttributesEx& number) {
    enum Presentation : uint16_t { kInteger = 0, kFloat = 3, kPacked = 4, kOwnSize = 5 };
    enum Sign : uint8_t { kPlusCMinusD = 3, kUnsigned = 4, kSigned = 6 };
    enum IntegerOrder : uint16_t { kBigEndian = 2, kLittleEndian = 3 };

    // The caller has already stored wMin as minSize, so minimum and maximum are equal except for
    // kOwnSize, where wMax is the upper limit.
    item.maxSize = number.wPresent == kOwnSize ? number.wMax : number.wMin;
    if (number.wPresent == kInteger) {
        // For integers wMax holds the byte order instead of a size. With wMin 4, wMax 3 and bySign
        // 6 the item is a signed little-endian integer of 4 bytes; a wMax other than 2 or 3 leaves
        // both order flags clear.
        item.flags.Set(ItemFlag::Signed, number.bySign == kSigned);
        item.flags.Set(ItemFlag::BigEndian, number.wMax == kBigEndian);
        item.flags.Set(ItemFlag::LittleEndian, number.wMax == kLittleEndian);
        return;
    }
    item.minFracDigits = item.maxFracDigits = static_cast<uint8_t>(number.wRightMin);
    const BinaryKind kind = number.wPresent == kFloat    ? BinaryKind::Float
                            : number.wPresent == kPacked ? BinaryKind::Packed
                                                         : BinaryKind::BinaryCoded;
    // The kind shares a byte with the item flags. It is added with OR so that IgnoreCase, which
    // CompileItem sets earlier, survives.
    item.flags.bits = static_cast<uint8_t>(item.flags.bits | static_cast<uint8_t>(kind));
    if (kind != BinaryKind::Packed) return;
    // bySign 3 sets both flags, 4 sets neither, and other values set MinusD alone.
    item.format.Set(ItemFormat::PlusC, number.bySign == kPlusCMinusD);
    item.format.Set(ItemFormat::MinusD, number.bySign != kUnsigned);
}

void CompileNumber(Compilation& c, CompiledType& type) {
    TextBuffers buffers;
    StructNumberAttributesEx number{};
    for (StructSignStringEx* sign : {&number.ssSignPlus, &number.ssSignMinus, &number.ssSignZero}) {
        sign->lpbyLeading = buffers.Next();
        sign->lpbyTrailing = buffers.Next();
        sign->nLeadingLen = sign->nTrailingLen = TextBuffers::kBytes;
    }
    // Each text in this list also needs its length set below; the two have to be extended
    // together.
    for (char16_t* StructNumberAttributesEx::*text :
         {&StructNumberAttributesEx::lpbyBuildZero, &StructNumberAttributesEx::lpbyBuildNone,
          &StructNumberAttributesEx::lpbyNumSep, &StructNumberAttributesEx::lpbyDecSep,
          &StructNumberAttributesEx::lpbyNumDefault, &StructNumberAttributesEx::lpbyDecDefault,
          &StructNumberAttributesEx::lpbyDefault}) {
        number.*text = buffers.Next();
    }
    number.nBuildZeroLen = number.nBuildNoneLen = number.nNumSepLen = number.nDecSepLen = TextBuffers::kBytes;
    number.nNumDefLen = number.nDecDefLen = number.nDefaultLen = TextBuffers::kBytes;
    number.paPad = PadBuffers(buffers);
    if (!GetNumberAttributesEx(type.tree->handle, type.source, &number)) FailType(*type.tree, type.source);

    ItemFields& item = type.record.item;
    const ItemTexts texts = SetCharset(c, item, number.byLanguage, number.byCharSet);
    item.defaultValue = c.Intern(Pool::Restrictions, ByteView(texts(number.lpbyDefault)));
    item.minSize = number.wMin;
    if (type.Is(TypeClass::Binary)) return CompileBinaryNumber(item, number);
    // For numbers in characters wMin counts characters, so 5 in a character set of two bytes
    // becomes 10. This has to happen before CompileNumberText, which replaces minSize when the
    // spelling has a fixed size.
    item.minSize = static_cast<uint16_t>(number.wMin * CharacterWidth(item.charset));
    CompileNumberText(c, type, number, texts);
    CompilePad(c, item, number.paPad, texts);
    // The pad can be wider than the number itself, and the field has to hold the padded form.
    item.maxSize = std::max(item.maxSize, item.paddedSize);
}

void CompileDate(Compilation& c, CompiledType& type) {
    TextBuffers buffers;
    StructDateTimeAttributesEx date{};
    // The struct declares this one text as bytes, while the buffers hand out UTF-16 units.
    date.byDTDString = reinterpret_cast<uint8_t*>(buffers.Next());
    date.byBuildZero = buffers.Next();
    date.byBuildNone = buffers.Next();
    date.byDefault = buffers.Next();
    date.nDTLen = date.nBuildZeroLen = date.nBuildNoneLen = date.nDefaultLen = TextBuffers::kBytes;
    date.padattrib = PadBuffers(buffers);
    if (!GetDateTimeAttributesEx(type.tree->handle, type.source, &date)) FailType(*type.tree, type.source);

    ItemFields& item = type.record.item;
    const ItemTexts texts = SetCharset(c, item, date.byLanguage, date.byCharset);
    CompileDateText(c, type, date, texts);
    item.defaultValue = c.Intern(Pool::Restrictions, ByteView(texts(date.byDefault)));
    CompilePad(c, item, date.padattrib, texts);
    // A maximum of 0 stays 0 instead of turning into the padded size.
    if (item.maxSize != 0) item.maxSize = std::max(item.maxSize, item.paddedSize);
    if (!type.Is(TypeClass::Binary)) return;
    const BinaryKind kind = date.nPresent != 0 ? BinaryKind::BinaryCoded : BinaryKind::Packed;
    item.flags.bits = static_cast<uint8_t>(item.flags.bits | static_cast<uint8_t>(kind));
}

// Syntax items have neither pad nor presentation here: sizes, character set and default are all
// that is taken over.
void CompileSyntaxItem(Compilation& c, CompiledType& type) {
    TextBuffers buffers;
    StructSyntaxAttributesEx syntax{};
    syntax.lpbyDefault = buffers.Next();
    syntax.nDefaultLen = TextBuffers::kBytes;
    if (!GetSyntaxAttributesEx(type.tree->handle, type.source, &syntax)) FailType(*type.tree, type.source);

    ItemFields& item = type.record.item;
    const ItemTexts texts = SetCharset(c, item, syntax.byLanguage, syntax.byCharSet);
    item.minSize = syntax.wMin;
    item.maxSize = syntax.wMax;
    item.minChars = syntax.wMinChars;
    item.maxChars = syntax.wMaxChars;
    item.defaultValue = c.Intern(Pool::Restrictions, ByteView(texts(syntax.lpbyDefault)));
}

}  // namespace

void CompileItem(Compilation& c, CompiledType& type, const StructTypeInfo& info) {
    // Set before the kind is chosen, as it applies to all of them; the functions below only add to
    // the flags or set other ones.
    type.record.item.flags.Set(ItemFlag::IgnoreCase, info.bIgnoreCase != 0);
    try {
        switch (info.byItemType) {
            case kItemText:
                return CompileText(c, type);
            case kItemDateTime:
                return CompileDate(c, type);
            case kItemSyntax:
                return CompileSyntaxItem(c, type);
            // Whatever is not text, date or syntax is read as a number.
            default:
                return CompileNumber(c, type);
        }
    } catch (const UnknownCharset&) {
        // The exception can come from resolving the character set or from converting a text. Here
        // it gets the file, which the code that threw it does not know.
        throw CompileError{kCompileBadTree, ToUtf16(type.tree->file)};
    }
}

}  // namespace weft::compiler
