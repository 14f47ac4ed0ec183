// Trees that the schema registry keeps itself, for callers with texts of either form. The entries of the store ask here
// for the handles that IsXmlTypeTree tells.

#pragma once

#include <string>

#include "design/treestore/tree/caller_texts.h"

namespace weft::treestore {

/// A record of a type; of its components and restriction values the one at the position, which comes last.
template <class Record, class... Position>
int GetKept(TypeTreeHandle tree, uint16_t type, Record* record, Position... position);

/// One of the registry's entries that name a type. Null when it names nothing.
using KeptName = char16_t*(TypeTreeHandle, uint16_t type, char16_t* buffer, uint16_t size);
inline char16_t* GiveKeptName(KeptName* entry, TypeTreeHandle tree, uint16_t type, char16_t* buffer, uint16_t size) {
    return entry(tree, type, buffer, size);
}
inline char* GiveKeptName(KeptName* entry, TypeTreeHandle tree, uint16_t type, char* buffer, uint16_t size) {
    std::u16string name(size + size_t{1}, u'\0');
    if (!buffer || !entry(tree, type, name.data(), size)) return nullptr;
    CopyText(buffer, size + size_t{1}, ToUtf8(TextView(name.c_str())));
    return buffer;
}

}  // namespace weft::treestore
