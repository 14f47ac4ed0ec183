// What a program that runs maps from a shell takes of its arguments before the maps get the rest.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "formats/calls/map_environment.h"
#include "host/settings.h"

namespace weft::cmdserver {

struct Arguments {
    std::string profileFile;   ///< -prof=FILE
    std::string settingsFile;  ///< -N=FILE
    bool wantsHelp = false, wantsVersion = false;
    std::vector<const char*> maps;  ///< the others, for MapServer::lpArguments; they lie in what was given

    explicit Arguments(const std::vector<std::string>& arguments);
};

/// Passwords in the program's own arguments, which the system shows to everybody, become "***". Copy them before.
void HidePasswords(char** arguments);

/// A profile file: eight lines that each hold a key and its value. Null when it cannot be read or a key is missing.
struct Profile {
    ProfileSettings settings{};
    std::string file;

    static std::optional<Profile> Load(const std::string& path);
};

/// How often each map runs between one load and one unload, 0: once. Above 0 somebody says when the next run begins,
/// below nobody is asked.
int32_t RunsOf(const IniFile& settings);

}  // namespace weft::cmdserver
