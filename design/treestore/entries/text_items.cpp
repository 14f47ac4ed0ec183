// The properties of text items and of syntax items.

#include "design/treestore/schemas/kept_trees.h"
#include "design/treestore/tree/item_properties.h"

using namespace weft;
using namespace weft::treestore;

namespace {

template <class Attributes>
void GetDefault(const Tree& tree, const ItemRecord& item, Attributes& out) {
    // A negative length means no room. Cast directly, -1 would become the largest size_t.
    const size_t room = static_cast<size_t>(std::max<int16_t>(out.nDefaultLen, 0));
    GiveWholeText(out.lpbyDefault, out.nDefaultLen, tree.Text(Pool::Syntax, item.defaultValue), room);
}

/// Where a text of a text item goes, null when it is not wanted.
template <class Char>
Char* BufferFor(std::string_view text, Char*& buffer, int16_t length) {
    // A wide record's buffer is used as it is, whatever its length. A narrow one with a length of
    // 0 or less asks for no text; otherwise the buffer goes through ProvideBuffer first.
    if (kIsWide<Char>) return buffer;
    if (length <= 0) return nullptr;
    ProvideBuffer(buffer, text);
    return buffer;
}

template <class Char>
void GetNone(const Tree& tree, const ItemRecord& item, TextAttributes<Char>& out) {
    const LocalText none = LocalText::Read(tree.Text(Pool::Syntax, item.none));
    Char* buffer = BufferFor(none.text, out.lpbyBuildNone, out.nBuildNoneLen);
    // Worked out before the copy, which is handed the same length field. A length of 0 or less
    // falls back to the standard text buffer size, which matters for wide records, as their buffer
    // is passed on even then.
    const size_t room = out.nBuildNoneLen > 0 ? static_cast<size_t>(out.nBuildNoneLen) : size_t{kTreeTextBuffer};
    // Cleared ahead of the early return, so a record without a none text never says that one is
    // required.
    out.bNoneRequired = 0;
    GiveWholeText(buffer, out.nBuildNoneLen, none.text, room);
    if (out.nBuildNoneLen == 0) return;
    // GetText has already filled these two from the item. The none text carries its own language
    // and character set, and they replace the item's, but only when its length is not 0 after the
    // copy.
    out.byLanguage = none.language;
    out.byCharSet = none.charSet;
    out.bNoneRequired = item.RequiresNone();
}

// The value of a release character is a text or that of an item type.

template <class Char>
void GetRelease(const Tree& tree, const ItemRecord& item, TextAttributes<Char>& out) {
    const bool isItem = item.release != 0 && item.flags.Has(ItemFlag::NoneRequired);
    const std::string text =
        isItem ? RelativeName(tree, item.owner, item.release) : std::string(tree.Text(Pool::Texts, item.release));
    // Takes the length as the caller gave it, so it has to come before GiveText is handed that
    // field.
    Char* buffer = BufferFor(text, out.lpbyReleaseName, out.nReleaseLen);
    GiveText(buffer, out.nReleaseLen, text, RoomOf(buffer, kTreeTextBuffer), Count::Bytes);
    // A release item counts even when its name has no length; a literal needs a length other than
    // 0.
    out.bRelease = isItem || out.nReleaseLen != 0;
    // The tree stores an index from 0 and the record a handle from 1, so index 5 is given as 6. 0
    // tells the caller that the release is not an item.
    out.hReleaseItem = isItem ? item.release + 1 : 0;
}

template <class Char>
void SetRelease(NewTexts& texts, ItemRecord& item, const TextAttributes<Char>& from) {
    // When the record has no release, item.release is left alone and no text is added.
    if (!from.bRelease) return;
    // A handle takes precedence over the name, which is then not read at all. The flag passed
    // along tells an item index from a text id, since both go into the same field.
    if (from.hReleaseItem != 0) return item.SetRelease(from.hReleaseItem - 1, true);
    item.SetRelease(texts.Add(Pool::Texts, GivenText(from.lpbyReleaseName, from.nReleaseLen)), false);
}

template <class Char>
int GetText(TypeTreeHandle handle, uint16_t type, TextAttributes<Char>* out) {
    if (!out) return 0;
    return ReadItem(handle, type, ItemMark::Text, [&](const Tree& tree, const ItemRecord& item) {
        // The byte limits are given under two names, but SetText reads only wMinBytes and
        // wMaxBytes. A caller who changes just wMin or wMax changes nothing.
        out->wMin = out->wMinBytes = item.minimum;
        out->wMax = out->wMaxBytes = item.maximum;
        out->wMinChars = item.minChars;
        out->wMaxChars = item.maxChars;
        out->wPresent = item.present;
        out->byLanguage = item.language;
        out->byCharSet = item.charSet;
        out->byBidiFlags = item.bidiFlags;
        out->byBidiProperties = item.bidiProperties;
        // The result is dropped because the call is made for the record's own pointer, which
        // GetDefault reads next. The two must stay in this order.
        BufferFor(tree.Text(Pool::Syntax, item.defaultValue), out->lpbyDefault, out->nDefaultLen);
        GetDefault(tree, item, *out);
        GetNone(tree, item, *out);
        GetRelease(tree, item, *out);
        GetPad(tree, item, out->paPad);
    });
}

template <class Char>
int SetText(TypeTreeHandle handle, uint16_t type, const TextAttributes<Char>* from) {
    if (!from) return 0;
    return WriteItem(handle, type, ItemMark::Text, [&](NewTexts& texts, ItemRecord& item) {
        // Texts are added through `texts`, and the item receives only their ids. The limits are
        // taken over without a check of minimum against maximum.
        item.minimum = from->wMinBytes;
        item.maximum = from->wMaxBytes;
        item.minChars = from->wMinChars;
        item.maxChars = from->wMaxChars;
        item.present = from->wPresent;
        item.language = from->byLanguage;
        item.charSet = from->byCharSet;
        item.bidiFlags = from->byBidiFlags;
        item.bidiProperties = from->byBidiProperties;
        item.defaultValue = texts.Add(Pool::Syntax, GivenText(from->lpbyDefault, from->nDefaultLen));
        item.none = AddLocalText(texts, item, GivenText(from->lpbyBuildNone, from->nBuildNoneLen));
        // A none can only be required where there is one: with item.none at 0 the flag goes off,
        // whatever the caller asked for.
        item.flags.Set(ItemFlag::NoneRequired, item.none != 0 && from->bNoneRequired);
        SetRelease(texts, item, *from);
        SetPad(texts, item, from->paPad);
    });
}

template <class Char>
int GetSyntax(TypeTreeHandle handle, uint16_t type, SyntaxAttributes<Char>* out) {
    if (!out) return 0;
    // Unlike GetText, this provides no buffer for the default: narrow and wide callers alike bring
    // their own, with its size in nDefaultLen.
    return ReadItem(handle, type, ItemMark::Syntax, [&](const Tree& tree, const ItemRecord& item) {
        out->wMin = item.minimum;
        out->wMax = item.maximum;
        out->wMinChars = item.minChars;
        out->wMaxChars = item.maxChars;
        out->byLanguage = item.language;
        out->byCharSet = item.charSet;
        GetDefault(tree, item, *out);
    });
}

template <class Char>
int SetSyntax(TypeTreeHandle handle, uint16_t type, const SyntaxAttributes<Char>* from) {
    if (!from) return 0;
    return WriteItem(handle, type, ItemMark::Syntax, [&](NewTexts& texts, ItemRecord& item) {
        item.minimum = from->wMin;
        item.maximum = from->wMax;
        item.minChars = from->wMinChars;
        item.maxChars = from->wMaxChars;
        item.language = from->byLanguage;
        item.charSet = from->byCharSet;
        // Marks the record as that of a syntax item. SetText has no such step.
        item.flags.Set(ItemFlag::Syntax);
        item.defaultValue = texts.Add(Pool::Syntax, GivenText(from->lpbyDefault, from->nDefaultLen));
    });
}

}  // namespace

