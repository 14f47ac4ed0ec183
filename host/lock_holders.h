// Who holds the lock of a file: the system lets everybody lock what he may read.
#pragma once

#include <string>

namespace weft {

/// Whether only users hold it who may not write the file, and have no business with its lock. False when nobody does or
/// the system does not tell.
bool IsLockedByStrangers(const std::string& path);

}  // namespace weft
