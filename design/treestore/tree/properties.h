// Property records of types: taking them, emptying them, copying them, giving them back.
//
// A record that is handed out stays in place until the next one is taken from its table.

#pragma once

#include "design/treestore/tree/names.h"
#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// Makes the type an item of this kind and gives its record. What it held as an item of another kind goes, the
/// restriction values too, and their kind becomes that of single values.
ItemRecord& TakeItem(Tree& tree, uint16_t type, ItemMark kind);
NumberRecord& TakeNumber(Tree& tree, uint16_t type);
/// Notes in the record whether the type is a binary item.
void SetFormatFlags(const TypeRecord& type, ItemRecord& item);
void SetFormatFlags(const TypeRecord& type, NumberRecord& number);

/// The type's record, a new one when it has none.
GroupRecord& TakeGroup(Tree& tree, uint16_t type);
SyntaxRecord& TakeSyntax(Tree& tree, uint16_t type);
XmlRecord& TakeXml(Tree& tree, uint16_t type);  ///< not for the root

// These release every text, restriction value and component of the record, and chain it as free. False when the type
// has no record of its own; the root's records stay.
bool FreeItemRecord(Tree& tree, uint16_t type);
bool FreeGroupRecord(Tree& tree, uint16_t type);
bool FreeSyntaxRecord(Tree& tree, uint16_t type);
bool FreeXmlRecord(Tree& tree, uint16_t type);

/// What the type holds as an item goes; its record stays, empty.
void EmptyItem(Tree& tree, uint16_t type);
void ClearRestrictions(Tree& tree, uint16_t type);
void ClearComponents(Tree& tree, uint16_t type);
void FreeComponentRecord(Tree& tree, uint16_t component);

// The value of a syntax object; its other settings and its output stay. The old value is released.
void ClearValue(Tree& tree, SyntaxObject& object);
void SetLiteral(Tree& tree, SyntaxObject& object, std::string_view languageCharSetAndText);
/// The type that the name denotes for this use, seen from `type`; the name itself until it denotes one.
void SetVariable(Tree& tree, uint16_t type, SyntaxObject& object, std::string_view name, Use use);
/// A type by its name relative to the group, else the text as it is. An empty text leaves no comment.
void SetComment(Tree& tree, uint16_t type, std::string_view text);

// The type gets the source's properties in place of its own. A type that they refer to is looked up again by its name,
// seen from here.
void CopyItem(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source);
/// Delimited, fixed or implicit as `type` is; place holders and the subclass belong to it.
void CopyGroup(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source);
void CopySyntax(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source);
void CopyXml(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source);

}  // namespace weft::treestore
