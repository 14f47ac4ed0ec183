// Files in a folder where others put them, who may replace them at any time.
#pragma once

#include "host/files.h"

namespace weft {

/// For reading, with a shared lock, once others have let go of it. Only a plain file is opened, and no link: whoever
/// may put files there must not reach others by way of this process, nor have it wait for a pipe. Else the error is
/// std::errc::permission_denied.
File OpenForeignFile(const std::string& path, std::chrono::milliseconds patience, std::error_code& error);

}  // namespace weft
