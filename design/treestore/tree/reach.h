// Which types lie inside another one in the data: as its components, theirs, and the partitions of each.

#pragma once

#include "design/treestore/tree/names.h"

namespace weft::treestore {

/// The types of that name that can occur inside the context.
std::vector<uint16_t> FindAllInside(const Tree& tree, uint16_t context, std::string_view name);
/// The first of them.
std::optional<uint16_t> FindInside(const Tree& tree, uint16_t context, std::string_view name);

/// A way from a context to a type somewhere inside it.
struct Route {
    uint16_t target = 0;
    std::vector<uint16_t> types;  ///< the context, then every type entered on the way
    /// The position of the component at which the target was met. Of a partition the target itself, which stands in
    /// place of its partitioned type.
    uint16_t last = 0;
    bool isPartition = false;
};
/// The only way to a type of that name; null when there is none, or more than one.
std::optional<Route> FindOnlyRoute(const Tree& tree, uint16_t context, std::string_view name);

}  // namespace weft::treestore
