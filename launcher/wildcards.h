// What a wildcard in the source of a card stood for, and its place in the names of the other cards: with in/*.dat and
// out/*.txt, A7.dat becomes A7.txt.
//
// The text comes from outside, so it may only be a part of a name, or of one word of a command: there it is a value, as
// what a rule joins to one (formats/sealed_values.h).

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace weft::launcher {

/// From the pattern's first wildcard to its last. Null when it has none, or when the name cannot be one of it.
std::optional<std::string> WildcardText(std::string_view pattern, std::string_view name);

/// The text with `wildcard` for each "*" of a path, and for the first one of a command: others are the command's own,
/// as are all of a statement for a database that stand outside its texts. Null when the result would be another
/// folder's file. In a URL it is escaped, unless that belongs to another program.
std::optional<std::string> FillPath(std::string_view text, std::string_view wildcard);
std::optional<std::string> FillCommand(std::string_view text, std::string_view wildcard, bool runsPrograms);

}  // namespace weft::launcher
