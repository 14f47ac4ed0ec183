// The program's arguments as the shell gave them.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "formats/calls/map_environment.h"

namespace weft::cmdserver {

struct Arguments {
    std::string profileFile;   ///< -prof=FILE
    std::string settingsFile;  ///< -N=FILE
    bool wantsHelp = false, wantsVersion = false;
    std::string maps;   ///< a map command line
    std::string error;  ///< why there is none

    explicit Arguments(const std::vector<std::string>& arguments);
};

/// A profile file: eight lines that each hold a key and its value. Null when it cannot be read or a key is missing.
struct Profile {
    ProfileSettings settings{};
    std::string file;

    static std::optional<Profile> Load(const std::string& path);
};

}  // namespace weft::cmdserver
