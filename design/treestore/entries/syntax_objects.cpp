// Initiator, terminator, release character and empty value of a type.

#include "design/treestore/analysis/syntax_text.h"
#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/syntax_values.h"

using namespace weft;
using namespace weft::treestore;

namespace {

// Null for the empty value, which is no syntax object but a text with flags. Callers deal with
// that kind and with larger ones first, and so use the result without a check.
SyntaxObject* ObjectOf(SyntaxRecord& syntax, uint16_t kind) {
    switch (kind) {
        case kControlInitiator:
            return &syntax.initiator;
        case kControlTerminator:
            return &syntax.terminator;
        case kControlRelease:
            return &syntax.release;
        default:
            return nullptr;
    }
}

// The kind is the index, so it must be below 3 and the array must keep the order of the kControl
// constants.
Use UseOf(uint16_t kind) {
    constexpr Use kUses[] = {Use::Initiator, Use::Terminator, Use::Release};
    return kUses[kind];
}

// ---- The empty value: its place stands in the upper half of its flags, one bit each.

constexpr uint8_t kFirstPlaceBit = 0x10, kPlaceCount = 4, kIgnoreCase = 0x08;

// The lowest bit set wins: 0x20 gives place 2, and 0x50 gives place 1. 0 means that no place is
// stored.
uint8_t PlaceOf(uint8_t flags) {
    for (uint8_t place = 1; place <= kPlaceCount; ++place) {
        if ((flags & (kFirstPlaceBit << (place - 1))) != 0) return place;
    }
    return 0;
}

template <class Char>
int GetEmptyValue(const Tree& tree, const SyntaxRecord& syntax, ControlChar<Char>& out) {
    // The length is cleared first, so a type without an empty value reports no text. The place is
    // reported even then, but when none is stored byEmptyFlags keeps what the caller had in it.
    out.nOutputLen = 0;
    if (const uint8_t place = PlaceOf(syntax.emptyFlags)) out.byEmptyFlags = place;
    if (syntax.empty == 0) return 0;
    const LocalText text = LocalText::Read(tree.Text(Pool::Syntax, syntax.empty));
    GiveSyntaxValue({.text = std::string(text.text), .language = text.language, .charSet = text.charSet}, out);
    out.bIgnorecase = (syntax.emptyFlags & kIgnoreCase) != 0;
    return 1;
}

void SetEmptyValue(Tree& tree, uint16_t type, const SyntaxValue& value, uint8_t place, bool ignoresCase) {
    // The reverse of PlaceOf: place 3 becomes 0x10 << 2 = 0x40. A place outside 1 to 4 stores no
    // bit, which reads back as no place.
    const unsigned placeBit = place >= 1 && place <= kPlaceCount ? kFirstPlaceBit << (place - 1) : 0;
    NewTexts texts(tree);
    // The new text is added before the old one is cleared, so a failure while adding leaves the
    // old value in the record.
    const uint16_t text = texts.Add(Pool::Syntax, LocalText{value.language, value.charSet, value.text}.Pack());
    SyntaxRecord& syntax = TakeSyntax(tree, type);
    tree.ClearText(Pool::Syntax, syntax.empty);
    syntax.empty = text;
    // Both parts are written anew, so no earlier place or case bit survives.
    syntax.emptyFlags = static_cast<uint8_t>(placeBit | (ignoresCase ? kIgnoreCase : 0));
    texts.Keep();
}

// ---- Entries

template <class Char>
int Get(TypeTreeHandle handle, uint16_t type, uint16_t kind, ControlChar<Char>* out) {
    if (!out) return 0;
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) {
        // Only a bad kind sets an error code. A type without syntax also gives 0, but leaves
        // lastError alone.
        if (kind > kControlEmpty) tree.lastError = kTreeErrorArgument;
        SyntaxRecord* syntax = tree.SyntaxOf(index);
        if (!syntax || kind > kControlEmpty) return 0;
        if (kind == kControlEmpty) return GetEmptyValue(tree, *syntax, *out);
        const SyntaxObject& object = *ObjectOf(*syntax, kind);
        const SyntaxValue value = ReadSyntaxObject(tree, index, object);
        // An object that is not set leaves the caller's record as it was.
        if (!value.isSet) return 0;
        GiveSyntaxValue(value, *out);
        // The stored flag has the opposite sense of the record's field, so an object without flags
        // counts as one to find. Set inverts it in the same way.
        out->bFind = !object.flags.Has(ValueFlag::NotFind);
        out->bIgnorecase = object.flags.Has(ValueFlag::IgnoreCase);
        return 1;
    });
}

