#include "formats/adapter_words.h"

#include <algorithm>

namespace weft {

bool IsQuote(char c) {
    return c == '"' || c == '\'';
}

QuotedWord ReadQuoted(std::string_view text, size_t start) {
    const char quote = text[start];
    QuotedWord word{{}, start + 1};
    bool isWithin = false;  // such quotes of the word's own
    for (; word.end < text.size(); ++word.end) {
        const std::string_view rest = text.substr(word.end);
        if (rest.size() > 1 && rest[0] == '\\' && rest[1] == quote) {
            // The backslash at a folder's end is none for the quote behind it.
            const bool mayEnd = rest.size() == 2 || rest[2] == ' ';
            if (!mayEnd || isWithin) {
                ++word.end;
                isWithin = !isWithin;
            }
        } else if (text[word.end] == quote) {
            ++word.end;
            if (word.end >= text.size() || text[word.end] != quote) return word;
        }
        word.text += text[word.end];
    }
    return word;
}

std::vector<std::string> AdapterWords(std::string_view text) {
    std::vector<std::string> words;
    for (size_t at = 0; (at = text.find_first_not_of(' ', at)) != text.npos;) {
        if (IsQuote(text[at])) {
            QuotedWord word = ReadQuoted(text, at);
            words.push_back(std::move(word.text));
            at = word.end;
        } else {
            const size_t end = std::min(text.find(' ', at), text.size());
            words.emplace_back(text.substr(at, end - at));
            at = end;
        }
    }
    return words;
}

}  // namespace weft
