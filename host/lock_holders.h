// Who holds the lock of a file: the system lets everybody lock what he may read.
#pragma once

#include <cstdint>
#include <string>

#include "host/files.h"

namespace weft {

/// Of several the last one in this order.
enum class LockedBy : uint8_t {
    Nobody,    ///< or the system does not tell
    Readers,   ///< who may not write the file, and have no business with its lock
    Departed,  ///< a process that is gone and left the lock to a child, as shells do
    Writers
};
LockedBy WhoLocks(const std::string& path);

/// For files that only a Launcher or a map has to lock, neither of which leaves that to a child.
inline bool IsLockedByStrangers(const std::string& path) {
    const LockedBy holder = WhoLocks(path);
    return holder == LockedBy::Readers || holder == LockedBy::Departed;
}

/// For files that all kinds of programs lock. Such a lock says nothing of what the file holds.
bool IsLockedByReaders(const std::string& path);
/// Passes over such a lock, and then has none itself.
File OpenPastReaders(const PathArg& path, FileMode mode, FileLock lock);

}  // namespace weft
