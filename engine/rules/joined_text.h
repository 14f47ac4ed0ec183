// Texts put one behind the other, whatever their character sets.
//
// The result has the set of the first text. As long as it holds only characters that ASCII has, it takes the set of the
// next one instead, so a plain text in a rule costs no character of the data behind it. Where neither set can hold
// both, the result is UTF-8. What keeps its bytes (Value::Leaves::InItsSet) also brings what stands before it into its
// set. Raw bytes stay raw beside that and beside plain texts; beside others they count as UTF-8.

#pragma once

#include <string>

#include "engine/rules/value_forms.h"

namespace weft::engine {

class JoinedText {
  public:
    explicit JoinedText(Run& run) : run_(run) {}

    void Add(const Value& value);

    bool IsEmpty() const { return text_.empty(); }
    /// As a value that lives as long as the rule's evaluation.
    Value Result();
    Value ResultIn(CharsetCode charset);

  private:
    CharsetCode RoomierSet(CharsetCode next) const;
    void Become(CharsetCode charset);

    Run& run_;
    std::string text_;
    CharsetCode charset_ = 0;
    bool keepsSet_ = false;
    bool isPlain_ = true;
    bool isUtf8_ = true;  ///< what is not plain, also in an ASCII text
    bool isRaw_ = false;  ///< what is not plain in it are bytes of no known set
};

/// Two texts, neither of them NONE.
Value JoinTexts(Run& run, const Value& first, const Value& second);

}  // namespace weft::engine
