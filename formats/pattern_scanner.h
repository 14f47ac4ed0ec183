// A pattern (patterns.h) while it is read from its beginning.

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>

#include "host/texts.h"

namespace weft {

inline bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

class PatternScanner {
  public:
    explicit PatternScanner(std::string_view text) : rest(text) {}

    bool AtEnd() const { return rest.empty(); }
    char Peek() const { return rest.empty() ? '\0' : rest.front(); }
    bool Sees(std::string_view word) const { return EqualFolded(rest.substr(0, word.size()), word); }
    bool Take(std::string_view word) {
        const bool sees = Sees(word);
        if (sees) rest.remove_prefix(word.size());
        return sees;
    }
    char TakeChar() {
        const char c = Peek();
        rest.remove_prefix(1);
        return c;
    }
    /// The digits ahead as a number, `most` at the most; null for a larger number and without digits.
    std::optional<uint8_t> TakeNumber(unsigned most) {
        if (!IsDigit(Peek())) return std::nullopt;
        unsigned number = 0;
        while (IsDigit(Peek())) number = std::min(most + 1, 10 * number + static_cast<unsigned>(TakeChar() - '0'));
        return number > most ? std::nullopt : std::optional(static_cast<uint8_t>(number));
    }

    std::string_view rest;
};

}  // namespace weft
