// What the parser does, for its developers, in yydebug.txt of the current folder. Costs nothing while it is off.

#pragma once

#include <string_view>

#include "host/texts.h"

namespace weft::ruleparse {

class DebugTrace {
  public:
    bool IsOn() const { return isOn_; }
    bool HasSteps() const { return isOn_ && hasSteps_; }
    void Switch(bool on) { isOn_ = on; }
    void SwitchSteps(bool on) { hasSteps_ = on; }

    /// A template of FormatTemplate. Line feeds become CR LF.
    template <class... Values>
    void Print(std::string_view text, const Values&... values) {
        if (isOn_) Write(ToUtf16(FormatTemplate(text, values...)));
    }
    /// The same for the single steps of the grammar.
    template <class... Values>
    void Step(std::string_view text, const Values&... values) {
        if (HasSteps()) Print(text, values...);
    }
    void Write(std::u16string_view text);

  private:
    bool isOn_ = false;
    bool hasSteps_ = false;
    bool hasFile_ = false;
};

}  // namespace weft::ruleparse
