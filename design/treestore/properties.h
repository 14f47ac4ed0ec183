#pragma once

// Property records of types: taking them, emptying them, copying them, giving them back.

#include "design/treestore/names.h"
#include "design/treestore/tree.h"

namespace weft::treestore {

/// Makes the type an item of this kind and gives its record. A record of the other table, and what a record of another
/// kind held, goes; so do the restriction values then.
ItemRecord& TakeItem(Tree& tree, uint16_t type, ItemMark kind);
NumberRecord& TakeNumber(Tree& tree, uint16_t type);

/// The type's record, a new one when it has none.
GroupRecord& TakeGroup(Tree& tree, uint16_t type);
SyntaxRecord& TakeSyntax(Tree& tree, uint16_t type);
XmlRecord& TakeXml(Tree& tree, uint16_t type);

/// These release every text, restriction value and component of the record, and chain it as free. Of the root's
/// records, which stay, they refuse with false.
bool FreeItemRecord(Tree& tree, uint16_t type);
bool FreeGroupRecord(Tree& tree, uint16_t type);
bool FreeSyntaxRecord(Tree& tree, uint16_t type);
bool FreeXmlRecord(Tree& tree, uint16_t type);

void ClearRestrictions(Tree& tree, uint16_t type);

/// Sets the value of a syntax object, releasing the old one.
void SetLiteral(Tree& tree, SyntaxObject& object, std::string_view languageCharSetAndText);
/// A variable: the type that the name denotes for this use, else the name itself until it denotes one.
void SetVariable(Tree& tree, uint16_t type, SyntaxObject& object, std::string_view name, Use use);
void ClearValue(Tree& tree, SyntaxObject& object);

/// The type gets the source's properties of that kind in place of its own. Between two trees, a reference to a type
/// becomes the type of that name, or the name.
void CopyItem(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source);
void CopyGroupFormat(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source);
void CopySyntax(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source);

}  // namespace weft::treestore
