// The properties of date and time items.

#include "design/treestore/schemas/kept_trees.h"
#include "design/treestore/tree/item_properties.h"

namespace weft::treestore {

namespace {

// A byte with the high bit set starts a literal, and its low six bits count the characters that
// follow. In other bytes the same six bits are the code of a field.
constexpr uint8_t kLiteralBit = 0x80, kCodeBits = 0x3F;
constexpr uint8_t kFraction = 19;  ///< two digits follow: the least and the most places

/// Characters of the fields by their codes.
constexpr uint8_t kFieldLengths[] = {0, 0, 4, 2, 9, 3, 2, 2, 3, 2, 2, 2, 2, 2, 2, 2, 2, 2,
                                     1, 0, 2, 5, 3, 9, 6, 2, 3, 8, 3, 0, 0, 0, 6, 6, 5};

}  // namespace

// Adds up the most characters a value in this format can take. The bytes 0x02, 0x81, '-', 0x03
// give 4 for the first field, 1 for the literal and 2 for the last field, so 7 in all.
size_t DateFormatLength(std::string_view format) {
    size_t length = 0;
    for (size_t i = 0; i < format.size(); ++i) {
        const uint8_t byte = static_cast<uint8_t>(format[i]);
        const uint8_t code = byte & kCodeBits;
        if ((byte & kLiteralBit) != 0) {
            // A literal that claims more characters than are left counts just those left, which
            // also keeps the index within the format.
            const size_t literal = std::min<size_t>(code, format.size() - i - 1);
            length += literal;
            i += literal;
        } else if (code == kFraction) {
            // This steps over the least number of places to the most, which is the one that counts
            // for the length. If the format ends before it, nothing is added.
            i += 2;
            if (i >= format.size()) break;
            const uint8_t digit = static_cast<uint8_t>(format[i]);
            // The number may be stored as a character or as a plain value: '6' and 6 both add 6.
            length += digit >= '0' ? digit - '0' : digit;
        } else if (code < std::size(kFieldLengths)) {
            length += kFieldLengths[code];
        }
    }
    return length;
}

}  // namespace weft::treestore

using namespace weft;
using namespace weft::treestore;

namespace {

// The buffer is provided before its room is measured, so a caller may leave it null. The length is
// counted in bytes, in the wide form too.
template <class Char>
void GiveDateText(Char*& buffer, int16_t& length, std::string_view text) {
    ProvideBuffer(buffer, text);
    GiveText(buffer, length, text, RoomOf(buffer, kTreeTextBuffer), Count::Bytes);
}

// A format is a run of bytes, not a text: it is cut to the room there is and gets no closing zero,
// so the caller must rely on the length. Without a buffer the length is 0, and none is provided.
void GiveFormat(uint8_t* buffer, int16_t& length, std::string_view format) {
    length = 0;
    if (!buffer) return;
    const std::string_view fitting = format.substr(0, RoomOf(buffer, kTreeTextBuffer));
    std::copy(fitting.begin(), fitting.end(), buffer);
    TellLength(length, fitting.size());
}

template <class Char>
int GetDate(TypeTreeHandle handle, uint16_t type, DateTimeAttributes<Char>* out) {
    if (!out) return 0;
    return ReadItem(handle, type, ItemMark::DateTime, [&](const Tree& tree, const ItemRecord& item) {
        // The texts for zero and none are stored in a form that LocalText has to read, while the
        // default value is given as it stands.
        const auto text = [&](uint16_t id) { return LocalText::Read(tree.Text(Pool::Syntax, id)).text; };
        out->byLanguage = item.language;
        out->byCharset = item.charSet;
        // The record's value sits in the high byte, and SetDate shifts it back there: a stored
        // 0x0300 is given as 3.
        out->nPresent = item.present >> 8;
        GiveFormat(out->byDTDString, out->nDTLen, tree.Text(Pool::Syntax, item.minimum));
        GiveDateText(out->byDefault, out->nDefaultLen, tree.Text(Pool::Syntax, item.defaultValue));
        GiveDateText(out->byBuildZero, out->nBuildZeroLen, text(item.zero));
        GiveDateText(out->byBuildNone, out->nBuildNoneLen, text(item.none));
        // The flag is reported only along with a text for zero, the same rule that SetDate applies
        // when it stores the flag.
        out->bZeroRequired = item.zero != 0 && item.flags.Has(ItemFlag::ZeroRequired);
        out->bNoneRequired = item.none != 0 && item.flags.Has(ItemFlag::NoneRequired);
        GetPad(tree, item, out->padattrib);
    });
}

template <class Char>
int SetDate(TypeTreeHandle handle, uint16_t type, const DateTimeAttributes<Char>* from) {
    if (!from) return 0;
    return WriteItem(handle, type, ItemMark::DateTime, [&](NewTexts& texts, ItemRecord& item) {
        item.language = from->byLanguage;
        item.charSet = from->byCharset;
        item.present = static_cast<uint16_t>(from->nPresent << 8);
        // Without a format the item keeps the one it has. The default value and the texts for zero
        // and none have no such test and are replaced on each call.
        if (from->byDTDString && from->nDTLen > 0) {
            const char* format = reinterpret_cast<const char*>(from->byDTDString);
            item.minimum = texts.Add(Pool::Syntax, {format, static_cast<size_t>(from->nDTLen)});
        }
        item.defaultValue = texts.Add(Pool::Syntax, GivenText(from->byDefault, from->nDefaultLen));
        // The item is passed along here, so its language and character set must already be the new
        // ones.
        item.zero = AddLocalText(texts, item, GivenText(from->byBuildZero, from->nBuildZeroLen));
        item.none = AddLocalText(texts, item, GivenText(from->byBuildNone, from->nBuildNoneLen));
        item.flags.Set(ItemFlag::ZeroRequired, item.zero != 0 && from->bZeroRequired);
        item.flags.Set(ItemFlag::NoneRequired, item.none != 0 && from->bNoneRequired);
        SetPad(texts, item, from->padattrib);
    });
}

}  // namespace

extern "C" {

int GetDateTimeAttributesEx(TypeTreeHandle handle, uint16_t type, StructDateTimeAttributesEx* record) {
    if (IsXmlTypeTree(handle)) return __GetDateTimeAttributesEx(handle, type, record);
    return GetDate(handle, type, record);
}
int GetDateTimeAttributes(TypeTreeHandle handle, uint16_t type, StructDateTimeAttributes* record) {
    if (IsXmlTypeTree(handle)) return GetKept(handle, type, record);
    return GetDate(handle, type, record);
}
int SetDateTimeAttributesEx(TypeTreeHandle handle, uint16_t type, const StructDateTimeAttributesEx* record) {
    return SetDate(handle, type, record);
}
int SetDateTimeAttributes(TypeTreeHandle handle, uint16_t type, const StructDateTimeAttributes* record) {
    return SetDate(handle, type, record);
}

uint16_t DTLength(TypeTreeHandle handle, uint16_t type) {
    size_t length = 0;
    ReadItem(handle, type, ItemMark::DateTime, [&](const Tree& tree, const ItemRecord& item) {
        // If the type is no date or time item, this does not run and the length stays 0.
        length = DateFormatLength(tree.Text(Pool::Syntax, item.minimum));
    });
    return static_cast<uint16_t>(length);
}

}  // extern "C"
