#pragma once

#include <string_view>

#include "host/texts.h"

namespace weft::ruleparse {

/// What the parser does, for its developers, in yydebug.txt of the current folder. Costs nothing while it is off.
class DebugTrace {
  public:
    bool IsOn() const { return isOn_; }
    void Switch(bool on) { isOn_ = on; }

    /// A template of FormatTemplate. Line feeds become CR LF.
    template <typename... Values>
    void Print(std::string_view text, const Values&... values) {
        if (isOn_) Write(ToUtf16(FormatTemplate(text, values...)));
    }
    void Write(std::u16string_view text);

  private:
    bool isOn_ = false;
    bool hasFile_ = false;
};

}  // namespace weft::ruleparse
