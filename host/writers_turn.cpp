/*
 * Lets writers of one file take turns by means of a locked file beside it, the turn file. Take
 * makes and locks it, or waits for that of another writer; Open then opens the target with an
 * exclusive lock, or without one when readers stand in the way too long. The size of the turn file
 * is the signal: 0 while the turn is merely held, 1 once the writer goes ahead in spite of
 * readers. IsInWork reads that signal, and OpenBetweenAppends uses it to find a moment when no
 * write is under way.
 */
#include "host/writers_turn.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "host/clock.h"
#include "host/file_writers.h"
#include "host/links.h"
#include "host/lock_holders.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/threads.h"

namespace weft {
namespace {

constexpr std::chrono::milliseconds kPatienceWithReaders(100), kStep(2);

std::string TurnFileOf(const std::string& target) {
    return NameForAdding(target, ".turn.tmp");
}

int64_t EndOf(std::chrono::milliseconds patience) {
    return SteadyNanoseconds() + patience.count() * kNanosecondsPerMillisecond;
}
bool MayWaitUntil(int64_t end) {
    if (SteadyNanoseconds() > end || Interrupted()) return false;
    Sleep(kStep);
    return true;
}

/// Locked before others can see it. Not open where it cannot be.
File CreateTurnFile(const std::string& target) {
    File file = File::CreateNameless(SplitPath(std::string_view(target)).folder, Exactly(target));
    struct stat model, own;
    if (!file || stat(target.c_str(), &model) != 0) return {};
    if (fchown(file.Handle(), model.st_uid, model.st_gid) != 0) (void)!fchown(file.Handle(), uid_t(-1), model.st_gid);
    if (fstat(file.Handle(), &own) != 0) return {};
    // Asks for the group that the file really has, as fchown may have failed. A target of mode
    // 0664 whose group was taken over gives 0660, one of 0644 gives 0600.
    const mode_t group = own.st_gid == model.st_gid && model.st_mode & S_IWGRP ? S_IRGRP | S_IWGRP : 0;
    const mode_t others = model.st_mode & S_IWOTH ? S_IROTH | S_IWOTH : 0;
    const bool isReady =
        fchmod(file.Handle(), S_IRUSR | S_IWUSR | group | others) == 0 && flock(file.Handle(), LOCK_EX | LOCK_NB) == 0;
    return isReady ? std::move(file) : File();
}

/// That of somebody else, once he is done. An error number or 0.
int OpenTurnFile(const std::string& path, File& file) {
    // A link is not followed, and a pipe under that name does not block the opening.
    file = File::Adopt(open(path.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat opened, named;
    if (!file || fstat(file.Handle(), &opened) != 0 || flock(file.Handle(), LOCK_EX | LOCK_NB) != 0) return errno;
    if (lstat(path.c_str(), &named) != 0) return errno;
    // The holder may have removed the name between open and flock. A lock on a file that others no
    // longer find is worth nothing, so ENOENT makes Take try again.
    return opened.st_ino == named.st_ino ? 0 : ENOENT;
}

/// Strangers could put one there to keep others away. Where nobody can tell, as the other file is gone, it counts.
bool IsOfWriter(const std::string& turnFile, const std::string& target) {
    struct stat status, written;
    if (lstat(turnFile.c_str(), &status) != 0 || status.st_uid == geteuid()) return true;
    const File file(Exactly(target), FileMode::Read);
    if (!file || fstat(file.Handle(), &written) != 0) return true;
    // Only members give a file to a group. Services have some of which the system's lists say nothing.
    return MayWrite(status.st_uid, file.Handle()) || (written.st_mode & S_IWGRP && status.st_gid == written.st_gid);
}

}  // namespace

WritersTurn::WritersTurn(const std::string& target, std::chrono::seconds patience)
    : target_(target), path_(TurnFileOf(target)), end_(EndOf(patience)) {
    Take();
}

WritersTurn::~WritersTurn() {
    // Removed while still locked; whoever has it open already sees by the inode that it has gone.
    if (turn_) unlink(path_.c_str());
}

void WritersTurn::Take() {
    do {
        File file = CreateTurnFile(target_);
        const std::error_code error = file ? file.GiveName(path_) : make_error_code(std::errc::not_supported);
        if (error && (error != std::errc::file_exists || !IsOfWriter(path_, target_))) return;
        const int failure = error ? OpenTurnFile(path_, file) : 0;
        // Emptied, as a writer that ended early may have left its 1 in there.
        if (failure == 0 && file.Truncate(0)) turn_ = std::move(file);
        // Held by another or just removed: worth another try. After other errors there is no turn,
        // and Open does without.
        if (failure != EWOULDBLOCK && failure != ENOENT) return;
    } while (MayWaitUntil(end_));
}

File WritersTurn::Open(std::error_code& error) {
    const int64_t endWithReaders = EndOf(kPatienceWithReaders);
    do {
        File file(Exactly(target_), FileMode::ReadWrite, FileLock::Exclusive);
        error = file.Error();
        if (file && !turn_ && IsInWork(target_)) error = make_error_code(std::errc::operation_would_block);
        if (error != std::errc::operation_would_block) return file;
        // `continue` leads to the loop's condition, so it sleeps a step and watches the time.
        // Readers get 100 ms before they are passed over.
        if (!turn_ || SteadyNanoseconds() < endWithReaders || !IsLockedByReaders(target_)) continue;
        // Told before the last look: of two who come at the same time at least one sees the other.
        if (turn_.Truncate(1) && IsLockedByReaders(target_)) {
            // Opened without a lock: from here on only the turn file tells readers, so this object
            // must live until the writing is done.
            file = File(Exactly(target_), FileMode::ReadWrite);
            error = file.Error();
            return file;
        }
        turn_.Truncate(0);
    } while (MayWaitUntil(end_));
    return {};
}

bool IsInWork(const std::string& target) {
    const std::string turnFile = TurnFileOf(target);
    struct stat status;
    // A turn file left behind by a process that ended has no lock and does not count.
    return lstat(turnFile.c_str(), &status) == 0 && status.st_size != 0 && WhoLocks(turnFile) != LockedBy::Nobody &&
           IsOfWriter(turnFile, target);
}

std::string NameForAdding(const std::string& target, std::string_view ending) {
    constexpr size_t kLongestName = 200;
    const PathParts<std::string_view> parts = SplitPath(std::string_view(target));
    return std::string(parts.folder).append(".weft-").append(CutText(parts.Name(), kLongestName)).append(ending);
}

File OpenBetweenAppends(const PathArg& path, std::chrono::milliseconds patience, uint64_t& end,
                        std::error_code& error) {
    const int64_t endOfPatience = EndOf(patience);
    do {
        File file(path, FileMode::Read, FileLock::Shared);
        const bool isLocked = file.IsOpen();
        if (file.Error() == std::errc::operation_would_block) file = File(path, FileMode::Read);
        error = file.Error();
        if (error) return {};
        std::error_code isPlanted;
        const std::string target = FollowLinks(file.Path(), isPlanted);
        const auto isInPart = [&] { return IsInWork(target) || (!isLocked && !IsLockedByReaders(target)); };
        const bool wasInPart = isInPart();
        // The size counts only when no write was under way both before and after it was read.
        const uint64_t size = file.Size().value_or(0);
        if (!wasInPart && !isInPart()) {
            // Those who add to the file do not wait for somebody who may not write it.
            const bool mayGrow = !isLocked || access(target.c_str(), W_OK) != 0;
            end = mayGrow && size != 0 ? size : UINT64_MAX;
            return file;
        }
    } while (MayWaitUntil(endOfPatience));
    error = make_error_code(std::errc::operation_would_block);
    return {};
}

}  // namespace weft
