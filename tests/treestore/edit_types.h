// Short ways to give types their properties.

#pragma once

#include "tests/treestore/open_tree.h"

namespace weft::test {

// Edits properties of types in an open tree, finding each type by name and checking with EXPECT
// that the store accepted the change, so a refusal marks the test as failed but lets it run on.
// Change reads a type's whole info, lets the caller alter it and writes it back, which keeps the
// fields the edit leaves alone; Partition and Delimit go through it. Frame and Delimit pass their
// texts through Control, whose result points into their own string parameters.
template <class Edit>
inline void Change(const OpenTree& tree, const std::string& type, Edit&& edit) {
    StructTypeInfo info{};
    EXPECT_EQ(GetTypeInfo(tree, tree.At(type), &info), 1);
    edit(info);
    EXPECT_EQ(SetTypeInfo(tree, tree.At(type), &info), 1);
}

inline void Partition(const OpenTree& tree, const std::string& type) {
    Change(tree, type, [](StructTypeInfo& info) { info.bPartitioned = 1; });
}

inline StructControlChar Control(std::string& text, std::string& standIn) {
    StructControlChar control{};
    control.byInput = text.data();
    control.nInputLen = static_cast<int32_t>(text.size());
    control.byOutput = standIn.data();
    control.nOutputLen = static_cast<int32_t>(standIn.size());
    control.bTypeName = !standIn.empty();
    return control;
}

/// With a stand-in, the value is that of the type whose name the text is.
inline void Frame(const OpenTree& tree, const std::string& type, uint16_t kind, std::string text,
                  std::string standIn = "") {
    const StructControlChar control = Control(text, standIn);
    EXPECT_EQ(SetControl(tree, tree.At(type), kind, &control), 1) << type;
}

inline void Delimit(const OpenTree& tree, const std::string& group, std::string text, std::string standIn = "",
                    uint8_t place = 1, bool isExplicit = true) {
    Change(tree, group, [](StructTypeInfo& info) { info.wGroupFormat = kFormatDelimited; });
    char noComment[] = "";
    const StructDelimitedAttributes delimited{Control(text, standIn), place, noComment, 0, 0, isExplicit};
    EXPECT_EQ(SetDelimitedAttributes(tree, tree.At(group), &delimited), 1) << group;
}

inline void AddValue(const OpenTree& tree, const std::string& item, const std::string& value) {
    StructMember member{};
    CopyText(member.member, sizeof member.member, value);
    EXPECT_EQ(AddMember(tree, tree.At(item), &member), 1);
}

inline void MakeText(const OpenTree& tree, const std::string& item, uint16_t min, uint16_t max, uint16_t minChars = 0,
                     uint16_t maxChars = 0, int padTo = -1) {
    StructTextAttributes text{};
    text.wMinBytes = min;
    text.wMaxBytes = max;
    text.wMinChars = minChars;
    text.wMaxChars = maxChars;
    char pad[] = " ";
    // The default of -1 leaves the padding zeroed, while 0 already counts as a length. The pad
    // array stands outside the condition so that the pointer is still valid in the call below.
    if (padTo >= 0) text.paPad = {pad, 1, static_cast<int16_t>(padTo), 2, 0, 0x80, 1};
    EXPECT_EQ(SetTextAttributes(tree, tree.At(item), &text), 1);
}

}  // namespace weft::test
