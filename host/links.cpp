/*
 * Follows the symbolic links at the end of a path one step at a time, and checks whether a link
 * may be followed before its target is read. The walk ends at a stream, at a name that is missing
 * or no link, or at an error. The path reached by then is returned even with an error, so callers
 * must look at the error.
 */
#include "host/links.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

namespace weft {
namespace {

bool MayFollow(const struct stat& link, const std::filesystem::path& folder) {
    struct stat status;
    if (link.st_uid == geteuid() || stat(folder.c_str(), &status) != 0) return true;
    constexpr mode_t kShared = S_ISVTX | S_IWOTH;
    return (status.st_mode & kShared) != kShared || link.st_uid == status.st_uid;
}

}  // namespace

bool IsStream(const std::string& nativePath) {
    const bool isDevice = nativePath.starts_with("/dev/") && !nativePath.starts_with("/dev/shm/");
    return isDevice || nativePath.starts_with("/proc/");
}

std::string FollowLinks(std::string nativePath, std::error_code& error) {
    constexpr int kMostLinks = 40;
    error.clear();
    for (int links = 0; !IsStream(nativePath); ++links) {
        struct stat link;
        if (lstat(nativePath.c_str(), &link) != 0 || !S_ISLNK(link.st_mode)) break;
        const std::filesystem::path path(nativePath);
        const std::filesystem::path folder = path.has_parent_path() ? path.parent_path() : ".";
        if (!MayFollow(link, folder)) error = make_error_code(std::errc::permission_denied);
        if (links == kMostLinks) error = make_error_code(std::errc::too_many_symbolic_link_levels);
        if (error) break;
        const std::filesystem::path next = std::filesystem::read_symlink(path, error);
        if (error) break;
        // A relative target counts from the link's own folder; an absolute one replaces the
        // folder, as operator/ does.
        nativePath = folder / next;
    }
    return nativePath;
}

}  // namespace weft
