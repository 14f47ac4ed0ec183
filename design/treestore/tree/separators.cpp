#include "design/treestore/tree/separators.h"

#include "host/bytes.h"

namespace weft::treestore {

SeparatorValue ReadSeparator(const Tree& tree, const NumberRecord& number, const Separator& separator) {
    SeparatorValue value{separator.flags};
    std::string_view bytes = separator.IsText() ? tree.Text(Pool::Syntax, separator.value) : std::string_view();
    if (separator.IsItem() && bytes.size() >= sizeof(uint16_t)) {
        // A handle is the record number plus 1: bytes 05 00 are handle 5 and name record 4. Handle
        // 0 means no type and leaves the text empty.
        value.item = LoadLe16(bytes.data());
        if (value.item != 0) value.text = RelativeName(tree, number.owner, value.item - 1);
        value.standIn = LocalText::Read(bytes.substr(sizeof(uint16_t))).text;
    } else if (separator.flags.Has(SeparatorFlag::Item)) {
        // Without a zero byte the whole text is the name; the minimum keeps remove_prefix within
        // the bytes.
        const size_t end = std::min(bytes.find('\0'), bytes.size());
        value.text = bytes.substr(0, end);
        bytes.remove_prefix(std::min(end + 1, bytes.size()));
        value.standIn = LocalText::Read(bytes).text;
    } else if (separator.IsText()) {
        value.text = LocalText::Read(bytes).text;
    } else if (separator.IsPredefined()) {
        value.item = separator.value;
    }
    return value;
}

Separator MakeSeparator(NewTexts& texts, const Tree& tree, uint16_t type, const NumberRecord& number,
                        const SeparatorValue& value, Use use) {
    const auto local = [&](std::string_view text) { return LocalText{number.language, number.charSet, text}.Pack(); };
    const auto item = [&](uint16_t handle) {
        // Refuses before texts.Add, so that a wrong handle adds no text.
        if (handle != 0 && !tree.Type(handle - 1u)) throw TreeRefusal{};
        std::string bytes;
        AppendLe(bytes, handle);
        return texts.Add(Pool::Syntax, bytes + local(value.standIn));
    };
    const bool isItem = value.flags.Has(SeparatorFlag::Item), isText = value.flags.Has(SeparatorFlag::Text);
    Separator made;
    // Flags are set one by one, not copied, so those that do not suit the kind of separator are
    // dropped.
    if (isItem || isText || value.flags.Has(SeparatorFlag::Predefined)) {
        made.flags.Set(SeparatorFlag::Kept, value.flags.Has(SeparatorFlag::Kept));
    }
    if (isItem) made.flags.Set(SeparatorFlag::Find, value.flags.Has(SeparatorFlag::Find));
    if (use == Use::Decimal && !(isItem && isText)) {
        for (SeparatorFlag flag : {SeparatorFlag::Low, SeparatorFlag::High})
            made.flags.Set(flag, value.flags.Has(flag));
    }

    if (isItem && isText) {
        // A name found as record 7 is stored as handle 8 with Text cleared, and ReadSeparator then
        // takes the name from the tree. Otherwise Text stays set and marks the layout with the
        // name.
        const std::optional<uint16_t> found =
            value.text.empty() ? std::nullopt : FindByRelativeName(tree, type, value.text, use);
        made.flags.Set(SeparatorFlag::Item);
        made.flags.Set(SeparatorFlag::Text, !found);
        made.value = found ? item(*found + 1) : texts.Add(Pool::Syntax, value.text + '\0' + local(value.standIn));
    } else if (isItem) {
        made.flags.Set(SeparatorFlag::Item);
        made.value = item(value.item);
    } else if (isText) {
        made.flags.Set(SeparatorFlag::Text);
        made.value = texts.Add(Pool::Syntax, local(value.text));
    } else if (value.flags.Has(SeparatorFlag::Predefined)) {
        made.flags.Set(SeparatorFlag::Predefined);
        made.value = value.item;
    }
    return made;
}

}  // namespace weft::treestore
