// The language of a tree, and the XML settings of types that come from a schema.

#include "design/treestore/tree/properties.h"

using namespace weft::treestore;

namespace {

/// Bits of an XML record's settings.
constexpr uint8_t kMixedBits = 0x39, kElementForm = 0x02, kAttributeForm = 0x04;

}  // namespace

extern "C" {

int GetLanguageAttributes(TypeTreeHandle handle, StructLanguageAttributes* record) {
    if (!record) return 0;
    // For an XML type tree the answer is a cleared record and success, so callers need no case of
    // their own for it.
    if (IsXmlTypeTree(handle)) {
        *record = {};
        return 1;
    }
    return WithTree(handle, Access::Read, [&](const Tree& tree) {
        *record = {tree.language, tree.charSet};
        return 1;
    });
}

int GetXmlAttributes(TypeTreeHandle handle, uint16_t type, StructXmlAttributes* record) {
    if (!record) return 0;
    if (IsXmlTypeTree(handle)) {
        *record = {};
        return 1;
    }
    return WithType(handle, Access::Read, type, [&](const Tree& tree, uint16_t index) {
        const XmlRecord* xml = tree.XmlOf(index);
        // Without an XML record the call fails and the caller's record stays as it was.
        if (!xml) return 0;
        *record = {};
        // byMixed is a group of bits, while the two forms become 0 or 1. Settings of 0x3B give
        // 0x39, 1 and 0.
        record->byMixed = xml->settings & kMixedBits;
        record->byElementForm = (xml->settings & kElementForm) != 0;
        record->byAttribForm = (xml->settings & kAttributeForm) != 0;
        return 1;
    });
}

int SetXmlAttributes(TypeTreeHandle handle, uint16_t type, const StructXmlAttributes* record) {
    if (!record) return 0;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        // The type at index 0 takes no XML settings. It is refused before TakeXml touches the
        // tree.
        if (index == 0) return 0;
        // The bits of byMixed already stand at their stored places, so what GetXmlAttributes gave
        // can go straight back: 0x39 with the element form makes 0x3B again.
        uint8_t settings = record->byMixed;
        if (record->byElementForm != 0) settings |= kElementForm;
        if (record->byAttribForm != 0) settings |= kAttributeForm;
        TakeXml(tree, index).settings = settings;
        tree.MarkChanged();
        return 1;
    });
}

}  // extern "C"
