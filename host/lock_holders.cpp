#include "host/lock_holders.h"

#include <sys/stat.h>
#include <unistd.h>

#include <sstream>

#include "host/files.h"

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
        for (gid_t one = 0; words >> one;)
            if (one == group) return true;
    }
    return false;
}

bool MayWrite(const std::string& process, const struct stat& file) {
    struct stat holder;
    // One that is gone has left the lock to a child of its own, which a Launcher or a map never does.
    if (stat(process.c_str(), &holder) != 0) return false;
    if (holder.st_uid == 0 || holder.st_uid == geteuid() || holder.st_uid == file.st_uid) return true;
    return (file.st_mode & S_IWOTH) != 0 || ((file.st_mode & S_IWGRP) != 0 && IsInGroup(process, file.st_gid));
}

}  // namespace

bool IsLockedByStrangers(const std::string& path) {
    struct stat file;
    if (stat(ResolvePath(path).c_str(), &file) != 0) return false;
    // "1: FLOCK  ADVISORY  WRITE 4711 08:01:1234 0 EOF". Some file systems have another device there than in `stat`.
    const std::string number = ":" + std::to_string(file.st_ino);
    std::istringstream lines(ReadTextFile("/proc/locks").value_or(""));
    bool isLocked = false;
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string order, kind, advisory, access, process, place;
        words >> order >> kind >> advisory >> access >> process >> place;
        if (kind != "FLOCK" || !place.ends_with(number)) continue;
        if (MayWrite("/proc/" + process, file)) return false;
        isLocked = true;
    }
    return isLocked;
}

}  // namespace weft
