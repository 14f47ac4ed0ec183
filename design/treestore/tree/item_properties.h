// What the kinds of items have in common: how their records are read and replaced, and their padding.

#pragma once

#include "design/treestore/tree/caller_texts.h"
#include "design/treestore/tree/new_texts.h"
#include "design/treestore/tree/properties.h"
#include "host/bytes.h"

namespace weft::treestore {

/// Puts the record in place of the item's properties. Restriction values stay unless the kind changes.
void ReplaceItem(Tree& tree, uint16_t type, ItemMark kind, ItemRecord record);
void ReplaceNumber(Tree& tree, uint16_t type, NumberRecord record);

/// Runs `work` on the record of an item of this kind.
template <class Work>
int ReadItem(TypeTreeHandle handle, uint16_t type, ItemMark kind, Work&& work) {
    return WithType(handle, Access::Read, type, [&](const Tree& tree, uint16_t index) {
        const TypeRecord& record = tree.types[index];
        const ItemRecord* item = record.IsItem() && record.item.Has(kind) ? tree.ItemOf(index) : nullptr;
        if (item) work(tree, *item);
        return item ? 1 : 0;
    });
}

/// Runs `fill` on an empty record, which then replaces that of the item.
template <class Fill>
int WriteItem(TypeTreeHandle handle, uint16_t type, ItemMark kind, Fill&& fill) {
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        if (!tree.types[index].IsItem()) return 0;
        NewTexts texts(tree);
        ItemRecord item;
        fill(texts, item);
        ReplaceItem(tree, index, kind, std::move(item));
        texts.Keep();
        return 1;
    });
}

/// A text in the language and the character set of its item; 0 for an empty one.
template <class Record>
uint16_t AddLocalText(NewTexts& texts, const Record& record, std::string_view text) {
    return text.empty() ? 0 : texts.Add(Pool::Syntax, LocalText{record.language, record.charSet, text}.Pack());
}

/// Characters of a compiled date format.
size_t DateFormatLength(std::string_view format);

// ---- Padding

inline constexpr uint8_t kPadDefined = 0x80;
inline constexpr uint8_t kOtherPadFlags = 0x6E;  ///< mean the same in records of the tree and of the callers
enum Justification : uint8_t { kJustifyRight = 1, kJustifyLeft = 2 };
inline constexpr uint8_t kBehindSign = 16;

/// The size to which an item is padded; 0 when it is padded to its least content.
template <class Record>
uint16_t PadLength(const Tree& tree, const Record& record) {
    const std::string_view bytes = tree.Text(Pool::Syntax, record.pad);
    return bytes.size() < sizeof(uint16_t) ? 0 : LoadLe16(bytes.data());
}

template <class Record, class Char>
void SetPad(NewTexts& texts, Record& record, const PadAttributes<Char>& pad) {
    if ((pad.byPadFlags & kPadDefined) == 0) return;
    record.padFlags.bits = pad.byPadFlags & (kOtherPadFlags | kPadDefined);
    record.padFlags.Set(PadFlag::JustifyRight, pad.byJustify == kJustifyRight);
    record.padFlags.Set(PadFlag::BehindSign, pad.byFill == kBehindSign);
    record.padUsing = pad.byPadUsing;
    const std::string text = GivenText(pad.lpbyPad, pad.nPadLen);
    std::string bytes;
    AppendLe(bytes, static_cast<uint16_t>(pad.wLength));
    bytes += LocalText{record.language, record.charSet, text}.Pack();
    record.pad = texts.Add(Pool::Syntax, bytes);
}

template <class Record, class Char>
void GetPad(const Tree& tree, const Record& record, PadAttributes<Char>& pad) {
    pad.wLength = pad.nPadLen = 0;
    pad.byJustify = pad.byFill = pad.byPadFlags = 0;
    const std::string_view bytes = tree.Text(Pool::Syntax, record.pad);
    if (bytes.size() < sizeof(uint16_t) || !pad.lpbyPad) return;
    pad.wLength = static_cast<int16_t>(LoadLe16(bytes.data()));
    pad.byJustify = record.padFlags.Has(PadFlag::JustifyRight) ? kJustifyRight : kJustifyLeft;
    pad.byFill = record.padFlags.Has(PadFlag::BehindSign) ? kBehindSign : 0;
    pad.byPadFlags = (record.padFlags.bits & kOtherPadFlags) | kPadDefined;
    pad.byPadUsing = record.padUsing;
    const LocalText text = LocalText::Read(bytes.substr(sizeof(uint16_t)));
    GiveText(pad.lpbyPad, pad.nPadLen, text.text, RoomOf(pad.lpbyPad, kTreePadBuffer));
}

}  // namespace weft::treestore