template <class Char>
int Set(TypeTreeHandle handle, uint16_t type, uint16_t kind, const ControlChar<Char>* from) {
    if (!from) return 0;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        // All the checks come before the first change, so a refused value leaves the type's syntax
        // untouched.
        if (kind > kControlEmpty) {
            tree.lastError = kTreeErrorArgument;
            return 0;
        }
        const SyntaxValue value = TakeSyntaxValue(*from);
        const bool isLiteral = !value.isVariable && value.type == 0;
        // Counted after conversion to UTF-16, because one character can take several bytes in
        // UTF-8: "é" has two bytes but is one character. Variables and values that name a type are
        // exempt.
        if (kind == kControlRelease && isLiteral && !IsOneCharacter(ToUtf16(value.text))) return 0;
        // Types are numbered from 1 in the record and from 0 in the tree; 0 stands for no type.
        if (value.type != 0 && !tree.Type(value.type - 1u)) return 0;
        if (kind == kControlEmpty) {
            SetEmptyValue(tree, index, value, from->byEmptyFlags, from->bIgnorecase);
        } else {
            NewTexts texts(tree);
            // Built completely, flags included, before it takes the place of the old object.
            SyntaxObject made = MakeSyntaxObject(texts, tree, index, value, UseOf(kind));
            made.flags.Set(ValueFlag::NotFind, !from->bFind);
            made.flags.Set(ValueFlag::IgnoreCase, from->bIgnorecase);
            ReplaceSyntaxObject(tree, *ObjectOf(TakeSyntax(tree, index), kind), made);
            texts.Keep();
        }
        tree.MarkEdited();
        return 1;
    });
}

}  // namespace

extern "C" {

int GetControlEx(TypeTreeHandle handle, uint16_t type, uint16_t kind, StructControlCharEx* record) {
    return Get(handle, type, kind, record);
}
int GetControl(TypeTreeHandle handle, uint16_t type, uint16_t kind, StructControlChar* record) {
    return Get(handle, type, kind, record);
}
int SetControlEx(TypeTreeHandle handle, uint16_t type, uint16_t kind, const StructControlCharEx* record) {
    return Set(handle, type, kind, record);
}
int SetControl(TypeTreeHandle handle, uint16_t type, uint16_t kind, const StructControlChar* record) {
    return Set(handle, type, kind, record);
}

int ClearSyntax(TypeTreeHandle handle, uint16_t type, uint16_t kind) {
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) {
        if (kind > kControlEmpty) return 0;
        SyntaxRecord* syntax = tree.SyntaxOf(index);
        // Without a syntax record there is nothing to clear, which counts as success.
        if (!syntax) return 1;
        if (kind == kControlEmpty) {
            tree.ClearText(Pool::Syntax, syntax->empty);
            // Drops the place and the case bit along with the text.
            syntax->emptyFlags = 0;
        } else {
            ReplaceSyntaxObject(tree, *ObjectOf(*syntax, kind), {});
        }
        tree.MarkChanged();
        return 1;
    });
}

int IsSyntaxLegal(TypeTreeHandle handle, uint16_t type, uint16_t candidate, uint16_t kind) {
    return WithType(handle, Access::Read, type, [&](const Tree& tree, uint16_t index) {
        // In the order of the kLegal constants from kLegalDelimiter on, which is not the order
        // that UseOf relies on. The second legal kind, for example, is a release character.
        constexpr Use kUses[] = {Use::Delimiter, Use::Release, Use::Terminator, Use::Initiator};
        if (kind < kLegalDelimiter || kind > kLegalInitiator || candidate == 0 || !tree.Type(candidate - 1u)) return 0;
        // Legal means that the name works both ways: the candidate has a name as seen from the
        // type, and a search for that name from the type, for this use, finds something.
        const std::string name = RelativeName(tree, index, candidate - 1);
        return !name.empty() && FindByRelativeName(tree, index, name, kUses[kind - kLegalDelimiter]) ? 1 : 0;
    });
}

}  // extern "C"
