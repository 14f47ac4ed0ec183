// Which queries leave nothing behind in their session: neither a change nor a lock.

#pragma once

#include <string_view>

namespace weft::db {

/// False where nobody can tell from the text: a function that is not known may do anything.
bool OnlyReads(std::string_view sql);

}  // namespace weft::db
