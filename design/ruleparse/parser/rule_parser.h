// One parser and what it knows of the text that it saw last.

#pragma once

#include <string_view>

#include "design/ruleparse/parser/debug_trace.h"
#include "design/ruleparse/parser/lexer.h"
#include "design/ruleparse/parser/parse_error.h"
#include "design/ruleparse/parser/parse_tree.h"
#include "design/ruleparse/parser/token_log.h"

namespace weft::ruleparse {

class RuleParser {
  public:
    /// A ParseResult, or the position of the error. The caller frees the output.
    int32_t Parse(std::u16string_view text, ParsedRule** output, int32_t kind, PathForm form);
    /// For a text that is no text at all.
    int32_t Refuse(ParsedRule** output);
    /// A name check leaves no tokens.
    void ForgetTokens();

    const TokenLog& Tokens() const { return log_; }
    const ParseError& Error() const { return error_; }
    int32_t ErrorPosition() const { return errorPosition_; }
    DebugTrace& Trace() { return trace_; }

  private:
    int32_t ParseText(Lexer& lexer, std::u16string_view text, ParsedRule** output, int32_t kind, PathForm form);
    void TraceStart(std::u16string_view text, int32_t kind);
    void TraceCode(ByteView code);

    static constexpr int32_t kNoErrorPosition = 0x8000;

    TokenLog log_;
    ParseError error_;
    DebugTrace trace_;
    int32_t errorPosition_ = kNoErrorPosition;
    bool hasExplainedCode_ = false;
};

}  // namespace weft::ruleparse
