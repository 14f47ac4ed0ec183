#include "host/append_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <climits>
#include <vector>

#include "host/descriptor.h"
#include "host/file_writers.h"
#include "host/links.h"
#include "host/process.h"
#include "host/writers_turn.h"

namespace weft {
namespace {

/// What is written at once lies together, whoever else writes.
constexpr uint64_t kPiece = 16 * 1024 * 1024;

uid_t OwnerOf(int handle) {
    struct stat status = {};
    return fstat(handle, &status) == 0 ? status.st_uid : uid_t(-1);
}

/// How many bytes of an addition, which began there, came to be written.
uint64_t CountAdded(File& target, uint64_t from, File& addition) {
    std::vector<char> there(64 * 1024), added(there.size());
    uint64_t count = 0;
    for (size_t same = there.size(); same == there.size(); count += same) {
        const size_t size = std::min(target.ReadAt(from + count, there.data(), there.size()),
                                     addition.ReadAt(count, added.data(), added.size()));
        same = static_cast<size_t>(
            std::mismatch(there.begin(), there.begin() + static_cast<ptrdiff_t>(size), added.begin()).first -
            there.begin());
    }
    if (count == addition.Size() || from + count == target.Size()) return count;
    // Others wrote behind it, and perhaps begin as the addition goes on. What was cut off ends with a block of the
    // disk.
    constexpr uint64_t kBlock = 4096;
    const uint64_t blocks = std::max((from + count) / kBlock * kBlock, from) - from;
    return std::max(blocks, count / kPiece * kPiece);
}

/// Whatever lies behind these bytes moves up.
std::error_code TakeOut(File& target, uint64_t from, uint64_t count) {
    if (count == 0) return {};
    std::vector<char> piece(std::min(kPiece, target.Size().value_or(0) - from));
    while (const size_t got = target.ReadAt(from + count, piece.data(), piece.size())) {
        if (!target.Seek(from) || !target.Write(piece.data(), got)) return target.Error();
        from += got;
    }
    if (from + count < target.Size()) return make_error_code(std::errc::io_error);
    return target.Truncate(from) ? std::error_code() : target.Error();
}

/// A link that leads nowhere: it is there whole or not at all, and a file system writes it down before what follows.
/// Where links cannot be made, nothing is noted.
class AppendNote {
  public:
    explicit AppendNote(const std::string& target) : path_(NameForAdding(target, ".adding.tmp")) {}

    /// In place of one that is there. False when that one stays, as it may in a folder that many write.
    bool Write(const std::string& text) const {
        if (symlink(text.c_str(), path_.c_str()) == 0) return true;
        if (errno != EEXIST) return false;
        const std::string other = path_ + ".tmp";
        unlink(other.c_str());
        if (symlink(text.c_str(), other.c_str()) == 0 && rename(other.c_str(), path_.c_str()) == 0) return true;
        unlink(other.c_str());
        return false;
    }
    void Write(const FileInfo& target, const std::string& addition) const {
        Write(FormatTemplate("%d %d %s", target.number, target.size, addition));
    }
    void Remove() const { unlink(path_.c_str()); }

    /// What is left of an addition that nobody finished goes.
    std::error_code Settle(File& target, const FileInfo& info) const {
        const Unfinished left = Read();
        const bool isOfTarget = left.number == info.number && left.size <= info.size && !left.addition.empty();
        std::error_code error;
        // Others could have put it there to have the file cut. Who may write it could do that anyway.
        const bool isTrusted = left.author == geteuid() || MayWrite(left.author, target.Handle());
        // A note that stays would be obeyed again and again.
        if (isOfTarget && isTrusted) error = left.Undo(target, [&] { return Write(left.text); });
        if (!error) Remove();
        return error;
    }

  private:
    struct Unfinished {
        std::string text;
        uid_t author = uid_t(-1);
        uint64_t number = 0, size = 0;
        std::string addition;

