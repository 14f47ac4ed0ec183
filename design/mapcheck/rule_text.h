// A rule of a map as its text says it: its code, and where in the text a name stands.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "design/mapcheck/findings.h"
#include "host/bytes.h"

namespace weft::mapcheck {

class RuleText {
  public:
    explicit RuleText(const std::u16string& text);

    bool IsValid() const { return errorAt_ == 0; }
    bool IsTooLong() const { return isTooLong_; }
    /// Of an invalid rule: the token that does not fit, and what the parser says.
    Passage Fault() const;
    const std::u16string& Error() const { return error_; }

    /// The value that the rule assigns, as the parser writes it.
    ByteView Value() const { return value_; }

    /// Names of objects, maps and functions, as they stand in the text.
    std::vector<std::u16string> Words() const;
    /// The first place where the name stands as a word, followed by `next` on its path unless that is empty.
    Passage Find(std::u16string_view name, std::u16string_view next = {}) const;

  private:
    const std::u16string& text_;
    std::vector<uint8_t> code_;
    ByteView value_;
    size_t errorAt_ = 0;
    bool isTooLong_ = false;
    std::u16string error_;
    std::vector<Passage> words_;
};

/// What other languages write differently, as the sentence that says how rules do; empty when the text at the fault
/// (from 0) is nothing of the kind.
std::u16string WhyNotWritten(std::u16string_view rule, size_t fault);

/// The name of a tag that stands for a control character in texts of rules, as "em" of "<em>" + Name + "</em>"; empty
/// without one.
std::u16string_view TagOfCharacter(std::u16string_view rule);

/// The innermost call that is open at a place (from 0) of a rule.
struct OpenCall {
    std::u16string name;  ///< empty: there is none, or just a bracket
    int arguments = 0;    ///< that have begun

    bool IsOfLibrary() const { return name.find(u"->") != name.npos; }
};
OpenCall CallAt(std::u16string_view rule, size_t at);
/// The first call of this function or map, with all of its arguments; without any it has no name.
OpenCall CallOf(std::u16string_view rule, std::u16string_view name);
/// Of the first call "library->function" that the library refuses; empty when there is none.
std::u16string WhyLibraryRefuses(std::u16string_view rule);
/// Why a call ends too early or goes on too long at the fault; `error` is what the parser says.
std::u16string WhyNotCalled(std::u16string_view rule, size_t fault, const OpenCall& call, std::u16string_view error);

}  // namespace weft::mapcheck
