/*
 * Translates syntax objects between the tree and callers. The flags tell what object.value is: the
 * record number of a type, the id of a name that denotes no type yet, or the id of a text packed
 * with language and character set. To change an object, MakeSyntaxObject builds the new one and
 * ReplaceSyntaxObject then puts it in place.
 */
#include "design/treestore/tree/syntax_values.h"

#include "design/treestore/tree/references.h"

namespace weft::treestore {

namespace {

const ItemRecord* SyntaxItemOf(const Tree& tree, uint16_t type) {
    return tree.Type(type) && tree.types[type].item.Has(ItemMark::Syntax) ? tree.ItemOf(type) : nullptr;
}

}  // namespace

SyntaxValue ReadSyntaxObject(const Tree& tree, uint16_t type, const SyntaxObject& object) {
    SyntaxValue value;
    value.isVariable = object.flags.IsName();
    if (object.flags.IsType() && object.value != 0) {
        value.isSet = value.isVariable = true;
        // Handles count from 1: record 4 is given out as handle 5.
        value.type = object.value + 1;
        value.text = RelativeName(tree, type, object.value);
        if (const ItemRecord* item = SyntaxItemOf(tree, object.value)) {
            value.language = item->language;
            value.charSet = item->charSet;
        }
    } else if (object.flags.IsName()) {
        value.isSet = true;
        value.text = tree.Text(Pool::Syntax, object.value);
    } else if (object.flags.IsText() && object.value != 0) {
        value.isSet = true;
        const LocalText text = LocalText::Read(tree.Text(Pool::Syntax, object.value));
        value.text = text.text;
        value.language = text.language;
        value.charSet = text.charSet;
    }
    const LocalText output = LocalText::Read(tree.Text(Pool::Syntax, object.output));
    value.output = output.text;
    // Language and character set are filled in separately, each where the value itself gave 0.
    if (value.language == 0) value.language = output.language;
    if (value.charSet == 0) value.charSet = output.charSet;
    return value;
}

SyntaxObject MakeSyntaxObject(NewTexts& texts, const Tree& tree, uint16_t type, const SyntaxValue& value, Use use) {
    // A text goes before a handle, which counts here only while the text is empty.
    const bool byType = value.text.empty() && value.type != 0;
    SyntaxObject object;
    if (byType || value.isVariable) {
        const std::string name = byType ? RelativeName(tree, type, value.type - 1) : value.text;
        // A type given by handle is looked up by name as well, so it is stored as a type only if
        // the search for this use finds it; otherwise its name is kept.
        const std::optional<uint16_t> found = name.empty() ? std::nullopt : FindByRelativeName(tree, type, name, use);
        object.value = found ? *found : texts.Add(Pool::Syntax, name);
        if (found) {
            object.flags.SetType();
        } else {
            object.flags.SetName();
        }
    } else {
        object.value = texts.Add(Pool::Syntax, LocalText{value.language, value.charSet, value.text}.Pack());
    }
    if (!value.output.empty()) {
        const ItemRecord* item = value.type != 0 ? SyntaxItemOf(tree, value.type - 1) : nullptr;
        const LocalText output{item ? item->language : uint8_t{0}, item ? item->charSet : uint8_t{0}, value.output};
        object.output = texts.Add(Pool::Syntax, output.Pack());
    }
    return object;
}

void ReplaceSyntaxObject(Tree& tree, SyntaxObject& object, const SyntaxObject& made) {
    // The old texts must go before the assignment, as the visit would otherwise reach the new
    // ones. For the same reason made must share no text with object.
    VisitTexts(object, [&tree](Pool pool, uint16_t& id) { tree.ClearText(pool, id); });
    object = made;
}

}  // namespace weft::treestore
