// Patterns of files that are watched, by their folders.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "adapters/file/known_files.h"
#include "formats/triggers.h"

namespace weft::fileadapter {

/// What stands for the wildcards of a watch in the names of a file's outputs. Two names may differ in other letters or
/// in their coding only, as "a.txt" and "a.TXT" for "*.txt": then the whole name of the later one stands for them.
class OutputNames {
  public:
    std::string For(const std::string& name, std::string_view wildcard);
    /// Forgets names that were told some time ago.
    void ForgetIf(const std::function<bool(const std::string& name)>& isGone);

  private:
    struct Owner {
        std::string name;
        std::chrono::steady_clock::time_point told;
    };
    std::unordered_map<std::string, Owner> owners_;  ///< by what their wildcards took
};

struct Watch {
    explicit Watch(const TriggerEntry& entry);

    /// What the pattern's wildcards stand for in the name. Null for files that are not meant: others, those that are
    /// still being sent under this name, and what programs keep beside a file for themselves.
    std::optional<std::string_view> Match(std::string_view name) const;

    std::string folder, pattern;  ///< the folder with its last separator
    uint16_t number, card;
    uint32_t low, high;
    bool isTaken;  ///< its files go with their runs
    KnownFiles known;
    OutputNames outputs;
};

/// Two watches of one folder that may take the same file must have the same marks: one of them would hold the file back
/// from the other.
bool MarksClash(const Watch& a, const Watch& b);

}  // namespace weft::fileadapter
