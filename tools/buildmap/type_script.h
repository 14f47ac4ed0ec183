// Type trees from the scripts that people write.

#pragma once

#include <string>

/// False when the script has errors, which are told. `warnings`: what is to be said when the maps are known, too.
bool MakeTree(const std::string& script, const std::string& treePath, std::string& warnings);
