// Reads the tokens of one rule by the grammar and builds its code.
//
// After an error it goes on behind the token that does not fit: the rule is lost, but editors still get the brackets
// of the rest.

#pragma once

#include <optional>
#include <span>
#include <vector>

#include "design/ruleparse/grammar/production.h"
#include "design/ruleparse/parser/debug_trace.h"
#include "design/ruleparse/parser/lexer.h"
#include "design/ruleparse/parser/parse_error.h"
#include "design/ruleparse/parser/parse_tree.h"

namespace weft::ruleparse {

class GrammarRun {
  public:
    GrammarRun(Lexer& lexer, TokenLog& log, ParseError& error, DebugTrace& trace, bool isMapRule, PathForm form)
        : lexer_(lexer),
          log_(log),
          error_(error),
          trace_(trace),
          allowsMaps_(isMapRule),
          isMapRule_(isMapRule),
          form_(form) {}

    /// The code of a valid rule. Null for an invalid one; the error is then recorded.
    std::optional<std::vector<uint8_t>> Run();

    /// Where the first error is, 1-based.
    int32_t ErrorPosition() const { return errorPosition_; }
    bool IsTooLarge() const { return isTooLarge_; }

  private:
    using Node = ParseTree::Node;

    struct Value {
        Node node = 0;
        int token = 0;
        int32_t position = 0;
    };
    struct Entry {
        int state;
        Value value;  ///< of the symbol that led to the state
    };
    enum class Outcome { Continue, Accept, SyntaxError, Fail };

    Outcome Step();
    Outcome Recover();
    Outcome FinishOperand();
    Outcome Push(int state, const Value& value);
    Outcome Reduce(int rule);

    Outcome Apply(const Production& production, std::span<Entry> symbols, Value& result);
    void RecordError(const Production& production, std::span<Entry> symbols);
    Outcome FinishRule(const Production& production, std::span<Entry> symbols);
    Outcome RefuseRule();
    Node Operand(const Production& production, std::span<Entry> symbols, int index);
    Node Branch(Opcode opcode, const Production& production, std::span<Entry> symbols);
    Node Compare(Opcode opcode, Opcode withNone, Node left, Node right);
    Node SeriesItem(Node item);
    bool JoinSeries(Node series, Node item);

    void RecordFault(std::string_view text);
    const Token& Held();
    Value ValueOf(const Token& token);

    Lexer& lexer_;
    TokenLog& log_;
    ParseError& error_;
    DebugTrace& trace_;
    bool allowsMaps_;
    bool isMapRule_;  ///< until a call turns out to be wrong
    PathForm form_;

    ParseTree tree_;
    std::vector<Entry> stack_;
    std::optional<Token> held_;
    int tokensToTrust_ = 0;  ///< that must fit before an error counts as a new one
    int32_t errorPosition_ = 0;
    bool isTooLarge_ = false;
    std::optional<std::vector<uint8_t>> code_;
};

}  // namespace weft::ruleparse
