#pragma once

#include <memory>
#include <string_view>

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// A tree of its root alone, a category of that name.
std::shared_ptr<Tree> MakeTree(std::string_view rootName);

}  // namespace weft::treestore
