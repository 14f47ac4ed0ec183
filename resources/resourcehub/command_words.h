// Finding options in an adapter's command, whose words are parted by blanks; quoted parts hold together.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace weft::resources {

struct CommandWord {
    size_t begin, end;  ///< with its quotes
};
/// The word that begins at or behind `from`.
std::optional<CommandWord> NextWord(std::string_view command, size_t from);
/// Where the word stands that is the option, whatever its case.
std::optional<CommandWord> FindOption(std::string_view command, std::string_view option);
/// Takes the option and the word behind it out of the command, and gives that word.
std::optional<std::string> TakeOption(std::string& command, std::string_view option);

}  // namespace weft::resources
