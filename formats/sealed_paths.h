// Paths in which values are sealed (sealed_values.h): a value stays in the folder before it, whatever it holds.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace weft {

/// The path with its values. One with which it begins and that is a folder, with its "/" or the rule's behind it, comes
/// from settings and may lead anywhere, as may one that is all of an option's path; null when another leads out of the
/// folder before it.
std::optional<std::string> OpenPath(std::string_view path, bool isOfOption = true);
std::string WhyNoPath(std::string_view path);
/// The first path in an adapter's command, as of an option, a URL or an argument of a program, in which a value leads
/// out of the folder before it. Without secrets; empty for none.
std::string LeadingOut(std::string_view command);

}  // namespace weft
