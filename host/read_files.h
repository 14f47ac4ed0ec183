// Removing a file that was read, and never the next one of its name.
//
//     const File order("/in/order.txt", FileMode::Read);
//     const FileState read = *order.State();
//     ...
//     if (std::error_code error = RemoveRead("/in/order.txt", read)) ...  // kHasChanged: another file, or written anew
//
// It loses its name first, so that nobody comes in between, is looked at, and only then goes or gets its name back. A
// process that is killed meanwhile leaves it under the other name, which FindLeftRead knows.
#pragma once

#include <functional>
#include <string>
#include <system_error>
#include <vector>

#include "host/files.h"

namespace weft {

inline constexpr std::errc kHasChanged = std::errc::text_file_busy;

/// Fails with kHasChanged when the name leads to another file by now, or when the file was written since or may still
/// be. `isLeaving` is called once that is certain, and nobody finds the file any more.
std::error_code RemoveRead(const PathArg& path, const FileState& read, const std::function<void()>& isLeaving = {});

struct LeftRead {
    std::string path;  ///< as it is called now
    std::string name;  ///< its own, in the same folder
};
/// What processes that are gone have left in the folder. Before this process removes anything there.
std::vector<LeftRead> FindLeftRead(const std::string& folder);
/// Its own name again, or one like it when that is taken.
std::error_code GiveBack(const LeftRead& file);

}  // namespace weft
