#include "resources/resourcehub/command_words.h"

#include <algorithm>

#include "host/texts.h"

namespace weft::resources {

namespace {
constexpr std::string_view kBlanks = " \t\r\n";
}

std::optional<CommandWord> NextWord(std::string_view command, size_t from) {
    const size_t begin = command.find_first_not_of(kBlanks, from);
    if (begin == std::string_view::npos) return std::nullopt;
    char quote = '\0';
    size_t end = begin;
    for (; end < command.size(); ++end) {
        const char c = command[end];
        if (quote) {
            if (c == quote) quote = '\0';
        } else if (c == '"' || c == '\'') {
            quote = c;
        } else if (kBlanks.find(c) != std::string_view::npos) {
            break;
        }
    }
    return CommandWord{begin, end};
}

std::optional<CommandWord> FindOption(std::string_view command, std::string_view option) {
    for (std::optional<CommandWord> word; (word = NextWord(command, word ? word->end : 0));)
        if (EqualFolded(command.substr(word->begin, word->end - word->begin), option)) return word;
    return std::nullopt;
}

std::optional<std::string> TakeOption(std::string& command, std::string_view option) {
    const std::optional<CommandWord> name = FindOption(command, option);
    if (!name) return std::nullopt;
    const std::optional<CommandWord> value = NextWord(command, name->end);
    std::string text = value ? command.substr(value->begin, value->end - value->begin) : std::string();
    // With the blanks before it, or behind it when it is the first: some adapters' commands are a single path.
    size_t begin = name->begin, end = value ? value->end : name->end;
    while (begin > 0 && kBlanks.find(command[begin - 1]) != kBlanks.npos) --begin;
    if (begin == 0) end = std::min(command.find_first_not_of(kBlanks, end), command.size());
    command.erase(begin, end - begin);
    return text;
}

}  // namespace weft::resources
