// The command of an adapter as words, as all who read such commands see it: words lie between blanks and line ends. One
// that begins with ' or " runs to the next same quote, and two of these are one within it. What is sealed in a word
// (sealed_values.h) stays so, as the word may be a command itself.
//
// A command within a word may have quotes behind backslashes: -cmd "sh -c \"a b\"".
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace weft {

inline constexpr std::string_view kCommandBlanks = " \t\r\n";

struct AdapterWord {
    std::string text;   ///< without its quotes
    size_t begin, end;  ///< where it stands, with them
    bool isQuoted;
};
/// The first word that begins at or behind `from`.
std::optional<AdapterWord> NextAdapterWord(std::string_view command, size_t from = 0);
std::vector<std::string> AdapterWords(std::string_view command);

}  // namespace weft
