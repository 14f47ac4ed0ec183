// The descriptions, locations and XML texts of types.

#include <cstdlib>
#include <cstring>

#include "design/treestore/tree/tree.h"
#include "formats/xml_type_info.h"
#include "host/texts.h"

using namespace weft;
using namespace weft::treestore;

namespace {

// The order is that of XmlRecord::texts, as one index picks both the pool and the field.
constexpr Pool kXmlPools[] = {Pool::Xml1, Pool::Xml2, Pool::Xml3, Pool::Xml4};

// Tells where a text lies: the pool, and the very field of the record that holds its id. Reading
// and replacing both go through that field, so the pointer must not outlive the record's place in
// its table.
struct TypeText {
    Pool pool = Pool::Texts;
    uint16_t* id = nullptr;  ///< null when the type cannot have this text
};

// The one place that maps a kind to a field. Descriptions and locations exist for any type; the
// XML kinds need an XML record, and without one, as for an unknown kind, the id is null. The
// second XML kind gives place 1, so Pool::Xml2 and texts[1].
TypeText FindText(Tree& tree, uint16_t type, uint16_t kind) {
    if (kind == kStringDescription) return {Pool::Texts, &tree.types[type].description};
    if (kind == kStringLocation) return {Pool::Texts, &tree.types[type].location};
    XmlRecord* xml = kind >= kStringXmlFirst && kind <= kStringXmlLast ? tree.XmlOf(type) : nullptr;
    if (!xml) return {};
    const size_t place = kind - kStringXmlFirst;
    return {kXmlPools[place], &xml->texts[place]};
}

// A type that cannot have the text reads as one whose text is empty.
std::string_view TextOf(Tree& tree, uint16_t type, uint16_t kind) {
    const TypeText text = FindText(tree, type, kind);
    return text.id ? tree.Text(text.pool, *text.id) : std::string_view();
}

}  // namespace

extern "C" {

// `size` leaves out the closing zero, so the buffer must hold size + 1 units. A negative result
// means that the text was longer: with size 10 and a stored length of 14 the result is -14.
int32_t GetTypeStringEx(TypeTreeHandle handle, uint16_t type, uint16_t kind, char16_t* buffer, uint16_t size) {
    if (!buffer) return 0;
    *buffer = 0;
    // Here the callee takes bytes: size 10 makes 11 units, 22 bytes.
    if (IsXmlTypeTree(handle)) return __GetTypeStringEx(handle, type, kind, buffer, (size + 1u) * sizeof(char16_t), 0);
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) {
        const std::string_view text = TextOf(tree, index, kind);
        const int32_t length = static_cast<int32_t>(text.size());
        CopyText(buffer, size + size_t{1}, ToUtf16(text));
        return length <= size ? length : -length;
    });
}

// Unlike GetTypeStringEx, a text that is too long gives 0 and not a negative length, so a caller
// cannot tell it from an empty one.
int32_t GetTypeString(TypeTreeHandle handle, uint16_t type, uint16_t kind, char* buffer, uint16_t size) {
    if (!buffer) return 0;
    if (IsXmlTypeTree(handle)) {
        std::u16string text(size + size_t{1}, u'\0');
        const int32_t length = GetTypeStringEx(handle, type, kind, text.data(), size);
        if (length <= 0) return 0;
        // The first XML kind is passed on as raw bytes, without conversion and without a closing
        // zero; the other kinds come as UTF-16 and go out as UTF-8.
        if (kind != kStringXmlFirst)
            return static_cast<int32_t>(CopyText(buffer, size + size_t{1}, ToUtf8(TextView(text.c_str()))));
        if (length > size) return 0;
        std::memcpy(buffer, text.data(), static_cast<size_t>(length));
        return length;
    }
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) {
        const std::string_view text = TextOf(tree, index, kind);
        if (text.empty() || text.size() > size) return 0;
        return static_cast<int32_t>(CopyText(buffer, size + size_t{1}, text));
    });
}

uint16_t GetTypeStringLen(TypeTreeHandle handle, uint16_t type, uint16_t kind) {
    if (kind != kStringDescription && kind != kStringLocation) return 0;
    char16_t none = u'\0';
    // With size 0 the one unit of `none` is room enough for the closing zero. A text that is there
    // does not fit, and its length comes back negative.
    if (IsXmlTypeTree(handle)) return static_cast<uint16_t>(std::abs(GetTypeStringEx(handle, type, kind, &none, 0)));
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) {
        // Bytes of UTF-16 without a closing zero: a text of 4 units gives 8.
        return static_cast<uint16_t>(ToUtf16(TextOf(tree, index, kind)).size() * sizeof(char16_t));
    });
}

int SetTypeString(TypeTreeHandle handle, uint16_t type, uint16_t kind, const char* text) {
    // XML type trees are left as they are, and the call still reports success.
    if (IsXmlTypeTree(handle)) return 1;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        const TypeText place = FindText(tree, index, kind);
        if (!place.id) return 0;
        // SetText gets the record's own id field, so that the record goes on naming its text after
        // the change.
        tree.SetText(place.pool, *place.id, TextView(text));
        tree.MarkEdited();
        return 1;
    });
}

int SetTypeStringEx(TypeTreeHandle handle, uint16_t type, uint16_t kind, const char16_t* text) {
    return SetTypeString(handle, type, kind, ToUtf8(TextView(text)).c_str());
}

int __SetTypeXmlString(TypeTreeHandle handle, uint16_t type, uint16_t kind, const void* text, uint16_t length) {
    const auto* bytes = static_cast<const char*>(text);
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        const TypeText place = FindText(tree, index, kind);
        if (!place.id || !bytes) return 0;
        // `length` counts bytes for the first XML kind and UTF-16 units for the others: 5 is 5
        // bytes or 10.
        const size_t unit = kind == kStringXmlFirst ? 1 : sizeof(char16_t);
        tree.SetText(place.pool, *place.id, {bytes, length * unit});
        tree.MarkEdited();
        return 1;
    });
}

int __GetTypeXmlString(TypeTreeHandle handle, uint16_t type, uint16_t kind, void* buffer, uint16_t capacity,
                       uint8_t isBigEndian) {
    if (!buffer || capacity == 0) return 0;
    *static_cast<char*>(buffer) = '\0';
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) {
        std::string_view bytes = TextOf(tree, index, kind);
        // Declared out here because `bytes` may come to point into it and is still read after the
        // inner block.
        std::vector<uint8_t> ordered;
        if (kind == kStringXmlFirst) {
            // The information is written anew in the byte order asked for. Bytes that cannot be
            // read as such go out as they are stored.
            if (const std::optional<XmlTypeInfo> info = XmlTypeInfo::Read(AsBytes(bytes))) {
                ordered = info->Write(isBigEndian != 0);
                bytes = AsText(ordered);
            }
        }
        const auto length = static_cast<int>(bytes.size());
        auto* const given = static_cast<char*>(buffer);
        bytes.copy(given, capacity);
        // An exact fit has no closing zero: 8 bytes in a capacity of 8 return 8. With 9 bytes the
        // last place becomes zero and the result is -9.
        if (length <= capacity) return length;
        given[capacity - 1] = '\0';
        return -length;
    });
}

}  // extern "C"
