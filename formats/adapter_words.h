// The command of an adapter's card as words: they lie between blanks, and one that begins with ' or " runs to the next
// same quote. Two of them, or one behind a backslash, are a quote within the word.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace weft {

std::vector<std::string> AdapterWords(std::string_view command);

bool IsQuote(char c);

struct QuotedWord {
    std::string text;
    size_t end;  ///< behind its closing quote
};
/// The word whose opening quote stands there.
QuotedWord ReadQuoted(std::string_view command, size_t start);

}  // namespace weft