extern "C" {

int GetTextAttributesEx(TypeTreeHandle handle, uint16_t type, StructTextAttributesEx* record) {
    // XML type trees are told apart before the handle is used as a tree of this store. The narrow
    // entry below does the same, but answers through GetKept.
    if (IsXmlTypeTree(handle)) return __GetTextAttributesEx(handle, type, record);
    return GetText(handle, type, record);
}
int GetTextAttributes(TypeTreeHandle handle, uint16_t type, StructTextAttributes* record) {
    if (IsXmlTypeTree(handle)) return GetKept(handle, type, record);
    return GetText(handle, type, record);
}
int SetTextAttributesEx(TypeTreeHandle handle, uint16_t type, const StructTextAttributesEx* record) {
    return SetText(handle, type, record);
}
int SetTextAttributes(TypeTreeHandle handle, uint16_t type, const StructTextAttributes* record) {
    return SetText(handle, type, record);
}
int GetSyntaxAttributesEx(TypeTreeHandle handle, uint16_t type, StructSyntaxAttributesEx* record) {
    return GetSyntax(handle, type, record);
}
int GetSyntaxAttributes(TypeTreeHandle handle, uint16_t type, StructSyntaxAttributes* record) {
    return GetSyntax(handle, type, record);
}
int SetSyntaxAttributesEx(TypeTreeHandle handle, uint16_t type, const StructSyntaxAttributesEx* record) {
    return SetSyntax(handle, type, record);
}
int SetSyntaxAttributes(TypeTreeHandle handle, uint16_t type, const StructSyntaxAttributes* record) {
    return SetSyntax(handle, type, record);
}

}  // extern "C"
