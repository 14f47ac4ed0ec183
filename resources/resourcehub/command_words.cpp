#include "resources/resourcehub/command_words.h"

#include <algorithm>

#include "formats/sealed_values.h"
#include "host/texts.h"

namespace weft::resources {

std::optional<AdapterWord> NextOption(std::string_view command, size_t from) {
    constexpr std::string_view kData = "-echo";  // to the end
    const std::optional<AdapterWord> word = NextAdapterWord(command, from);
    return word && !word->isQuoted && word->text == kData ? std::nullopt : word;
}

std::optional<std::string> TakeOption(std::string& command, std::string_view option) {
    std::optional<AdapterWord> name = NextOption(command, 0);
    while (name && (name->isQuoted || !EqualFolded(name->text, option))) name = NextOption(command, name->end);
    if (!name) return std::nullopt;
    const std::optional<AdapterWord> value = NextOption(command, name->end);
    // With the blanks before it, or behind it when it is the first: some adapters' commands are a single path.
    size_t begin = name->begin, end = value ? value->end : name->end;
    while (begin > 0 && kCommandBlanks.find(command[begin - 1]) != kCommandBlanks.npos) --begin;
    if (begin == 0) end = std::min(command.find_first_not_of(kCommandBlanks, end), command.size());
    command.erase(begin, end - begin);
    return value ? Opened(value->text) : std::string();
}

std::string QuotedCommand(std::string_view command) {
    std::string quoted;
    size_t done = 0;
    for (std::optional<AdapterWord> word; (word = NextAdapterWord(command, done)); done = word->end) {
        quoted.append(command.substr(done, word->begin - done));
        if (!HasSealed(word->text)) {
            quoted.append(command.substr(word->begin, word->end - word->begin));
            continue;
        }
        quoted += '"';
        for (const char c : Opened(word->text)) quoted.append(c == '"' ? 2 : 1, c);
        quoted += '"';
    }
    return quoted.append(command.substr(done));
}

}  // namespace weft::resources
