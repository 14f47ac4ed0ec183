// Who may write a file, by what the file says of users and groups.
#pragma once

#include <sys/types.h>

namespace weft {

/// Whether another user may write an opened file.
bool MayWrite(uid_t user, int file);

}  // namespace weft
