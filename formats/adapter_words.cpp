#include "formats/adapter_words.h"

#include <algorithm>

#include "formats/sealed_values.h"

namespace weft {
namespace {

/// The word whose opening quote stands at `start`.
AdapterWord ReadQuoted(std::string_view text, size_t start) {
    const char quote = text[start];
    AdapterWord word{{}, start, start + 1, true};
    bool isWithin = false;  // quotes behind backslashes
    for (; word.end < text.size(); ++word.end) {
        const std::string_view rest = text.substr(word.end);
        word.end += SecondOfSealedQuotes(rest, quote);
        if (rest.size() > 1 && rest[0] == '\\' && rest[1] == quote) {
            // The backslash at a folder's end is none for the quote behind it, nor is that of a value with its quotes
            // doubled.
            const bool mayEnd = rest.size() == 2 || kCommandBlanks.find(rest[2]) != rest.npos || rest[2] == quote;
            if (!mayEnd || isWithin) {
                ++word.end;
                isWithin = !isWithin;
            }
        } else if (rest[0] == quote) {
            ++word.end;
            if (rest.size() == 1 || rest[1] != quote) return word;
        }
        word.text += text[word.end];
    }
    return word;
}

}  // namespace

std::optional<AdapterWord> NextAdapterWord(std::string_view command, size_t from) {
    const size_t begin = command.find_first_not_of(kCommandBlanks, from);
    if (begin == command.npos) return std::nullopt;
    if (command[begin] == '"' || command[begin] == '\'') return ReadQuoted(command, begin);
    const size_t end = std::min(command.find_first_of(kCommandBlanks, begin), command.size());
    return AdapterWord{std::string(command.substr(begin, end - begin)), begin, end, false};
}

std::vector<std::string> AdapterWords(std::string_view command) {
    std::vector<std::string> words;
    for (std::optional<AdapterWord> word; (word = NextAdapterWord(command, word ? word->end : 0));)
        words.push_back(std::move(word->text));
    return words;
}

}  // namespace weft
