// The options of adapter commands: one table says how they are written, where their values go, and their help text.
//
//     const std::vector<OptionEntry> table = {
//         {.name = "-file", .shortName = "-f", .help = "transfer file", .given = &hasFile, .value = &file}};
//     ResetOptions(table);
//     ParseOptions("-f 'my file.txt'", table);
//
// formats/adapter_words.h says what the words of a command are. Or it is tags: <file>my file.txt</file>.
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

enum class ValueForm : uint8_t {
    Text,
    Url,      ///< what a rule has joined to it is encoded where it would end it
    Command,  ///< read again, as words or as an option's: what is sealed in it stays so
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
    /// They follow the option and stand before its value; "-tv" is "-t -v". Behind the value they are what no other
    /// option takes.
    std::vector<OptionEntry> subOptions = {};
    std::vector<OptionChoice> choices = {};  ///< names of numbers; any other word is 0
    /// Everything behind the option is its value, quotes included.
    bool takesRest = false;
    ValueForm form = ValueForm::Text;
    const std::string* unless = nullptr;  ///< of kPositionalWords: with such a value there may be none
};

/// Name of the entry that gets the words which are no options, joined by blanks.
inline constexpr std::string_view kPositionalWords = "*";

void ResetOptions(const std::vector<OptionEntry>& table);
/// Adds to what earlier texts gave; a later value takes the place of an earlier one. Says of the first word that no
/// option takes that it is one; else the answer is empty.
std::string ParseOptions(std::string_view text, const std::vector<OptionEntry>& table);

/// A line for each option that has a help text.
std::string BuildHelpText(const std::vector<OptionEntry>& table);
/// The names of all given options, without their values.
void TraceOptionsUsed(TraceLog& trace, const std::vector<OptionEntry>& table);

}  // namespace weft::adapters
