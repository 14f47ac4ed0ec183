// The first error of a parse, in words.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "design/ruleparse/ruleparse.h"

namespace weft::ruleparse {

enum class ErrorCode : int32_t {
    None = 0,
    Invalid = 1,
    NoClosingBracket = 2,
    NoEqualSign = 9,
    NoParameter = 200,
    NoOptionalParameter = 201,  ///< or no closing bracket
    Internal = 1000,
};

class ParseError {
  public:
    /// The next error to be recorded is the first one again. What is recorded stays until then.
    void Expect() { isFirst_ = true; }
    bool IsRecorded() const { return !isFirst_; }

    /// The insert becomes part of the message. Nothing happens when an error is recorded already.
    void Record(ErrorCode code, std::u16string_view insert = {});
    void RecordParameter(int function, int parameter, bool isOptional);

    std::u16string Message() const;
    ParserSuggestion Suggestion() const;

  private:
    ErrorCode code_ = ErrorCode::None;
    std::u16string insert_;
    bool isFirst_ = true;
};

}  // namespace weft::ruleparse
