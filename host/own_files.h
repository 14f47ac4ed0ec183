// Files that nobody but their owner may read, whatever the process's mask lets others do.

#pragma once

#include "host/files.h"

namespace weft {

/// A new file, or an existing one emptied, as with FileMode::Create.
File CreateOwnFile(const PathArg& path, FileLock lock = FileLock::None);

/// Whether the process's user has the file. What others have put in its place says what they like.
bool IsOwnFile(const File& file);

}  // namespace weft
