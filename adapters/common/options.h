// The options of adapter commands: one table says how they are written, where their values go, and their help text.
//
//     const std::vector<OptionEntry> table = {
//         {.name = "-file", .shortName = "-f", .help = "transfer file", .given = &hasFile, .value = &file}};
//     ResetOptions(table);
//     ParseOptions("-f 'my file.txt'", table);
//
// A command is words between blanks; a word that begins with ' or " runs to the next same quote, two of them, or one
// behind a backslash, stand for one. Or it is tags: <file>my file.txt</file>. Options that nobody knows are passed
// over.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace weft::adapters {

class TraceLog;

struct OptionChoice {
    std::string_view name;
    int32_t number;
};

struct OptionEntry {
    /// With its "-". A name that ends in "~~~" has its value written right behind it: "-to~~~" takes "-to30".
    std::string_view name;
    std::string_view shortName = {};
    std::string_view help = {};  ///< empty: not listed
    /// Without it the next word is the value even when it begins with "-".
    bool* given = nullptr;
    /// None, the last value given, all values of the last command that has any, or a number.
    std::variant<std::monostate, std::string*, std::vector<std::string>*, int32_t*> value = {};
    /// They follow the option and stand before its value; "-tv" is "-t -v".
    std::vector<OptionEntry> subOptions = {};
    std::vector<OptionChoice> choices = {};  ///< names of numbers; any other word is 0
    /// Everything behind the option is its value, quotes included.
    bool takesRest = false;
};

/// Name of the entry that gets the words which are no options, joined by blanks.
inline constexpr std::string_view kPositionalWords = "*";

void ResetOptions(const std::vector<OptionEntry>& table);
/// Adds to what earlier texts gave; a later value takes the place of an earlier one. The number of words.
size_t ParseOptions(std::string_view text, const std::vector<OptionEntry>& table);

/// A line for each option that has a help text.
std::string BuildHelpText(const std::vector<OptionEntry>& table);
/// The names of all given options, without their values.
void TraceOptionsUsed(TraceLog& trace, const std::vector<OptionEntry>& table);

}  // namespace weft::adapters
