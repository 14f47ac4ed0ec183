#include "cmdserver/arguments.h"

#include <cstdlib>

#include "host/files.h"
#include "host/texts.h"

namespace weft::cmdserver {
namespace {

std::string Quote(std::string_view text) {
    std::string quoted = "'";
    for (const char c : text) quoted.append(c == '\'' ? 2 : 1, c);
    return quoted += '\'';
}

/// One text in quotes, with every quote inside doubled; else a name could bring further words along.
bool IsQuoted(std::string_view text) {
    if (text.size() < 2 || text.front() != '\'' || text.back() != '\'') return false;
    text = text.substr(1, text.size() - 2);
    for (size_t at = 0; (at = text.find('\'', at)) != text.npos; at += 2)
        if (text.substr(at, 2) != "''") return false;
    return true;
}

bool IsPlain(std::string_view argument) {
    constexpr std::string_view kSpecial = " \t\r\n'";
    return argument.find_first_of(kSpecial) == argument.npos && !argument.starts_with(';') && !argument.empty();
}

/// One argument of the shell is one word of the command line, whatever it holds. Only quotes that the user gave stay.
std::string WordOf(const std::string& argument) {
    if (IsPlain(argument)) return argument;
    if (IsQuoted(argument)) return argument;
    // No option has a blank in its name: the command of an adapter, too, is a value that begins with a hyphen.
    const size_t nameEnd = argument.find_first_of(" \t\r\n='");
    if (!argument.starts_with('-') || (argument[nameEnd] != '=' && argument[nameEnd] != '\'')) return Quote(argument);
    const size_t value = nameEnd + 1;
    return argument[nameEnd] == '\'' || IsQuoted(std::string_view(argument).substr(value))
               ? argument
               : argument.substr(0, value) + Quote(argument.substr(value));
}

/// Whether the argument is the command of the adapter that the option before it names, as in -OABATCH1 '-cmd sort'. An
/// option of the map with blanks has them in its value: "-AE=my log".
bool IsAdapterCommand(std::string_view option, std::string_view argument) {
    constexpr std::string_view kDirections = "IiOo", kAdapters = "AaMmDd";
    const bool namesAdapter = option.size() > 3 && option[0] == '-' && kDirections.find(option[1]) != option.npos &&
                              kAdapters.find(option[2]) != option.npos;
    const size_t blank = argument.find(' ');
    return namesAdapter && blank != argument.npos && argument.substr(0, blank).find('=') == argument.npos;
}

/// Whether data stand behind the option, as in -IE1 'some data'.
bool TakesData(std::string_view option) {
    return EqualFolded(option.substr(0, 3), "-IE");
}

/// Whether these data are taken byte for byte, as in -IE1S11UF1.
bool NamesSize(std::string_view option) {
    for (size_t at = 0; (at = option.find_first_of("Ss", at)) != option.npos;)
        if (const char next = ++at < option.size() ? option[at] : ' '; next >= '0' && next <= '9') return true;
    return false;
}

std::string WordBehind(std::string_view option, const std::string& argument) {
    if (IsAdapterCommand(option, argument)) return IsQuoted(argument) ? argument : Quote(argument);
    if (!TakesData(option)) return WordOf(argument);
    return NamesSize(option) || IsPlain(argument) ? argument : Quote(argument);
}

}  // namespace

Arguments::Arguments(const std::vector<std::string>& arguments) {
    constexpr std::string_view kProfile = "-prof=", kSettings = "-N=", kSettingsToo = "-n=";
    bool isFirst = true;  // those two come before all maps
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        const std::string_view before = i > 0 ? std::string_view(arguments[i - 1]) : "";
        if (isFirst && argument.starts_with(kProfile)) {
            profileFile = argument.substr(kProfile.size());
        } else if (isFirst && (argument.starts_with(kSettings) || argument.starts_with(kSettingsToo))) {
            settingsFile = argument.substr(kSettings.size());
        } else if (argument == "-?" || argument == "--help") {
            wantsHelp = true;
        } else if (argument == "--version") {
            wantsVersion = true;
        } else if (argument.starts_with('@') && !TakesData(before)) {
            if (i + 1 != arguments.size()) error = "A command file must be the last argument.";
            maps += " " + argument;
        } else {
            isFirst = false;
            maps += (maps.empty() ? "" : " ") + WordBehind(before, argument);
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
