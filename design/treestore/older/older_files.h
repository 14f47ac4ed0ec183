// Type-tree files of earlier revisions. They are read as the present one: first their bytes take on the layout of
// today, then the tree gets what has changed in meaning since, one revision after the other.

#pragma once

#include <optional>
#include <vector>

#include "design/treestore/tree/tree_file.h"

namespace weft::treestore {

/// What DecodeTree calls older. The tree counts as changed; ReadResult::Older for a revision that is not read.
ReadTree ReadOlderTree(ByteView file);

/// How far a file's contents are from today's.
struct FileAge {
    uint8_t version = 0, revision = 0;
};

/// The same records in the layout of today; null when the file has the layout of no revision. Corrects the version.
std::optional<std::vector<uint8_t>> AdoptLayout(ByteView file, FileAge& age);

/// What changed in meaning. False when the tree holds what no revision tells how to read.
bool Upgrade(Tree& tree, FileAge age);

}  // namespace weft::treestore
