#include "cmdserver/arguments.h"

#include <cstdlib>

#include "host/files.h"

namespace weft::cmdserver {
namespace {

std::string Quote(std::string_view text) {
    std::string quoted = "'";
    for (const char c : text) quoted.append(c == '\'' ? 2 : 1, c);
    return quoted += '\'';
}

bool IsQuoted(std::string_view text) {
    return text.size() > 1 && text.front() == '\'' && text.back() == '\'';
}

/// One argument of the shell is one word of the command line, whatever it holds. Only quotes that the user gave stay.
std::string WordOf(const std::string& argument) {
    constexpr std::string_view kSpecial = " \t\r\n'";
    if (argument.find_first_of(kSpecial) == argument.npos && !argument.starts_with(';') && !argument.empty())
        return argument;
    if (IsQuoted(argument)) return argument;
    if (!argument.starts_with('-')) return Quote(argument);
    const size_t value = argument.find('=') + 1;
    return value == 0 || IsQuoted(std::string_view(argument).substr(value))
               ? argument
               : argument.substr(0, value) + Quote(argument.substr(value));
}

/// "-IE1S11": the next argument is data of that size, taken byte for byte.
bool AnnouncesData(std::string_view argument) {
    const size_t letter = argument.find_last_not_of("0123456789");
    return (argument.starts_with("-IE") || argument.starts_with("-ie")) && letter != argument.npos &&
           letter + 1 != argument.size() && (argument[letter] == 'S' || argument[letter] == 's');
}

}  // namespace

Arguments::Arguments(const std::vector<std::string>& arguments) {
    constexpr std::string_view kProfile = "-prof=", kSettings = "-N=", kSettingsToo = "-n=";
    bool isFirst = true;  // those two come before all maps
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (isFirst && argument.starts_with(kProfile)) {
            profileFile = argument.substr(kProfile.size());
        } else if (isFirst && (argument.starts_with(kSettings) || argument.starts_with(kSettingsToo))) {
            settingsFile = argument.substr(kSettings.size());
        } else if (argument == "-?" || argument == "--help") {
            wantsHelp = true;
        } else if (argument == "--version") {
            wantsVersion = true;
        } else if (argument.starts_with('@')) {
            if (i + 1 != arguments.size()) error = "A command file must be the last argument.";
            maps += " " + argument;
        } else {
            isFirst = false;
            const bool isData = i > 0 && AnnouncesData(arguments[i - 1]);
            maps += (maps.empty() ? "" : " ") + (isData ? argument : WordOf(argument));
        }
    }
}

std::optional<Profile> Profile::Load(const std::string& path) {
    std::optional<std::string> text = ReadTextFile(path);
    if (!text) return std::nullopt;
    Profile profile;
    std::string_view rest = *text;
    const auto ValueOf = [&rest](std::string_view key) -> std::optional<std::string> {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(rest.size(), line.size() + 1));
        const size_t found = line.find(key);
        if (found == line.npos) return std::nullopt;
        std::string value(line.substr(found + key.size()));
        while (!value.empty() && static_cast<unsigned char>(value.back()) < ' ') value.pop_back();
        return value;
    };
    struct Number {
        const char* key;
        uint16_t ProfileSettings::*field;
    };
    constexpr Number kNumbers[] = {
        {"FON=", &ProfileSettings::wFunctionsOn},        {"TON=", &ProfileSettings::wTypesOn},
        {"FVAL=", &ProfileSettings::wFunctionThreshold}, {"TVAL=", &ProfileSettings::wTypeThreshold},
        {"FSON=", &ProfileSettings::wFunctionSummary},   {"TSON=", &ProfileSettings::wTypeSummary},
    };
    for (const Number& number : kNumbers) {
        const std::optional<std::string> value = ValueOf(number.key);
        if (!value) return std::nullopt;
        profile.settings.*number.field = static_cast<uint16_t>(std::atoi(value->c_str()));
    }
    const std::optional<std::string> delimited = ValueOf("DLM=");
    const std::optional<std::string> file = delimited ? ValueOf("OUT=") : std::nullopt;
    if (!file) return std::nullopt;
    profile.settings.bDelimited = std::atoi(delimited->c_str());
    profile.file = *file;
    return profile;
}

}  // namespace weft::cmdserver
