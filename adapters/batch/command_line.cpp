#include "adapters/batch/command_line.h"

#include <algorithm>
#include <iterator>

#include "host/child_process.h"
#include "host/files.h"
#include "host/paths.h"

namespace weft::batch {
namespace {

bool IsShell(const std::vector<std::string>& interpreter) {
    return !interpreter.empty() && interpreter.back() == "-c";
}

/// In the first word that has it.
void Fill(std::vector<std::string>& words, std::string_view place, const std::string& value) {
    for (std::string& word : words) {
        const size_t at = word.find(place);
        if (at == word.npos) continue;
        word.replace(at, place.size(), value);
        return;
    }
}

/// The place becomes a parameter of the shell, which never reads what it holds as a command. Quotes around the place
/// go: within them the parameter's own would end there.
void MakeParameter(std::string& text, std::string_view place, std::string_view parameter) {
    size_t at = text.find(place), size = place.size();
    if (at == text.npos) return;
    const char before = at > 0 ? text[at - 1] : '\0', after = at + size < text.size() ? text[at + size] : '\0';
    if (before == after && (before == '"' || before == '\'')) {
        --at;
        size += 2;
    }
    text.replace(at, size, parameter);
}

/// One word, for a shell and for CommandWords alike.
std::string Quoted(std::string text) {
    constexpr std::string_view kQuote = "'\"'\"'";
    for (size_t at = 0; (at = text.find('\'', at)) != text.npos; at += kQuote.size()) text.replace(at, 1, kQuote);
    return "'" + text + "'";
}

/// Where the first word ends, with its quotes.
size_t FirstWordEnd(std::string_view text) {
    const size_t start = std::min(text.find_first_not_of(' '), text.size());
    const bool isQuoted = start < text.size() && (text[start] == '"' || text[start] == '\'');
    const size_t end = isQuoted ? text.find(text[start], start + 1) : text.find(' ', start);
    return end == text.npos ? text.size() : end + (isQuoted ? 1 : 0);
}

}  // namespace

bool TakeProgramOfMap(CommandText& command, const std::string& mapFolder) {
    const size_t end = FirstWordEnd(command.text);
    const std::vector<std::string> first = CommandWords(command.text.substr(0, end));
    if (mapFolder.empty() || first.empty() || IsAbsolutePath(std::string_view(first[0]))) return false;
    const std::string path = mapFolder + std::string(SplitPath(std::string_view(first[0])).Name());
    if (!IsProgram(path)) return false;
    command.text = Quoted(path) + command.text.substr(end);
    return true;
}

std::vector<std::string> WordsOf(const CommandText& command, const std::string& data, const std::string& file) {
    std::vector<std::string> words = CommandWords(command.interpreter);
    if (IsShell(words)) {
        std::string text = command.text;
        MakeParameter(text, kDataPlace, "\"$1\"");
        MakeParameter(text, kFilePlace, "\"$2\"");
        words.insert(words.end(), {text, words[0], data, file});
        return words;
    }
    std::ranges::move(CommandWords(command.text), std::back_inserter(words));
    Fill(words, kFilePlace, file);
    Fill(words, kDataPlace, data);  // last: data may hold the other place
    return words;
}

}  // namespace weft::batch
