// Distinct texts with small numbers: equal texts have the same number for a whole run, so that what was made from a
// text (a parsed pattern, a compiled name) can be kept under its number.

#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>

namespace weft {

class TextTable {
  public:
    enum class Ends : uint8_t { DropSpaces, Keep };  // whether blanks at the end belong to a text

    explicit TextTable(Ends ends = Ends::DropSpaces) : ends_(ends) {}

    /// The text's number, from 1 up; an empty text has none and gives 0.
    uint32_t Intern(std::string_view text);
    /// 0 when the table lacks the text.
    uint32_t Find(std::string_view text) const;
    /// 0 when the table has the text already.
    uint32_t AddNew(std::string_view text) { return Find(text) ? 0 : Intern(text); }

    /// The text of a number that this table gave.
    std::string_view Text(uint32_t number) const { return texts_[number - 1]; }
    size_t Size() const { return texts_.size(); }

  private:
    std::string_view Key(std::string_view text) const;

    Ends ends_;
    std::deque<std::string> texts_;  // never moves them: the index refers to their bytes
    std::unordered_map<std::string_view, uint32_t> index_;
};

}  // namespace weft
