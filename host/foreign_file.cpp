#include "host/foreign_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "host/clock.h"
#include "host/lock_holders.h"
#include "host/process.h"
#include "host/threads.h"

namespace weft {
namespace {

/// An error number or 0.
int OpenOnce(const std::string& path, File& file) {
    const auto reopen = [&] {
        file = File::Adopt(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        return file.IsOpen();
    };
    if (!reopen()) return errno == ELOOP ? EACCES : errno;
    struct stat opened, named;
    if (fstat(file.Handle(), &opened) != 0) return errno;
    if (!S_ISREG(opened.st_mode)) return EACCES;
    // Without the error of a lock that is passed over.
    if (!file.Lock(FileLock::Shared) && (!IsLockedByReaders(path) || !reopen())) return EWOULDBLOCK;
    // One that was replaced before the lock was granted has left its name.
    if (lstat(path.c_str(), &named) != 0) return errno;
    return opened.st_dev == named.st_dev && opened.st_ino == named.st_ino ? 0 : EWOULDBLOCK;
}

}  // namespace

File OpenForeignFile(const std::string& path, std::chrono::milliseconds patience, std::error_code& error) {
    constexpr std::chrono::milliseconds kStep(2);
    const int64_t end = SteadyNanoseconds() + patience.count() * kNanosecondsPerMillisecond;
    for (;;) {
        File file;
        const int failure = OpenOnce(path, file);
        error = {failure, std::system_category()};
        if (failure == 0) return file;
        if (failure != EWOULDBLOCK || SteadyNanoseconds() > end || Interrupted()) return {};
        Sleep(kStep);
    }
}

}  // namespace weft
