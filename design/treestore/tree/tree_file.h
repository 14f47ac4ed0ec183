// Type-tree files: a header of 172 bytes, the text pools, the lists, and the record tables, each as it lies in memory
// but for ids and lists. Nothing stands behind the last table.

#pragma once

#include <memory>
#include <vector>

#include "design/treestore/tree/tree.h"
#include "host/bytes.h"

namespace weft::treestore {

enum class ReadResult : uint8_t {
    Ok,
    NoTree,  ///< not a type tree, cut, or damaged beyond reading
    Older,   ///< of a revision that has to be brought up to date first
};

struct ReadTree {
    ReadResult result = ReadResult::NoTree;
    std::unique_ptr<Tree> tree;
};

ReadTree DecodeTree(ByteView file);
/// Throws TreeRefusal when the lists of the tree do not fit a file.
std::vector<uint8_t> EncodeTree(const Tree& tree);

/// The file exists and holds something else, for example an XML schema. A file too short to tell is not foreign.
bool IsForeignFile(const std::string& path);

/// Moves records together, in every table, and gives up most of the free ones.
void CompactTables(Tree& tree);
/// CompactTables would make the table of types or that of components smaller.
bool CanCompact(const Tree& tree);

}  // namespace weft::treestore
