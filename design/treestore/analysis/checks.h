// The checks of a tree's structure, in the order in which they run. Some also mend what they find, or write into the
// tree what they found out.

#pragma once

#include "design/treestore/analysis/analysis.h"

namespace weft::treestore {

/// False for what only subtypes stand for in the data: a category, and a partitioned type that is no partition itself.
inline bool HasOwnData(const Tree& tree, uint16_t type) {
    const TypeRecord& record = tree.types[type];
    return !record.IsCategory() && (!record.IsPartitioned() || tree.types[tree.ParentOf(type)].IsPartitioned());
}

/// Each type by itself: its class, its sizes, its syntax objects. Stops when groups are empty.
void CheckTypes(Analysis& analysis);
void CheckSyntax(Analysis& analysis, uint16_t type);
/// A component that tells the size of the next one, or needs to be told its own. `position` counts from 0.
void CheckSizing(Analysis& analysis, uint16_t group, size_t position);

/// Finds the types that components are named after. From then on a component refers to its type.
void ResolveComponents(Analysis& analysis);
/// Parses the rules again whose names denoted nothing before.
void ResolveRules(Analysis& analysis);

/// Comments that are made of themselves; ranges of components; one type in two places of a group's data.
void CheckRelations(Analysis& analysis);

/// Partitions of partitioned types, and the values that tell them apart.
void CheckPartitions(Analysis& analysis);

/// Whether a reader of the data can tell which component comes next, and where one ends.
void CheckDistinction(Analysis& analysis);

}  // namespace weft::treestore
