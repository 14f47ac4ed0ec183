#include "host/own_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace weft {

File CreateOwnFile(const PathArg& path, FileLock lock) {
    constexpr mode_t kOwnerOnly = 0600;
    // Whoever could open it while it is empty would read what comes later.
    const int made = open(ResolvePath(Exactly(path)).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, kOwnerOnly);
    if (made >= 0) close(made);
    File file(path, FileMode::Create, lock);
    struct stat status;
    if (file && fstat(file.Handle(), &status) == 0 && S_ISREG(status.st_mode)) fchmod(file.Handle(), kOwnerOnly);
    return file;
}

bool IsOwnFile(const File& file) {
    struct stat status;
    return fstat(file.Handle(), &status) == 0 && status.st_uid == geteuid();
}

}  // namespace weft
