// What a statement says behind its keyword, read from left to right:
//
//     Trade,OrderId,[<Size>1,8],YES
//
// Fields end at a comma. A group stands in brackets and begins with its word; one that is not there may leave its
// comma, as any empty field does. A backslash makes the next character plain text. What has no place where it stands
// is reported, and the reading goes on.

#pragma once

#include <algorithm>
#include <charconv>
#include <initializer_list>
#include <limits>
#include <string>
#include <string_view>
#include <utility>

#include "design/treesmith/maker/messages.h"
#include "design/treesmith/maker/words.h"

namespace weft::treesmith {

class Fields {
  public:
    Fields(std::string_view text, MessageLog& log) : text_(text), log_(log) {}

    // In bytes. What is longer is cut, and reported.
    static constexpr size_t kTextSize = 3000;
    static constexpr size_t kDescriptionSize = 24576;
    static constexpr size_t kNameSize = 384;  ///< the 128 characters that a name may have, in any script
    static constexpr size_t kLongNameSize = 16390;

    std::string Text(size_t limit = kTextSize) { return Field(limit, {}); }
    /// Without the blanks around it.
    std::string Name(size_t limit = kNameSize);
    /// In braces, commas and closing brackets are plain text.
    std::string Pattern() { return Field(kTextSize, {.braces = true}); }
    /// The largest number for what is larger. 0 for an empty field and for S, and for what is no number.
    template <class Number = uint16_t>
    Number Digits() {
        const std::string text = Name(kNumberSize);
        const char* const start = text.data() + text.starts_with('+');
        Number number = 0;
        const auto result = std::from_chars(start, text.data() + text.size(), number);
        if (result.ec == std::errc::invalid_argument || text.starts_with('-')) {
            if (!text.empty() && text != "S" && text != "s") Refuse();
            return 0;
        }
        if (result.ptr != text.data() + text.size()) Refuse();
        return result.ec == std::errc::result_out_of_range ? std::numeric_limits<Number>::max() : number;
    }

    /// The letter behind a backslash in the last field, where other languages mean a line end or a tab; else 0.
    char EscapedLetter() const { return escapedLetter_; }

    Word NextWord();
    /// The value of the word, `otherwise` for an empty field and for words that have none here.
    template <class Value>
    Value Choose(std::initializer_list<std::pair<Word, Value>> values, Value otherwise) {
        const Word word = NextWord();
        if (word == Word::Empty || word == Word::Unknown) return otherwise;
        const auto* found =
            std::find_if(values.begin(), values.end(), [word](const auto& value) { return value.first == word; });
        if (found != values.end()) return found->second;
        log_.Report(kMisplaced);
        return otherwise;
    }
    bool IsYes() { return Choose<bool>({{Word::Yes, true}, {Word::No, false}}, false); }

    /// Calls `read` with the word of the group, for its fields, when a group with one of these words stands here. A
    /// group of another kind stays for the next reader.
    template <class Read>
    bool Group(std::initializer_list<Word> words, Read&& read) {
        const Word word =
            Enter([words](Word word) { return std::find(words.begin(), words.end(), word) != words.end(); });
        if (word == Word::Unknown) return false;
        read(word);
        Leave();
        return true;
    }
    template <class Read>
    bool Group(Word word, Read&& read) {
        return Group({word}, [&](Word) { read(); });
    }
    /// The language of a group such as [<Western>ASCII].
    template <class Read>
    bool LanguageGroup(Read&& read) {
        const Word word = Enter(IsLanguage);
        if (word == Word::Unknown) return false;
        read(word);
        Leave();
        return true;
    }

    /// Whether the group that stands here begins with a number behind its word.
    bool SeesNumberGroup();
    /// Reports the field that was read last: it says nothing that could stand there.
    void Refuse() { log_.Report(kMisplaced); }
    /// Reports what stands behind the last text that the statement can have.
    void EndText();
    /// Reports a group that nobody has read, and what stands behind the last group.
    void End();

  private:
    static constexpr size_t kNumberSize = 20, kWordSize = 1024;

    struct FieldEnd {
        bool braces = false;
        bool atAngle = false;
    };
    struct Position {
        size_t at = 0;
        size_t depth = 0;  ///< of groups
    };

    std::string Field(size_t limit, FieldEnd end);
    char Peek() const { return place_.at < text_.size() ? text_[place_.at] : '\0'; }
    bool Take(char c);
    void SkipSpace();
    template <class IsWanted>
    Word Enter(IsWanted&& isWanted) {
        SkipSpace();
        hasLooked_ = true;
        if (Peek() != '[') {
            Take(',');
            return Word::Unknown;
        }
        const Position before = place_;
        ++place_.at;
        ++place_.depth;
        const Word word = NextWord();
        if (word != Word::Unknown && isWanted(word)) return word;
        place_ = before;
        return Word::Unknown;
    }
    void Leave();

    std::string_view text_;
    MessageLog& log_;
    Position place_;
    size_t unknownAt_ = std::string_view::npos;  ///< the last word that was reported
    bool hasLooked_ = false;                     ///< for a group
    char escapedLetter_ = '\0';
};

std::string_view TrimLeft(std::string_view text);
std::string_view Trim(std::string_view text);

}  // namespace weft::treesmith
