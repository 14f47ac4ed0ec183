// What gpg's status lines and messages say about its work.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace weft::pgp {

/// The first line that tells of a failure, as the adapter reports it. Some lines are failures only in their place: a
/// missing key is none when another one opened the data. `onLine` gets every line.
std::optional<std::string> FindFailure(std::string_view lines, const std::function<void(std::string_view)>& onLine);

/// The last thing that gpg said itself, for failures that it has no status line for.
std::string LastMessage(std::string_view lines);

}  // namespace weft::pgp
