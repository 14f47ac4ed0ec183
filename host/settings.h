// Settings: files with [sections] and name=value lines, and the user's own store of such settings.
//
// The store is one text file, settings.ini in the folder "weftmaker" of the user's configuration; the variable
// VRX_SETTINGS names another file. Its sections are keys that may lie below each other: "Adapters/File/Options".
// Sections and names ignore the case of A to Z; "\" and "/" in a key are the same.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "host/paths.h"

namespace weft {

/// A settings file that is only read. Of two equal names the first one counts. Blanks around names and values, and one
/// pair of quotes around a value, do not belong to them. Lines that begin with ";" or "#" are comments, and so is what
/// follows a ";" behind a blank.
class IniFile {
  public:
    IniFile() = default;
    explicit IniFile(std::string_view text);
    /// Null when the file cannot be read.
    static std::optional<IniFile> Load(const PathArg& path);

    std::optional<std::string> Get(std::string_view section, std::string_view name) const;
    std::string Get(std::string_view section, std::string_view name, std::string_view otherwise) const;
    /// The number that the value begins with, else `otherwise`.
    int64_t GetNumber(std::string_view section, std::string_view name, int64_t otherwise) const;

  private:
    struct Entry {
        std::string section, name, value;
    };
    std::vector<Entry> entries_;
};

/// Changes or adds one value of a settings file, which is made when it is not there. All else in it stays.
std::error_code SetIniValue(const PathArg& path, std::string_view section, std::string_view name,
                            std::string_view value);

/// Any bytes may be stored. Changes by other processes are seen at the next call.
std::optional<std::string> GetSetting(std::string_view key, std::string_view name);
/// Whether the store has the key or one below it, with values or without.
bool HasSettings(std::string_view key);
std::error_code SetSetting(std::string_view key, std::string_view name, std::string_view value);

struct Setting {
    std::string key, name, value;
};
/// In one write: all of them are stored, or none.
std::error_code SetSettings(const std::vector<Setting>& settings);
std::string SettingsPath();

}  // namespace weft
