// Names that stand for resources: "%ORDERS%/in.txt" with the line "ORDERS=/data/orders" in the table's file.
//
// A program opens one table and hands it to the modules that resolve commands and paths with it. Names ignore the case
// of A to Z. Lines that are empty, begin with "#" or have no "=" say nothing; of two equal names the last one counts.

#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/paths.h"
#include "host/texts.h"

namespace weft {

/// What looks like such a name and stands for itself, as people write them: "%C3%A4" is a letter of a URL, "%Y%m%d" a
/// date. Without those in `others`, as in "%data%%file%".
std::vector<std::string_view> UnknownNames(std::string_view text, std::string_view others = {});

/// Any thread may resolve, also while another one refreshes.
class ResourceNames {
  public:
    /// Null when the file cannot be read.
    static std::unique_ptr<ResourceNames> Load(const PathArg& path);
    /// Takes the names from a file, in place of the present ones; when it cannot be read, nothing changes.
    bool Refresh(const PathArg& path);

    /// The text with the values in place of the names; null when it holds no name of the table. What a value holds is
    /// not resolved again. Names that stand in `others`, as in "%data%%file%", stay.
    std::optional<std::string> Resolve(std::string_view text, std::string_view others = {}) const;

  private:
    using Table = std::map<std::string, std::string, FoldedLess>;

    std::shared_ptr<const Table> Current() const;

    mutable std::mutex mutex_;
    std::shared_ptr<const Table> table_;
};

}  // namespace weft
