/*
 * Defines some file functions of the C library anew for the whole test program, so that they
 * behave as on a mounted cloud while a MountedCloud lives. Its constructor and destructor only
 * switch one shared flag, which each replacement reads on every call. With the flag off, they pass
 * the call on to the kernel.
 */
#include "tests/host/mounted_cloud.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>

namespace weft::test {

static std::atomic<bool> isThere = false;

MountedCloud::MountedCloud() {
    isThere = true;
}
MountedCloud::~MountedCloud() {
    isThere = false;
}

}  // namespace weft::test

using weft::test::isThere;

// They stand in for the functions of the machine, also for the library that is tested.
#define STANDS_IN extern "C" __attribute__((visibility("default")))

static int Fail(int error) {
    errno = error;
    return -1;
}

STANDS_IN int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags) noexcept {
    if (isThere) return Fail(EINVAL);
    return static_cast<int>(syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
}

STANDS_IN int link(const char* from, const char* to) noexcept {
    return isThere ? Fail(EIO) : linkat(AT_FDCWD, from, AT_FDCWD, to, 0);
}

STANDS_IN int rename(const char* from, const char* to) noexcept {
    struct stat file;
    // The kernel is called directly, since rename would lead back into this function. A missing
    // source goes the same way and gets its usual error.
    if (!isThere || stat(from, &file) != 0)
        return static_cast<int>(syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0));
    std::error_code error;
    std::filesystem::copy_file(from, to, std::filesystem::copy_options::overwrite_existing, error);
    // A copy has its own file number and new times; the old times are put back, as a real renaming
    // would keep them.
    const timespec times[] = {file.st_atim, file.st_mtim};
    return error || utimensat(AT_FDCWD, to, times, 0) != 0 ? Fail(EIO) : unlink(from);
}

STANDS_IN int fstatfs(int file, struct statfs* system) noexcept {
    const int result = static_cast<int>(syscall(SYS_fstatfs, file, system));
    if (isThere) system->f_type = FUSE_SUPER_MAGIC;
    return result;
}
