// The trees that are open in this process, and the handles to them.

#pragma once

#include <memory>
#include <string_view>

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// What TDBGetLastError answers without a handle: why the last tree could not be opened or made.
extern uint16_t libraryError;

/// A tree may have several handles and lives as long as one of them.
TypeTreeHandle AddHandle(std::shared_ptr<Tree> tree, uint8_t access);
/// Whatever the handle may do. False when it is none of an open tree.
bool CloseHandle(TypeTreeHandle handle);

/// For work that calls back, as the handle may be closed meanwhile. Null when it is none of an open tree.
std::shared_ptr<Tree> KeepTree(TypeTreeHandle handle);
/// The open tree of that file.
std::shared_ptr<Tree> FindOpenTree(std::string_view fileName);

}  // namespace weft::treestore
