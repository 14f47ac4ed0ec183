// What rule editors want to know of the last scanned text: where its tokens, lines and brackets are.

#pragma once

#include <cstdint>
#include <vector>

#include "design/ruleparse/ruleparse.h"

namespace weft::ruleparse {

class TokenLog {
  public:
    struct Entry {
        int32_t tokenClass, position;
    };

    void Clear();
    void Add(int32_t tokenClass, int32_t position) { entries_.push_back({tokenClass, position}); }
    /// The end of the text; it gives the last entry its length.
    void Close(int32_t position) { Add(kClassUnknown, position); }

    void OpenBracket(int32_t code, int32_t position) { open_.push_back({code, position}); }
    void CloseBracket(int32_t code, int32_t position);

    /// Without the end.
    int32_t Count() const { return entries_.empty() ? 0 : static_cast<int32_t>(entries_.size()) - 1; }
    const Entry& At(int32_t index) const { return entries_[index]; }
    int32_t Length(int32_t index) const { return entries_[index + 1].position - entries_[index].position; }
    int32_t Lines() const;
    int32_t MatchingBracket(int32_t position) const;

    /// These write records for callers; see GetAllTokens and GetAllTokenLines. Tokens at errorPosition and behind it
    /// are marked.
    int32_t WriteTokens(TokenRecord* records, int32_t capacity, int32_t errorPosition) const;
    int32_t WriteLines(uint8_t* buffer, int32_t size, int32_t errorPosition) const;

  private:
    bool IsShown(int32_t index) const;
    TokenRecord RecordOf(int32_t index, int32_t errorPosition) const;

    struct Pair {
        int32_t first, second;
    };
    std::vector<Entry> entries_, open_;
    std::vector<Pair> pairs_;
};

}  // namespace weft::ruleparse
