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

/// A shell's variable as one word, or as a part of the word whose quotes are open. The shell fails without it.
std::string VariableWithin(char quote, const std::string& name) {
    const std::string variable = "${" + name + "?}";
    if (quote == '"') return variable;
    return quote == '\'' ? "'\"" + variable + "\"'" : "\"" + variable + "\"";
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

/// Where a shell gets its variables: programs in front of it, as sudo, may keep theirs from it. Some change all
/// arguments that hold "{}", and stand behind the variables.
size_t PlaceOfVariables(const std::vector<std::string>& words, size_t shell) {
    constexpr std::string_view kFilling[] = {"find", "xargs", "parallel"};
    const auto end = words.begin() + static_cast<ptrdiff_t>(shell);
    const auto filling = std::find_if(words.begin(), end, [&](const std::string& word) {
        return std::ranges::find(kFilling, SplitPath(std::string_view(word)).Name()) != std::end(kFilling);
    });
    return static_cast<size_t>(filling - words.begin());
}

/// What was joined to the command is a part of its word. In a shell's text it is a variable of the shell, which never
/// reads what that holds as a command; for shells that others start it is quoted.
void OpenValues(std::vector<std::string>& words, ShellPlaces shell) {
    std::vector<std::string> before, variables;
    for (size_t i = 0; i < words.size(); ++i) {
        before.emplace_back();
        before[i] = Opened(words[i], [&](std::string value, std::string_view text) {
            before[i] = text;
            if (i != shell.text) return ForShellsOf(before, std::move(value));
            const std::string name = "WEFT_VALUE_" + std::to_string(variables.size() + 1);
            variables.push_back(name + "=" + ForShellsWithin(text, std::move(value)));
            return VariableWithin(OpenQuote(text), name);
        });
    }
    words = std::move(before);
    if (variables.empty()) return;
    variables.insert(variables.begin(), "env");
    const auto place = words.begin() + static_cast<ptrdiff_t>(PlaceOfVariables(words, shell.shell));
    words.insert(place, variables.begin(), variables.end());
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
    const bool isForShell = IsShell(words);
    std::ranges::move(isForShell ? std::vector{command.text} : CommandWords(command.text), std::back_inserter(words));
    ShellPlaces shell = FindShell(words);
    if (isForShell && !TextForShell(words)) shell = {0, words.size() - 1};
    Fill(words, kFilePlace, file);
    Fill(words, kDataPlace, data);
    OpenValues(words, shell);
    return words;
}

}  // namespace weft::batch
