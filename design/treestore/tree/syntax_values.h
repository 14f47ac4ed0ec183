// Initiators, terminators, release characters and delimiters as callers know them.

#pragma once

#include "design/treestore/tree/caller_texts.h"
#include "design/treestore/tree/names.h"
#include "design/treestore/tree/new_texts.h"

namespace weft::treestore {

struct SyntaxValue {
    bool isSet = false;  ///< a getter tells so for any value, also for an empty text
    std::string text;    ///< of a variable the name of the type that gives the value
    std::string output;
    uint16_t type = 0;  ///< the handle of that type; 0 while the name denotes none
    bool isVariable = false;
    uint8_t language = 0, charSet = 0;
};

SyntaxValue ReadSyntaxObject(const Tree& tree, uint16_t type, const SyntaxObject& object);
/// For an object of `type`, without its other settings. A type that is given without its name is looked up by the name
/// that it has there.
SyntaxObject MakeSyntaxObject(NewTexts& texts, const Tree& tree, uint16_t type, const SyntaxValue& value, Use use);
/// Puts the new object in place of the old one, whose texts go.
void ReplaceSyntaxObject(Tree& tree, SyntaxObject& object, const SyntaxObject& made);

template <class Char>
void GiveSyntaxValue(const SyntaxValue& value, ControlChar<Char>& out) {
    GiveSizedText(out.byInput, out.nInputLen, value.text);
    GiveSizedText(out.byOutput, out.nOutputLen, value.output);
    out.hType = value.type;
    out.bTypeName = value.isVariable;
    out.byLanguage = value.language;
    out.byCharSet = value.charSet;
}

/// A wide text ends with its length at the latest; a length that a getter negated says nothing.
template <class Char>
std::string TakeControlText(const Char* text, int32_t length) {
    if (!kIsWide<Char> || length <= 0) return GivenText(text, length);
    return FromCaller(TextView(text, static_cast<size_t>(length) / sizeof(Char)));
}

template <class Char>
SyntaxValue TakeSyntaxValue(const ControlChar<Char>& from) {
    return {.text = TakeControlText(from.byInput, from.nInputLen),
            .output = TakeControlText(from.byOutput, from.nOutputLen),
            .type = from.hType,
            .isVariable = from.bTypeName != 0,
            .language = from.byLanguage,
            .charSet = from.byCharSet};
}

}  // namespace weft::treestore