        /// What was added whole stays, also when its file does: there was no time to remove that, or a failure of power
        /// brought it back.
        template <class MayUndo>
        std::error_code Undo(File& target, MayUndo&& mayUndo) const {
            File file = File::Adopt(open(addition.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
            if (!file && errno == EACCES) return make_error_code(std::errc::permission_denied);
            struct stat status;
            // Only a file that the note's author has written: he could learn from the target what others hold.
            const bool isHis =
                file && fstat(file.Handle(), &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == author;
            if (!isHis) return {};
            const uint64_t count = CountAdded(target, size, file);
            if (count == file.Size() && author == geteuid()) RemoveFile(Exactly(addition));
            if (count == file.Size() || count == 0) return {};
            return mayUndo() ? TakeOut(target, size, count) : make_error_code(std::errc::operation_not_permitted);
        }
    };

    Unfinished Read() const {
        const Descriptor note(open(path_.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        std::array<char, PATH_MAX> buffer;
        const ssize_t length = note.IsOpen() ? readlinkat(note.Number(), "", buffer.data(), buffer.size()) : -1;
        if (length < 0) return {};
        Unfinished left{std::string(buffer.data(), static_cast<size_t>(length)), OwnerOf(note.Number())};
        const char* const end = left.text.data() + left.text.size();
        auto at = std::from_chars(left.text.data(), end, left.number);
        if (at.ptr < end) at = std::from_chars(at.ptr + 1, end, left.size);
        if (at.ec == std::errc() && at.ptr < end) left.addition.assign(at.ptr + 1, end);
        return left;
    }

    const std::string path_;
};

/// Writes at the end, wherever that is by then: other programs add without a lock.
template <class Write>
std::error_code AddBy(Write&& write, File& to) {
    if (fcntl(to.Handle(), F_SETFL, O_APPEND) != 0) return {errno, std::system_category()};
    const bool isAdded = write();
    fcntl(to.Handle(), F_SETFL, 0);
    return isAdded ? std::error_code() : to.Error();
}

std::error_code AddAll(File& from, File& to, Durable durable) {
    std::vector<char> piece(std::min(from.Size().value_or(0) + 1, kPiece));
    const auto copy = [&] {
        while (const size_t got = from.Read(piece.data(), piece.size()))
            if (!to.Write(piece.data(), got)) return false;
        return !from.Error() && (durable == Durable::No || to.Flush());
    };
    const std::error_code error = AddBy(copy, to);
    return from.Error() ? from.Error() : error;
}

/// Fails with std::errc::no_such_file_or_directory when somebody takes the target away meanwhile.
std::error_code AppendOnce(const std::string& target, File& from, Durable durable, std::string_view recordEnd) {
    if (!GetFileInfo(Exactly(target)) && !RenameFileIfNew(Exactly(from.Path()), target)) return {};
    std::error_code error;
    WritersTurn turn(target);
    File to = turn.Open(error);
    if (error) return error;
    const AppendNote note(target);
    std::optional<FileInfo> info = GetFileInfo(Exactly(target));
    if (info) error = note.Settle(to, *info);
    if (!error && !GetFileInfo(Exactly(from.Path()))) return {};  // it was added before
    if (!error) info = GetFileInfo(Exactly(target));
    const std::optional<FileState> opened = to.State();
    if (!error && (!info || !opened || info->number != opened->number))
        error = make_error_code(std::errc::no_such_file_or_directory);
    if (error) return error;
    // It belongs to what is there: so it may stay when this process is killed.
    const std::string_view end = from.Size() != 0 ? LackingEnd(to, recordEnd) : std::string_view();
    const uint64_t sizeBefore = info->size;
    if (!end.empty()) error = AddBy([&] { return to.Write(end); }, to);
    if (error) return error;
    info->size += end.size();
    note.Write(*info, AbsolutePath(from.Path(), CurrentFolder()));
    error = AddAll(from, to, durable);
    if (!error) error = RemoveFile(from.Path());
    // While a part is left, the note has to stay.
    if (error && TakeOut(to, info->size, CountAdded(to, info->size, from))) return error;
    note.Remove();
    if (error && !end.empty())
        TakeOut(to, sizeBefore, std::min<uint64_t>(end.size(), to.Size().value_or(0) - sizeBefore));
    return error;
}

}  // namespace

std::string_view LackingEnd(File& file, std::string_view recordEnd) {
    const uint64_t size = file.Size().value_or(0);
    if (recordEnd.empty() || size == 0) return {};
    std::string last(std::min<uint64_t>(size, recordEnd.size()), '\0');
    const bool isKnown = file.ReadAt(size - last.size(), last.data(), last.size()) == last.size();
    const bool isEnded = !isKnown || last == recordEnd || last.ends_with('\n') || last.ends_with('\r');
    return isEnded ? std::string_view() : recordEnd;
}

std::error_code AppendFile(const PathArg& path, const PathArg& addition, Durable durable, std::string_view recordEnd) {
    constexpr int kMostTimes = 100;
    File from(addition, FileMode::Read);
    if (!from) return from.Error();
    std::error_code error;
    const std::string target = FollowLinks(ResolvePath(Exactly(path)), error);
    if (error) return error;
    const std::string folder(SplitPath(std::string_view(target)).folder);
    for (int times = 0; times < kMostTimes; ++times) {
        error = AppendOnce(target, from, durable, recordEnd);
        if (error != std::errc::no_such_file_or_directory || !FolderExists(folder)) break;
        from.Seek(0);
    }
    return error;
}

void TidyAfterAppending(const PathArg& path) {
    std::error_code error;
    const std::string target = FollowLinks(ResolvePath(Exactly(path)), error);
    const std::optional<FileInfo> info = error ? std::nullopt : GetFileInfo(Exactly(target));
    if (!info) return;
    WritersTurn turn(target);
    File to = turn.Open(error);
    if (!error) AppendNote(target).Settle(to, *info);
}

std::error_code SettleAppending(const PathArg& path, uint64_t sizeBefore, const PathArg& addition) {
    File from(Exactly(addition), FileMode::Read);
    if (!from) return from.Error();
    if (!GetFileInfo(Exactly(path))) return {};
    std::error_code error;
    WritersTurn turn(FollowLinks(ResolvePath(Exactly(path)), error));
    File to = error ? File() : turn.Open(error);
    if (error) return error;
    const uint64_t count = CountAdded(to, sizeBefore, from);
    return count == from.Size() ? RemoveFile(from.Path()) : TakeOut(to, sizeBefore, count);
}

}  // namespace weft
