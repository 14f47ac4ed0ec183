// Where what is written ends up when its name is a link.
#pragma once

#include <string>
#include <system_error>

namespace weft {

/// The native path behind the links that a path ends with, which need not exist yet; other paths as they are.
///
/// In a folder where all may write but not remove what belongs to others, such as /tmp, anybody could lead our files
/// elsewhere. A link there is followed only when it is the process's own or belongs to the folder's owner, as the
/// system itself does where fs.protected_symlinks is set. Else the error is std::errc::permission_denied.
std::string FollowLinks(std::string nativePath, std::error_code& error);

/// /dev/stdout, /proc/self/fd/1 and the like, which may lead to a pipe or, by the shell, to a file. Only the system
/// knows where.
bool IsStream(const std::string& nativePath);

}  // namespace weft
