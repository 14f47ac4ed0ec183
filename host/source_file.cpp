#include "host/source_file.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <climits>
#include <memory>
#include <random>
#include <utility>

#include "host/folder_watch.h"
#include "host/lock_holders.h"
#include "host/notices.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/writers_turn.h"

namespace weft {
namespace {

constexpr std::string_view kFront = ".weft-read-", kNoteFront = ".weft-run-", kEnding = ".tmp";

/// The name that a taken file had; empty for other files.
std::string_view OwnNameOf(std::string_view name) {
    constexpr std::string_view kDigits = "0123456789";
    if (!name.starts_with(kFront) || !name.ends_with(kEnding)) return {};
    name.remove_prefix(kFront.size());
    name.remove_suffix(kEnding.size());
    for (int number = 0; number < 2; ++number) {
        const size_t end = name.find_first_not_of(kDigits);
        if (end == 0 || end == name.npos || name[end] != '-') return {};
        name.remove_prefix(end + 1);
    }
    return name;
}

bool IsSame(const struct stat& a, const struct stat& b) {
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

/// Mounted clouds number a file anew with its name, and at other times. It is then known by its size and time.
bool LooksSame(const File& file, const struct stat& own, const struct stat& named) {
    return own.st_dev == named.st_dev && own.st_size == named.st_size && own.st_mtim.tv_sec == named.st_mtim.tv_sec &&
           own.st_mtim.tv_nsec == named.st_mtim.tv_nsec && IsOnOtherMachine(file.Handle());
}

/// By which an opened file is reached, whatever its name.
std::string Link(const File& file) {
    return "/proc/self/fd/" + std::to_string(file.Handle());
}

/// Not open when somebody still has the file.
File LockLeft(const std::string& taken) {
    struct stat status;
    if (stat(taken.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
    File file = File::Adopt(open(taken.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return file && flock(file.Handle(), LOCK_EX | LOCK_NB) == 0 ? std::move(file) : File();
}

}  // namespace

/// Names the process and the file: ".weft-read-4711-1-order.txt.tmp". Processes of two containers may have one number.
std::string NameAside(const std::string& path) {
    static std::atomic<uint32_t> counter = std::random_device()();
    const PathParts<std::string_view> parts = SplitPath(std::string_view(path));
    std::string aside(parts.folder);
    aside.append(kFront).append(FormatTemplate("%d-%u-", ProcessId(), uint32_t{++counter}));
    return aside.append(parts.Name()).append(kEnding);
}

SourceFile::SourceFile(std::string path, File opened, Changes changes, uint64_t size)
    : path_(std::move(path)), file_(std::move(opened)) {
    const bool isThere = IsOnOtherMachine(file_.Handle());
    if (changes == Changes::ByEvents && !isThere) events_.emplace(Link(file_));
    // Of a file that a mounted cloud has yet to send, the first reading is its new time.
    if (char first; isThere) file_.ReadAt(0, &first, 1);
    read_ = file_.State().value_or(FileState());
    read_.size = std::min(read_.size, size);
}

std::optional<FollowedFile::Events> SourceFile::Seen() const {
    return events_ ? events_->Seen() : std::nullopt;
}

File SourceFile::Reader() const {
    return File::Adopt(fcntl(file_.Handle(), F_DUPFD_CLOEXEC, 0));
}

bool SourceFile::WasWritten() const {
    const std::optional<FileState> now = file_.State();
    if (!now || now->size != read_.size) return true;
    const std::optional<FollowedFile::Events> seen = Seen();
    if (seen && seen->writes != 0) return true;
    // Whoever writes it as memory changes its time, and is not told.
    return now->modified != read_.modified && !(seen && seen->touches != 0);
}

bool SourceFile::HasWriter() const {
    return IsBeingWritten(Exactly(Link(file_))).value_or(false);
}

void SourceFile::LetOthersWrite() {
    flock(file_.Handle(), LOCK_UN);
}

/// The file may have another name by now, or none.
std::error_code SourceFile::FollowName(const TakesName& takesName) {
    const std::error_code isGone = make_error_code(std::errc::no_such_file_or_directory);
    struct stat own, named;
    if (fstat(file_.Handle(), &own) != 0) return isGone;
    const bool isNameTaken = stat(path_.c_str(), &named) == 0;
    if (isNameTaken && (IsSame(own, named) || LooksSame(file_, own, named))) return {};
    const std::optional<FollowedFile::Events> seen = Seen();
    // Who else reads it may store it, too. Of those only the last one gets this lock.
    if (isNameTaken && own.st_nlink == 0 && seen && seen->moves == 0 && flock(file_.Handle(), LOCK_EX | LOCK_NB) == 0) {
        state_ = Holding::Nameless;
        return {};
    }
    std::array<char, PATH_MAX> buffer;
    const ssize_t length = readlink(Link(file_).c_str(), buffer.data(), buffer.size());
    const std::string current(buffer.data(), static_cast<size_t>(std::max<ssize_t>(length, 0)));
    const bool isThere = stat(current.c_str(), &named) == 0 && IsSame(own, named);
    const std::string_view folder = SplitPath(std::string_view(path_)).folder;
    if (!isThere || SplitPath(std::string_view(current)).folder != folder ||
        !OwnNameOf(current.substr(folder.size())).empty())
        return isGone;
    if (!takesName || !takesName(current)) return isGone;
    path_ = current;
    return {};
}

/// Whether it is this file that has its new name. With a new number it is locked anew, as nobody else finds the old
/// lock, and would take it for what a run has left.
bool SourceFile::HasCome() {
    struct stat own, taken;
    if (fstat(file_.Handle(), &own) != 0 || stat(path_.c_str(), &taken) != 0) return false;
    if (IsSame(own, taken)) return true;
    if (!LooksSame(file_, own, taken)) return false;
    File renamed = File::Adopt(open(path_.c_str(), O_RDONLY | O_CLOEXEC));
    if (!renamed || !renamed.Lock(FileLock::Shared)) return false;
    file_ = std::move(renamed);
    return true;
}

std::error_code SourceFile::Take(const TakesName& takesName) {
    if (IsTaken()) return {};
    const auto isWritten = [this] { return WasWritten() || HasWriter() || IsInWork(path_); };
    if (isWritten()) return make_error_code(kHasChanged);
    // Whoever adds to it has a lock, and would go on in a file without a name.
    if (!file_.Lock(FileLock::Shared) && !IsLockedByReaders(path_)) return make_error_code(kHasChanged);
    if (const std::error_code error = FollowName(takesName); error || state_ == Holding::Nameless) return error;
    const std::string aside = NameAside(path_);
    if (rename(path_.c_str(), aside.c_str()) != 0) {
        // On a full disk, or with a name of full length, there is no room for another one.
        const bool hasNoRoom = errno == ENOSPC || errno == EDQUOT || errno == ENAMETOOLONG;
        if (!hasNoRoom) return {errno, std::system_category()};
        state_ = Holding::InPlace;
        return {};
    }
    path_ = aside;
    state_ = Holding::Aside;
    const bool isOwn = HasCome();
    if (isOwn && !isWritten()) return {};
    GiveBack();
    return make_error_code(isOwn ? kHasChanged : std::errc::no_such_file_or_directory);
}

std::error_code SourceFile::Remove(const std::function<std::error_code(const std::string& path)>& remove) {
    const Holding state = std::exchange(state_, Holding::Named);
    if (state == Holding::Nameless) return {};
    std::error_code error = state == Holding::InPlace ? FollowName({}) : std::error_code();
    if (!error && WasWritten()) error = make_error_code(kHasChanged);
    if (!error) error = remove ? remove(path_) : RemoveFile(path_);
    state_ = error ? state : Holding::Named;
    if (error) GiveBack();
    return error;
}

std::error_code SourceFile::GiveBack() {
    if (std::exchange(state_, Holding::Named) != Holding::Aside) return {};
    return weft::GiveBack(path_);
}

std::string OwnPathOf(const std::string& path) {
    const std::string_view folder = SplitPath(std::string_view(path)).folder;
    const std::string_view own = OwnNameOf(std::string_view(path).substr(folder.size()));
    return own.empty() ? path : std::string(folder).append(own);
}

std::string NoteOf(const std::string& taken) {
    const std::string_view folder = SplitPath(std::string_view(taken)).folder;
    return std::string(folder).append(kNoteFront).append(taken.substr(folder.size() + kFront.size()));
}

std::vector<LeftSource> FindLeftSources(const std::string& folder) {
    std::vector<LeftSource> left;
    const std::string native = ResolvePath(folder);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(native.c_str()), closedir);
    while (const dirent* const entry = entries ? readdir(entries.get()) : nullptr) {
        const std::string_view name = entry->d_name;
        const bool isNote = name.starts_with(kNoteFront);
        if (!isNote && !name.starts_with(kFront)) continue;
        std::string own(name);
        if (isNote) own.replace(0, kNoteFront.size(), kFront);
        if (OwnNameOf(own).empty()) continue;
        std::string path = JoinPath(native, own);
        struct stat status;
        const bool isThere = lstat(path.c_str(), &status) == 0;
        if (isNote && isThere) continue;  // found by the file itself
        File lock = isThere ? LockLeft(path) : File();
        if (lock || isNote) left.push_back({std::move(path), std::move(lock)});
    }
    return left;
}

std::error_code GiveBack(std::string& path) {
    const std::string own = OwnPathOf(path);
    const PathParts<std::string_view> parts = SplitPath(std::string_view(own));
    std::string name = own;
    std::error_code error = RenameNativeIfFree(path, name);
    for (int32_t i = 1; error == std::errc::file_exists; ++i) {
        name = std::string(parts.folder) + FormatTemplate("%s-%d%s", parts.base, i, parts.extension);
        error = RenameNativeIfFree(path, name);
    }
    if (error && error != std::errc::no_such_file_or_directory)
        Notify("weftmaker", own + " is called " + path + " now, and cannot get its name back: " + error.message());
    path = error ? own : name;
    return error;
}

}  // namespace weft
