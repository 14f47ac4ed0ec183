/*
 * Creates files with mode 0600 and opens files for reading after checking that the process's
 * effective user owns them. Creation makes the name with narrow rights before the File opens it;
 * reading checks the name first and then what was really opened.
 */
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
    // A file that existed made the exclusive open fail and still has its old mode, so it is
    // narrowed here. Devices and pipes keep theirs.
    if (file && fstat(file.Handle(), &status) == 0 && S_ISREG(status.st_mode)) fchmod(file.Handle(), kOwnerOnly);
    return file;
}

File OpenOwnFile(const PathArg& path) {
    const std::string native = ResolvePath(path);
    struct stat named, opened;
    // lstat checks who owns the link itself; fstat below checks the file it led to.
    if (lstat(native.c_str(), &named) != 0 || named.st_uid != geteuid()) return {};
    // Without O_NONBLOCK, opening a named pipe would wait for a writer.
    File file = File::Adopt(open(native.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    const bool isPlain = file && fstat(file.Handle(), &opened) == 0 && S_ISREG(opened.st_mode);
    return isPlain && opened.st_uid == geteuid() ? std::move(file) : File();
}

std::string ReadWhole(File& file) {
    std::string content(file.Size().value_or(0), '\0');
    // Cut to what was read, so a short read leaves no zero bytes at the end.
    content.resize(file.ReadAt(0, content.data(), content.size()));
    return content;
}

bool IsOwnFile(const File& file) {
    struct stat status;
    return fstat(file.Handle(), &status) == 0 && status.st_uid == geteuid();
}

}  // namespace weft
