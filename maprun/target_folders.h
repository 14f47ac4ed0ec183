// The folders in which a run puts files: a source goes only once their names are on the disk, too.

#pragma once

#include <set>
#include <string>
#include <system_error>

#include "maprun/run_records.h"

namespace weft::maprun {

using Folders = std::set<std::string>;

/// The one in which a file is really put.
void AddFolderOf(const std::string& file, Folders& folders);
/// Those in which the run put files.
Folders FoldersOf(const MapRun& map, bool input);
/// Returns when the names of the files in them are on the disk, too. Folders that only take files, and show none, leave
/// that to the system.
std::error_code Flush(const Folders& folders);

}  // namespace weft::maprun
