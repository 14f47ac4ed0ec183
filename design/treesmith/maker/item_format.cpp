/*
 * Hands a filled ItemFormat to the type store as one attribute record. ItemFormat::Write picks a
 * writer by item kind; the writer fills a zeroed record on its stack, mostly through the Put
 * helpers, and passes it to the matching Set function. The records hold bare pointers into the
 * format's strings, so those strings must not change between the Put calls and the Set call.
 */
#include "design/treesmith/maker/item_format.h"

#include "design/number_format.h"

namespace weft::treesmith {

namespace {

// The records refer to texts of the format, which is theirs while they are written.

void Put(std::string& text, char*& pointer, int16_t& length) {
    // An empty text still gives a pointer that is not null; only the length of 0 tells that there
    // is none.
    pointer = text.data();
    length = static_cast<int16_t>(text.size());
}

void Put(ItemFormat::SpecialText& special, char*& pointer, int16_t& length, int32_t& isRequired) {
    Put(special.text, pointer, length);
    isRequired = special.isRequired;
}

void Put(ItemFormat::Padding& pad, StructPadAttributes& record) {
    Put(pad.text, record.lpbyPad, record.nPadLen);
    record.wLength = static_cast<int16_t>(pad.size);
    record.byJustify = pad.side;
    record.byFill = pad.place;
    record.byPadFlags = pad.flags;
    record.byPadUsing = pad.unit;
}

// A template because the text and syntax records share these member names but not a type. The size
// fills both the plain and the byte limits: 1 to 8 gives wMin = wMinBytes = 1 and wMax = wMaxBytes
// = 8.
template <class Record>
void PutSizes(const ItemFormat& format, Record& record) {
    record.wMin = record.wMinBytes = format.size.minimum;
    record.wMax = record.wMaxBytes = format.size.maximum;
    record.wMinChars = format.characters.minimum;
    record.wMaxChars = format.characters.maximum;
    record.byLanguage = format.locale.language;
    record.byCharSet = format.locale.charSet;
}

/// What the pattern has in its place is for the time when the item has no value.
void PutSeparatorItem(ItemFormat::SeparatorItem& item, char*& text, int16_t& length, char*& standIn,
                      int16_t& standInLength, uint8_t& flags) {
    constexpr uint8_t kAtCursor = 0x40;
    // Without an item the separator from the pattern stays as it is.
    if (item.name.empty()) return;
    standIn = text;
    standInLength = length;
    Put(item.name, text, length);
    flags = static_cast<uint8_t>((flags & kSeparatorRequired) | kSeparatorByText | kSeparatorByItem |
                                 (item.isAtCursor ? kAtCursor : 0));
}

int WriteText(ItemFormat& format, TypeTreeHandle tree, uint16_t type) {
    StructTextAttributes record{};
    PutSizes(format, record);
    Put(format.none, record.lpbyBuildNone, record.nBuildNoneLen, record.bNoneRequired);
    record.bRelease = !format.allowedCharacters.empty();
    Put(format.allowedCharacters, record.lpbyReleaseName, record.nReleaseLen);
    Put(format.defaultValue, record.lpbyDefault, record.nDefaultLen);
    Put(format.pad, record.paPad);
    record.byBidiFlags = format.shaping;
    record.byBidiProperties = format.direction;
    return SetTextAttributes(tree, type, &record);
}

int WriteNumber(ItemFormat& format, TypeTreeHandle tree, uint16_t type) {
    StructNumberAttributes record{};
    NumberFormatTexts<char> texts;
    // Sign and places are set before the pattern is applied, so what Apply writes to the same
    // fields wins. PutSeparatorItem has to come after it, as it moves the separators found in the
    // record.
    record.bySign = format.sign;
    record.wRightMin = record.wRightMax = format.places;
    if (format.pattern) texts.Apply(*format.pattern, record);
    PutSeparatorItem(format.thousands, record.lpbyNumSep, record.nNumSepLen, record.lpbyNumDefault, record.nNumDefLen,
                     record.byNumSepFlags);
    PutSeparatorItem(format.fraction, record.lpbyDecSep, record.nDecSepLen, record.lpbyDecDefault, record.nDecDefLen,
                     record.byDecSepFlags);
    // Not always a range: a binary integer of size 4 in native order arrives here as wMin = 4 and
    // wMax = 1, the second being the byte order.
    record.wMin = format.first;
    record.wMax = format.second;
    record.wPresent = format.presentation;
    record.byLanguage = format.locale.language;
    record.byCharSet = format.locale.charSet;
    Put(format.zero, record.lpbyBuildZero, record.nBuildZeroLen, record.bZeroRequired);
    Put(format.none, record.lpbyBuildNone, record.nBuildNoneLen, record.bNoneRequired);
    Put(format.defaultValue, record.lpbyDefault, record.nDefaultLen);
    Put(format.pad, record.paPad);
    record.byBidiFlags = format.shaping;
    return SetNumberAttributes(tree, type, &record);
}

int WriteDate(ItemFormat& format, TypeTreeHandle tree, uint16_t type) {
    StructDateTimeAttributes record{};
    record.byLanguage = format.locale.language;
    record.byCharset = format.locale.charSet;
    // A date pattern that could not be parsed leaves the vector empty, and the record then gets a
    // length of 0.
    record.byDTDString = format.date.data();
    record.nDTLen = static_cast<int16_t>(format.date.size());
    record.nPresent = format.isBcd;
    Put(format.zero, record.byBuildZero, record.nBuildZeroLen, record.bZeroRequired);
    Put(format.none, record.byBuildNone, record.nBuildNoneLen, record.bNoneRequired);
    Put(format.defaultValue, record.byDefault, record.nDefaultLen);
    Put(format.pad, record.padattrib);
    return SetDateTimeAttributes(tree, type, &record);
}

int WriteSyntax(ItemFormat& format, TypeTreeHandle tree, uint16_t type) {
    StructSyntaxAttributes record{};
    PutSizes(format, record);
    Put(format.defaultValue, record.lpbyDefault, record.nDefaultLen);
    return SetSyntaxAttributes(tree, type, &record);
}

}  // namespace

bool ItemFormat::Write(TypeTreeHandle tree, uint16_t type, ItemKind kind) {
    // The kind is the index into this table and is not checked, so the order must follow the
    // values of ItemKind.
    constexpr int (*kWriters[])(ItemFormat&, TypeTreeHandle, uint16_t) = {WriteNumber, WriteText, WriteDate,
                                                                          WriteSyntax};
    return kWriters[kind](*this, tree, type) != 0;
}

}  // namespace weft::treesmith
