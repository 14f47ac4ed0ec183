#pragma once

// The checks of a tree's structure, in the order in which they run. Some also mend what they find, or write into the
// tree what they found out.

#include "design/treestore/analysis/analysis.h"

namespace weft::treestore {

/// Finds the types that components are named after. From then on a component refers to its type.
void ResolveComponents(Analysis& analysis);
/// Parses the rules again whose names denoted nothing before.
void ResolveRules(Analysis& analysis);

}  // namespace weft::treestore
