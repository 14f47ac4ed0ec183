/*
 * Keeps the tokens, line ends and bracket pairs of a scan and writes them out as 8-byte records.
 * An entry stores only its class and start; its length is the distance to the next entry, so Close
 * must add the end before counts or lengths are read. CloseBracket turns open brackets into the
 * pairs that MatchingBracket searches.
 */
#include "design/ruleparse/parser/token_log.h"

#include <algorithm>
#include <cstring>

namespace weft::ruleparse {

static_assert(sizeof(TokenRecord) == 8 && sizeof(LineRecord) == 8);

void TokenLog::Clear() {
    entries_.clear();
    open_.clear();
    pairs_.clear();
}

// A closing code is one above its opening code: 41 closes 40. A mismatch still uses up the open
// bracket but records no pair.
void TokenLog::CloseBracket(int32_t code, int32_t position) {
    if (open_.empty()) return;
    const Entry opening = open_.back();
    open_.pop_back();
    if (opening.tokenClass == code - 1) pairs_.push_back({opening.position, position});
}

int32_t TokenLog::Lines() const {
    return 1 + static_cast<int32_t>(std::count_if(entries_.begin(), entries_.end(), [](const Entry& entry) {
               return entry.tokenClass == kClassLineFeed;
           }));
}

int32_t TokenLog::MatchingBracket(int32_t position) const {
    for (auto pair = pairs_.rbegin(); pair != pairs_.rend(); ++pair) {
        if (pair->first == position) return pair->second;
        if (pair->second == position) return pair->first;
    }
    return 0;
}

bool TokenLog::IsShown(int32_t index) const {
    const int32_t tokenClass = entries_[index].tokenClass;
    return Length(index) != 0 && (tokenClass < kClassLineFeed || tokenClass == kClassBlanks);
}

TokenRecord TokenLog::RecordOf(int32_t index, int32_t errorPosition) const {
    const Entry& entry = entries_[index];
    return {sizeof(TokenRecord),
            static_cast<uint8_t>(entry.tokenClass),
            static_cast<uint16_t>(entry.position),
            static_cast<uint16_t>(Length(index)),
            entry.position < errorPosition,
            0};
}

int32_t TokenLog::WriteTokens(TokenRecord* records, int32_t capacity, int32_t errorPosition) const {
    // Hidden entries count too, so the result may be smaller than the capacity asked for. Room for
    // 3 of 5 entries gives -2.
    if (capacity < Count()) return capacity - Count();
    int32_t written = 0;
    for (int32_t i = 0; i < Count(); ++i)
        if (IsShown(i)) records[written++] = RecordOf(i, errorPosition);
    return written;
}

int32_t TokenLog::WriteLines(uint8_t* buffer, int32_t size, int32_t errorPosition) const {
    const int32_t lines = Lines();
    const int64_t needed = int64_t{sizeof(LineRecord)} * (int64_t{lines} + Count());
    if (size < needed) return static_cast<int32_t>(std::max<int64_t>(size - needed, INT32_MIN));

    // Token records start behind all line records, at byte 16 for two lines.
    LineRecord line{sizeof(LineRecord), 0, 0, static_cast<uint32_t>(lines * sizeof(LineRecord))};
    size_t lineAt = 0, tokenAt = line.firstToken;
    int32_t lineBase = -1;
    for (int32_t i = 0; i < Count(); ++i) {
        const Entry& entry = entries_[i];
        if (entry.tokenClass == kClassLineFeed) {
            std::memcpy(buffer + lineAt, &line, sizeof line);
            lineAt += sizeof line;
            line.tokenCount = 0;
            line.firstToken = static_cast<uint32_t>(tokenAt);
            lineBase = -1;
            ++i;  // the line end at the same position
            continue;
        }
        // The line's first entry, even a hidden one, gets position 1: if it starts at 11, a token
        // at 14 gets 4.
        if (lineBase < 0) lineBase = entry.position - 1;
        if (!IsShown(i)) continue;
        TokenRecord token = RecordOf(i, errorPosition);
        token.position = static_cast<uint16_t>(entry.position - lineBase);
        std::memcpy(buffer + tokenAt, &token, sizeof token);
        tokenAt += sizeof token;
        ++line.tokenCount;
    }
    // The last line has no line feed to write its record, so even an empty text yields one.
    std::memcpy(buffer + lineAt, &line, sizeof line);
    return lines;
}

}  // namespace weft::ruleparse
