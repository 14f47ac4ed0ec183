#include "adapters/batch/command_line.h"

#include <algorithm>
#include <iterator>

#include "formats/sealed_values.h"
#include "host/child_process.h"
#include "host/files.h"
#include "host/paths.h"
#include "host/shell_text.h"

namespace weft::batch {
namespace {

bool IsShell(const std::vector<std::string>& interpreter) {
    return !interpreter.empty() && interpreter.back() == "-c";
}

/// A shell's parameter as one word, or as a part of the word whose quotes are open.
std::string ParameterWithin(char quote, size_t number) {
    const std::string parameter = "${" + std::to_string(number) + "}";
    if (quote == '"') return parameter;
    return quote == '\'' ? "'\"" + parameter + "\"'" : "\"" + parameter + "\"";
}

/// In the first word that has the place.
void Fill(std::vector<std::string>& words, std::string_view place, std::string_view text) {
    for (std::string& word : words) {
        const size_t at = word.find(place);
        if (at == std::string::npos) continue;
        word.replace(at, place.size(), Sealed(text));
        return;
    }
}

/// What was joined to the command is a part of its word. In a shell's text it is a parameter of the shell, which never
/// reads what that holds as a command; for shells that others start it is quoted.
void OpenValues(std::vector<std::string>& words, size_t shellText) {
    std::vector<std::string> before, parameters;
    for (size_t i = 0; i < words.size(); ++i) {
        before.emplace_back();
        before[i] = Opened(words[i], [&](std::string value, std::string_view text) {
            before[i] = text;
            if (i != shellText) return ForShellsOf(before, std::move(value));
            parameters.push_back(ForShellsWithin(text, std::move(value)));
            return ParameterWithin(OpenQuote(text), words.size() - shellText - 2 + parameters.size());
        });
    }
    words = std::move(before);
    std::ranges::move(parameters, std::back_inserter(words));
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
    const std::string program = first.empty() ? "" : Opened(first[0]);
    if (mapFolder.empty() || program.empty() || IsAbsolutePath(std::string_view(program))) return false;
    const std::string path = mapFolder + std::string(SplitPath(std::string_view(program)).Name());
    if (!IsProgram(path)) return false;
    command.text = Quoted(path) + command.text.substr(end);
    return true;
}

std::vector<std::string> WordsOf(const CommandText& command, const std::string& data, const std::string& file) {
    std::vector<std::string> words = CommandWords(command.interpreter);
    size_t shellText = words.size();
    if (IsShell(words)) {
        words.push_back(command.text);
    } else {
        std::ranges::move(CommandWords(command.text), std::back_inserter(words));
        shellText = FindShellText(words);
    }
    Fill(words, kFilePlace, file);
    Fill(words, kDataPlace, data);
    const bool hasValues = shellText < words.size() && HasSealed(words[shellText]);
    if (hasValues && shellText + 1 == words.size()) words.push_back(words[0]);  // the shell's own name, parameter 0
    OpenValues(words, shellText);
    return words;
}

}  // namespace weft::batch
