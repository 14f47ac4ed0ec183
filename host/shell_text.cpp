#include "host/shell_text.h"

#include <algorithm>
#include <iterator>

#include "host/paths.h"

namespace weft {

size_t FindShellText(const std::vector<std::string>& words) {
    constexpr std::string_view kShells[] = {"sh", "ash", "bash", "dash", "ksh", "zsh"};
    const auto shell = std::ranges::find_if(words, [&](const std::string& word) {
        return std::ranges::find(kShells, SplitPath(std::string_view(word)).Name()) != std::end(kShells);
    });
    for (size_t i = static_cast<size_t>(shell - words.begin()) + 1; i + 1 < words.size() && words[i].starts_with('-');
         ++i) {
        if (words[i].ends_with('c') && !words[i].starts_with("--")) return i + 1;
        if (words[i].ends_with('o')) ++i;  // "-o pipefail"
    }
    return std::string::npos;
}

char OpenQuote(std::string_view text) {
    std::string open;  // quotes and commands within each other
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i], inner = open.empty() ? '\0' : open.back(), end = inner == '(' ? ')' : inner;
        if (inner == '\'') {
            if (c == inner) open.pop_back();
        } else if (c == '\\') {
            ++i;
        } else if (!open.empty() && c == end) {
            open.pop_back();
        } else if (c == '"' || c == '`' || (c == '\'' && inner != '"') ||
                   (c == '(' && (inner != '"' || (i > 0 && text[i - 1] == '$')))) {
            open.push_back(c);
        }
    }
    return open.empty() ? '\0' : open.back();
}

}  // namespace weft
