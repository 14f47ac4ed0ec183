// The command of a card as the words that start a program.
//
// The card's data may fill a place in it, "%data%", and the name of a transfer file another one, "%file%". What fills
// them is always one word, whatever it holds: blanks, quotes and semicolons in data from outside start nothing.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace weft::batch {

inline constexpr std::string_view kDataPlace = "%data%", kFilePlace = "%file%";

struct CommandText {
    std::string text;
    /// In front of the command; one that ends in "-c" is a shell, which reads the command as its own language.
    std::string interpreter;
};

/// A program of this name that lies beside the map is meant, unless the command gives an absolute path. True when there
/// is one.
bool TakeProgramOfMap(CommandText& command, const std::string& mapFolder);

std::vector<std::string> WordsOf(const CommandText& command, const std::string& data, const std::string& file);

}  // namespace weft::batch
