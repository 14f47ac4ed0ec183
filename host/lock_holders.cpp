/*
 * Looks up a file's inode among the flock entries of /proc/locks and rates the holders by whether
 * they could write the file themselves. WhoLocks keeps the highest rating, IsLockedByReaders makes
 * a yes or no of it, and OpenPastReaders opens without a lock when such a holder is all that stood
 * in the way.
 */
#include "host/lock_holders.h"

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>

#include "host/folder_watch.h"

namespace weft {
namespace {

/// Whether the process has one of its groups.
bool IsInGroup(const std::string& process, gid_t group) {
    std::istringstream lines(ReadTextFile(process + "/status").value_or(""));
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string name;
        words >> name;
        if (name != "Gid:" && name != "Groups:") continue;
        // Both lines hold several ids, so words are read until one is no number or the line ends.
        for (gid_t one = 0; words >> one;)
            if (one == group) return true;
    }
    return false;
}

/// Whether the file's access list lets further users or groups write.
bool HasFurtherWriters(const std::string& path, const struct stat& file) {
    // With an access list, the group bits of the mode are the mask of the list: without group
    // write, no named user or group may write either. Size 0 asks just for the list's length. Its
    // entries are not read, so a list with a writable mask counts for whoever holds the lock.
    return (file.st_mode & S_IWGRP) != 0 && getxattr(path.c_str(), "system.posix_acl_access", nullptr, 0) > 0;
}

LockedBy Classify(const std::string& process, const std::string& path, const struct stat& file) {
    struct stat holder;
    // The owner of /proc/<pid> stands for the process's user; the folder is gone once the process
    // is.
    if (stat(process.c_str(), &holder) != 0) return LockedBy::Departed;
    const bool mayWrite = holder.st_uid == 0 || holder.st_uid == geteuid() || holder.st_uid == file.st_uid ||
                          (file.st_mode & S_IWOTH) != 0 || HasFurtherWriters(path, file) ||
                          ((file.st_mode & S_IWGRP) != 0 && IsInGroup(process, file.st_gid));
    return mayWrite ? LockedBy::Writers : LockedBy::Readers;
}

}  // namespace

LockedBy WhoLocks(const std::string& path) {
    struct stat file;
    const std::string native = ResolvePath(path);
    if (stat(native.c_str(), &file) != 0) return LockedBy::Nobody;
    // "1: FLOCK  ADVISORY  WRITE 4711 08:01:1234 0 EOF". Some file systems have another device there than in `stat`.
    const std::string number = ":" + std::to_string(file.st_ino);
    std::istringstream lines(ReadTextFile("/proc/locks").value_or(""));
    LockedBy holder = LockedBy::Nobody;
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string order, kind, advisory, access, process, place;
        words >> order >> kind >> advisory >> access >> process >> place;
        // The colon keeps inode 234 from matching "08:01:1234". A request that still waits has
        // "->" after its number, which lands in `kind`, so it is not taken for a holder.
        if (kind == "FLOCK" && place.ends_with(number))
            holder = std::max(holder, Classify("/proc/" + process, native, file));
    }
    return holder;
}

bool IsLockedByReaders(const std::string& path) {
    const LockedBy holder = WhoLocks(path);
    // Where it cannot be told whether the file is being written, it counts as written and the lock
    // is respected.
    return holder == LockedBy::Readers || (holder == LockedBy::Departed && !IsBeingWritten(path).value_or(true));
}

File OpenPastReaders(const PathArg& path, FileMode mode, FileLock lock) {
    File file(path, mode, lock);
    const bool isPassedOver = file.Error() == std::errc::operation_would_block && IsLockedByReaders(file.Path());
    return isPassedOver ? File(path, mode) : std::move(file);
}

}  // namespace weft
