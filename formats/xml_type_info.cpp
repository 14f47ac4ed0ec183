/*
 * Turns the byte record of a type into its texts, key and flags, and back. Read tries
 * little-endian and then big-endian order, and AddsUp checks the lengths in each before anything
 * is decoded, so the decoding loop needs no bounds checks of its own. Write takes the order from
 * its caller.
 */
#include "formats/xml_type_info.h"

namespace weft {
namespace {

constexpr size_t kTextCount = 3;
constexpr size_t kFixedSize = kTextCount * sizeof(uint16_t) + sizeof(int32_t) + sizeof(uint16_t);

struct Order {
    bool isBigEndian;

    uint16_t Word(const uint8_t* at) const { return isBigEndian ? LoadBe16(at) : LoadLe16(at); }
    uint32_t Long(const uint8_t* at) const { return isBigEndian ? LoadBe32(at) : LoadLe32(at); }
};

bool AddsUp(ByteView bytes, Order order) {
    size_t at = 0;
    for (size_t i = 0; i < kTextCount; ++i) {
        if (at + sizeof(uint16_t) > bytes.size()) return false;
        const uint16_t length = order.Word(bytes.data() + at);
        if (length % sizeof(char16_t) != 0) return false;
        at += sizeof(uint16_t) + length;
    }
    // A last length that reaches beyond the data is caught here, as only an exact match passes:
    // three empty texts need 6 + 4 + 2 = 12 bytes.
    return at + sizeof(int32_t) + sizeof(uint16_t) == bytes.size();
}

}  // namespace

std::optional<XmlTypeInfo> XmlTypeInfo::Read(ByteView bytes) {
    Order order{false};
    if (!AddsUp(bytes, order)) order.isBigEndian = true;
    if (!AddsUp(bytes, order)) return std::nullopt;
    XmlTypeInfo info;
    const uint8_t* at = bytes.data();
    for (std::u16string* text : {&info.schemaName, &info.nameSpace, &info.schemaType}) {
        const size_t units = order.Word(at) / sizeof(char16_t);
        at += sizeof(uint16_t);
        // Zeros are dropped wherever they stand, which also takes off the terminator.
        for (size_t i = 0; i < units; ++i, at += sizeof(char16_t))
            if (const char16_t unit = order.Word(at); unit != 0) *text += unit;
    }
    info.key = static_cast<int32_t>(order.Long(at));
    info.flags = order.Word(at + sizeof(int32_t));
    return info;
}

std::vector<uint8_t> XmlTypeInfo::Write(bool isBigEndian) const {
    std::vector<uint8_t> bytes;
    const auto word = [&](uint16_t value) { isBigEndian ? AppendBe(bytes, value) : AppendLe(bytes, value); };
    for (const std::u16string* text : {&schemaName, &nameSpace, &schemaType}) {
        // The length counts the terminator too: 32766 units and one zero make 65534 bytes, which
        // still fit 16 bits. Longer texts are cut.
        const std::u16string kept = text->substr(0, UINT16_MAX / sizeof(char16_t) - 1);
        word(kept.empty() ? uint16_t{0} : static_cast<uint16_t>((kept.size() + 1) * sizeof(char16_t)));
        for (const char16_t unit : kept) word(unit);
        if (!kept.empty()) word(0);
    }
    const auto number = static_cast<uint32_t>(key);
    isBigEndian ? AppendBe(bytes, number) : AppendLe(bytes, number);
    word(flags);
    return bytes;
}

}  // namespace weft
