// Type trees from the scripts that people write.

#pragma once

#include <cstdint>
#include <string>

struct TreeMaking {
    uint16_t errors = 0, warnings = 0;
    std::string messages;
};
TreeMaking MakeTree(const std::string& script, const std::string& treePath);

/// False when the script has errors, which are told. `warnings`: what is to be said when the maps are known, too.
bool MakeTree(const std::string& script, const std::string& treePath, std::string& warnings);
