// Warnings about type trees that only matter where data are read.

#pragma once

#include <set>
#include <string>

/// The messages of the type-tree maker without those that say how a reader could go wrong in data which no map reads,
/// or where a rule tells him. `read`: the types of the maps' input cards in this tree, as in "Order Sales". Empty when
/// nothing is left to say.
std::string WithoutNeedlessWarnings(const std::string& messages, const std::string& treePath,
                                    const std::set<std::string>& read);

/// Warns of records of fixed size that are looked for again after wrong data, though nothing tells where one begins.
std::string VainRestarts(const std::string& treePath, const std::set<std::string>& read);
