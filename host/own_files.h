// Files that nobody but their owner may read, whatever the process's mask lets others do.

#pragma once

#include "host/files.h"

namespace weft {

/// A new file, or an existing one emptied, as with FileMode::Create.
File CreateOwnFile(const PathArg& path, FileLock lock = FileLock::None);

}  // namespace weft
