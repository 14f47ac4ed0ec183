// What a shell reads when a command starts one: "bash -e -c text".
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace weft {

/// Where such a command has the shell and the text that this gets as it is; npos when there is none.
struct ShellPlaces {
    size_t shell = std::string::npos, text = std::string::npos;
};
ShellPlaces FindShell(const std::vector<std::string>& words);

/// The text that a shell will read, so far, of which the last word is a part; null when it is for no shell.
std::optional<std::string> TextForShell(const std::vector<std::string>& words);

/// The quote, or the bracket of a command within the text, that is open at the end of a shell's text; 0 for none.
char OpenQuote(std::string_view text);

/// A value that a program gets behind these words, the last of which it continues. Where that program hands them to a
/// shell, as "ssh host cat", "su -c" and a shell itself do, the value is quoted, so that it stays a part of its word.
std::string ForShellsOf(const std::vector<std::string>& words, std::string value);
/// The same behind a shell's text, for the command with which that ends.
std::string ForShellsWithin(std::string_view text, std::string value);

}  // namespace weft
