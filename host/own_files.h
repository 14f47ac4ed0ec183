// Files that nobody but their owner may read, whatever the process's mask lets others do.

#pragma once

#include "host/files.h"

namespace weft {

/// A new file, or an existing one emptied, as with FileMode::Create.
File CreateOwnFile(const PathArg& path, FileLock lock = FileLock::None);

/// For reading; a plain file of the process's user, or a link that he made to one. Nothing that others have put in its
/// place is waited for.
File OpenOwnFile(const PathArg& path);
std::string ReadWhole(File& file);

/// Whether the process's user has the file. What others have put in its place says what they like.
bool IsOwnFile(const File& file);

}  // namespace weft
