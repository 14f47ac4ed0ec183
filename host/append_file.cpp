#include "host/append_file.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <climits>
#include <vector>

#include "host/process.h"

namespace weft {
namespace {

/// A link that leads nowhere: it is there whole or not at all, and a file system writes it down before what follows.
/// Where links cannot be made, nothing is noted.
class AppendNote {
  public:
    explicit AppendNote(const std::string& target) {
        constexpr size_t kLongestName = 200;
        const PathParts<std::string_view> parts = SplitPath(std::string_view(target));
        path_ = std::string(parts.folder).append(".weft-");
        path_.append(CutText(parts.Name(), kLongestName)).append(".adding.tmp");
    }

    void Write(const FileInfo& target, const std::string& addition) const {
        const std::string text = FormatTemplate("%d %d %s", target.number, target.size, addition);
        (void)!symlink(text.c_str(), path_.c_str());
    }
    void Remove() const { unlink(path_.c_str()); }

    /// What is left of an addition that nobody finished goes.
    bool Settle(File& target, const FileInfo& info) const {
        std::array<char, PATH_MAX> buffer;
        const ssize_t length = readlink(path_.c_str(), buffer.data(), buffer.size());
        if (length < 0) return true;
        const char* end = buffer.data() + length;
        uint64_t number = 0, size = 0;
        auto at = std::from_chars(buffer.data(), end, number);
        if (at.ptr < end) at = std::from_chars(at.ptr + 1, end, size);
        const bool isOurs = at.ec == std::errc() && number == info.number && size <= info.size && at.ptr < end;
        // An addition that is gone was added whole.
        if (isOurs && FileExists(Exactly(std::string(at.ptr + 1, end))) && !target.Truncate(size)) return false;
        Remove();
        return true;
    }

  private:
    std::string path_;
};

bool CopyAll(File& from, File& to) {
    constexpr size_t kPiece = 1024 * 1024;
    std::vector<char> buffer(std::min<uint64_t>(from.Size().value_or(0) + 1, kPiece));
    while (const size_t got = from.Read(buffer.data(), buffer.size()))
        if (!to.Write(buffer.data(), got)) return false;
    return !from.Error();
}

}  // namespace

std::error_code AppendFile(const PathArg& path, const PathArg& addition, Durable durable) {
    File from(addition, FileMode::Read);
    if (!from) return from.Error();
    if (!GetFileInfo(Exactly(path))) {
        if (durable == Durable::Yes && !from.Flush()) return from.Error();
        if (!RenameFileIfNew(Exactly(addition), path)) return {};
    }
    constexpr std::chrono::seconds kPatience(60);
    File to = OpenAlone(Exactly(path), kPatience);
    if (!to) return to.Error();
    const AppendNote note(to.Path());
    if (const std::optional<FileInfo> before = GetFileInfo(Exactly(path)); !before || !note.Settle(to, *before))
        return to.Error();
    const std::optional<FileInfo> info = GetFileInfo(Exactly(path));
    if (!info || !to.Seek(info->size)) return to.Error();
    note.Write(*info, AbsolutePath(from.Path(), CurrentFolder()));
    const bool isAdded = CopyAll(from, to) && (durable == Durable::No || to.Flush());
    const std::error_code error = isAdded ? RemoveFile(from.Path()) : from.Error() ? from.Error() : to.Error();
    if (error) to.Truncate(info->size);
    note.Remove();
    return error;
}

}  // namespace weft
