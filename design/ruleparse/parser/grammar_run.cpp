/*
 * Runs a table-driven shift-reduce parse over the lexer's tokens: Run alternates Step and Recover
 * on a stack of states and values until the rule is accepted or refused. A shift turns the held
 * token into a value, often a leaf of the tree; a reduction lets Apply combine the values of its
 * symbols by the production's action. FinishRule writes the tree into code_, but only while
 * errorPosition_ is still 0. Stack, tree and error state are not reset, so an object serves one
 * rule.
 */
#include "design/ruleparse/parser/grammar_run.h"

#include "design/ruleparse/parser/characters.h"
#include "design/ruleparse/parser/rule_tables.h"
#include "design/ruleparse/parser/signatures.h"
#include "host/texts.h"

namespace weft::ruleparse {
namespace {

constexpr size_t kMaxDepth = 4096;
// The full count means to Recover that nothing was shifted since the last recovery began; a single
// shift brings it down to 2.
constexpr int kTokensAfterError = 3;

bool TakesError(int state) {
    return tables::ActionFor(state, tables::kErrorSymbol) > 0;
}

std::u16string Quoted(std::u16string_view text) {
    std::u16string quoted = u"\"";
    for (char16_t unit : text) quoted.append(unit == '"' ? 2 : 1, unit);
    return quoted + u'"';
}

}  // namespace

std::optional<std::vector<uint8_t>> GrammarRun::Run() {
    Outcome outcome = Push(0, {});
    while (outcome == Outcome::Continue || outcome == Outcome::SyntaxError)
        outcome = outcome == Outcome::Continue ? Step() : Recover();
    if (outcome == Outcome::Accept) return std::move(code_);
    if (!error_.IsRecorded()) RefuseRule();
    return std::nullopt;
}

GrammarRun::Outcome GrammarRun::Step() {
    const int state = stack_.back().state;
    if (state == tables::kFinalState) return Outcome::Accept;
    // A token is read only where the state depends on it. The action found is 0 for a misfit,
    // negative for a reduction by rule -action and positive for a shift to that state.
    const int symbol = tables::NeedsToken(state) ? tables::SymbolOf(Held().number) : tables::kUnknownSymbol;
    const int action = tables::ActionFor(state, symbol);
    if (action == 0) return Outcome::SyntaxError;
    if (action < 0) return Reduce(-action);

    trace_.Step("shift %d (%d)\n", action, action);
    if (tokensToTrust_ > 0) --tokensToTrust_;
    // held_ is read without a check, so the tables must give shifts only for states that need a
    // token.
    const Value value = ValueOf(*held_);
    held_.reset();
    return Push(action, value);
}

/// Goes back to the construct that knows what is missing: one of its productions ends with the error. Behind an error,
/// tokens that do not fit are dropped one by one.
GrammarRun::Outcome GrammarRun::Recover() {
    const Token& token = Held();
    if (errorPosition_ == 0) errorPosition_ = token.position;
    // Nothing was shifted since the last recovery, so the token is dropped. An error production
    // reduced right behind the error symbol comes here too: its symbols are already off the stack,
    // and reading goes on from the state below them.
    if (tokensToTrust_ == kTokensAfterError) {
        // The end token cannot be dropped, because Next would deliver it again and again.
        if (token.number == 0) return Outcome::Fail;
        trace_.Step("Error recovery discards %s (%d),", GetPrintabletoken(token.number), token.number);
        held_.reset();
        return Outcome::Continue;
    }
    trace_.Print("Syntax error:\n");
    tokensToTrust_ = kTokensAfterError;
    // A SyntaxError from a reduction does not stop the recovery: its symbols are popped already,
    // and the search below starts from what is left.
    if (FinishOperand() == Outcome::Fail) return Outcome::Fail;
    while (!TakesError(stack_.back().state)) {
        const int state = stack_.back().state;
        stack_.pop_back();
        if (stack_.empty()) return Outcome::Fail;
        const int uncovered = stack_.back().state;
        trace_.Step("Error recovery pops state %d (%d), uncovers %d (%d)\n", state, state, uncovered, uncovered);
    }
    // The token stays held, so a later Step can still try it behind the error symbol.
    return Push(tables::ActionFor(stack_.back().state, tables::kErrorSymbol), {0, 0, token.position});
}

/// A token that does not fit ends the operand before it, just as a closing token would.
GrammarRun::Outcome GrammarRun::FinishOperand() {
    Outcome outcome = Outcome::Continue;
    while (outcome == Outcome::Continue && !TakesError(stack_.back().state)) {
        int action = 0;
        // The first closing that leads to a reduction is used. A shift does not count, since these
        // tokens are only assumed and not read. Reductions run their actions as usual and may
        // record errors.
        for (int closing : {static_cast<int>(')'), static_cast<int>(','), 0}) {
            action = tables::ActionFor(stack_.back().state, tables::SymbolOf(closing));
            if (action < 0) break;
        }
        if (action >= 0) break;
        outcome = Reduce(-action);
    }
    return outcome;
}

GrammarRun::Outcome GrammarRun::Push(int state, const Value& value) {
    if (stack_.size() == kMaxDepth) {
        RecordFault("Parser stack overflow");
        // After a shift held_ is already empty, so Held() reads on and the position is that of the
        // token behind it.
        if (errorPosition_ == 0) errorPosition_ = Held().position;
        return Outcome::Fail;
    }
    if (trace_.HasSteps()) {
        const int token = held_ ? held_->number : -1;
        trace_.Step("state %d (%d), TCHAR %s (%d)\n", state, state, GetPrintabletoken(token), token);
    }
    stack_.push_back({state, value});
    return Outcome::Continue;
}

GrammarRun::Outcome GrammarRun::Reduce(int rule) {
    const size_t length = static_cast<size_t>(tables::kRuleLength[rule]);
    // The span points straight into the stack, which therefore must not grow or shrink before
    // Apply has returned.
    const std::span<Entry> symbols = std::span(stack_).last(length);
    Value result = length > 0 ? symbols.front().value : Value{};
    // Take replaces the whole value, so the position is kept aside: a construct stays where its
    // first symbol begins.
    const int32_t position = result.position;
    const Outcome outcome = Apply(tables::ProductionOf(rule), symbols, result);
    result.position = position;

    // The symbols leave the stack even when the action failed; Recover depends on that to resume
    // from the uncovered state.
    stack_.resize(stack_.size() - length);
    const int uncovered = stack_.back().state;
    trace_.Step("reduce %d (%d), pops %d (%d)\n", rule, rule, uncovered, uncovered);
    if (outcome != Outcome::Continue) return outcome;
    const int next = tables::StateAfter(uncovered, rule);
    trace_.Step("goto %d (%d)\n", next, next);
    return Push(next, result);
}

GrammarRun::Outcome GrammarRun::Apply(const Production& production, std::span<Entry> symbols, Value& result) {
    const auto opcode = static_cast<Opcode>(production.argument);
    const auto operand = [&](int index) { return Operand(production, symbols, index); };
    switch (production.action) {
        case Action::Take:
            // A function's token is passed on too.
            if (production.operands[0] <= symbols.size()) {
                // Operands count symbols from 1. The token has to come along because Call and
                // RecordError may read it as the function's number.
                result = symbols[production.operands[0] - 1].value;
            } else {
                result.node = operand(0);
            }
            break;
        case Action::Node:
            result.node = Branch(opcode, production, symbols);
            break;
        case Action::Call:
            result.node = Branch(static_cast<Opcode>(symbols[0].value.token), production, symbols);
            break;
        case Action::Equal:
            result.node = Compare(Opcode::EqOp, Opcode::Absent, operand(0), operand(1));
            break;
        case Action::Differ:
            result.node = Compare(Opcode::NeOp, Opcode::Present, operand(0), operand(1));
            break;
        case Action::NegateNumber:
            result.node = operand(0);
            tree_.TextOf(result.node).insert(0, 1, u'-');
            break;
        case Action::IndexName:
            result.node = operand(0);
            tree_.TextOf(result.node) += u'[' + tree_.TextOf(operand(1)) + u']';
            break;
        case Action::SeriesItem:
            result.node = SeriesItem(operand(0));
            break;
        case Action::JoinSeries:
            if (JoinSeries(operand(0), operand(1))) break;
            RecordFault("Mixed literals in series.");
            return Outcome::SyntaxError;
        case Action::CheckCall: {
            const Node name = operand(0), parameters = operand(1);
            const std::u16string& call = tree_.TextOf(name);
            // A wrong call does not stop the parse. It only clears the flag, and FinishRule then
            // refuses the production for map rules at the end.
            if (call.find(u"->") == call.npos || !AcceptsCall(call, tree_.CountParameters(parameters)))
                isMapRule_ = false;
            result.node = tree_.Branch(Opcode::MapNode, {name, parameters});
            break;
        }
        case Action::MapOnly:
            // allowsMaps_ keeps how the run was started, while isMapRule_ may have been cleared by
            // a call before.
            if (allowsMaps_) break;
            if (!error_.IsRecorded()) errorPosition_ = 1;
            error_.Record(ErrorCode::Invalid);
            return Outcome::Fail;
        case Action::Open:
            log_.OpenBracket(production.argument, result.position);
            break;
        case Action::Close:
            log_.CloseBracket(production.argument, result.position);
            break;
        case Action::MapRule:
        case Action::Condition:
        case Action::NoRule:
        case Action::BadRule:
            return FinishRule(production, symbols);
        default:
            RecordError(production, symbols);
            return Outcome::SyntaxError;
    }
    return Outcome::Continue;
}

void GrammarRun::RecordError(const Production& production, std::span<Entry> symbols) {
    // Nothing is recorded here, yet Apply still reports a SyntaxError; RefuseRule supplies an
    // error if the run ends without one.
    if (production.action == Action::MapError && !isMapRule_) return;
    if (production.action == Action::Error || production.action == Action::MapError) {
        error_.Record(static_cast<ErrorCode>(production.argument));
        return;
    }
    // With an argument of 0 the function is known only from the first symbol's token. operands[0]
    // is the parameter's number here, not the index of a symbol.
    const int function = production.argument != 0 ? production.argument : symbols[0].value.token;
    error_.RecordParameter(function, production.operands[0], production.action == Action::MissingOptional);
}

GrammarRun::Outcome GrammarRun::FinishRule(const Production& production, std::span<Entry> symbols) {
    // MapRule needs the flag still set, Condition and NoRule need it cleared, and BadRule never
    // fits. An earlier error refuses the rule even when recovery has brought it to its end.
    const bool fits =
        production.action == Action::MapRule ? isMapRule_ : production.action != Action::BadRule && !isMapRule_;
    if (!fits || errorPosition_ != 0) return RefuseRule();
    code_ = tree_.Write(symbols.empty() ? 0 : symbols[0].value.node, form_);
    if (code_) return Outcome::Continue;
    RecordFault("Memory Error");
    errorPosition_ = 1;
    isTooLarge_ = true;
    return Outcome::Fail;
}

/// The rule is of the wrong kind, or nothing better is known.
GrammarRun::Outcome GrammarRun::RefuseRule() {
    const bool lacksEqualSign = isMapRule_ && lexer_.FirstCharacter() != u'=';
    // Has to be worked out before Record is called below. With nothing recorded, an error at 7
    // stays at 7 when the flag is cleared, but moves to 1 in a map rule.
    const bool isKnown = error_.IsRecorded() || !isMapRule_;
    if (!isKnown || errorPosition_ == 0) errorPosition_ = 1;
    error_.Record(lacksEqualSign ? ErrorCode::NoEqualSign : ErrorCode::Invalid);
    return Outcome::Fail;
}

GrammarRun::Node GrammarRun::Operand(const Production& production, std::span<Entry> symbols, int index) {
    switch (const uint8_t operand = production.operands[index]) {
        case kNoOperand:
            return 0;
        case kLeafNone:
            return tree_.Leaf(Opcode::None);
        case kLeafZero:
            return tree_.Leaf(Opcode::FloatConstant, u"0");
        case kLeafOne:
            return tree_.Leaf(Opcode::FloatConstant, u"1");
        case kLeafDollar:
            return tree_.Leaf(Opcode::TypeName, u"$");
        default:
            return symbols[operand - 1].value.node;
    }
}

GrammarRun::Node GrammarRun::Branch(Opcode opcode, const Production& production, std::span<Entry> symbols) {
    // The four reads below cover the whole operands array; with a higher limit the rest would be
    // dropped unnoticed.
    static_assert(Production::kMaxOperands == 4);
    const Node first = Operand(production, symbols, 0), second = Operand(production, symbols, 1);
    const Node third = Operand(production, symbols, 2), fourth = Operand(production, symbols, 3);
    return tree_.Branch(opcode, {first, second, third, fourth});
}

GrammarRun::Node GrammarRun::Compare(Opcode opcode, Opcode withNone, Node left, Node right) {
    // The right side is tested first, so x = NONE and NONE = x both give Absent of x, and NONE =
    // NONE gives Absent of NONE.
    if (tree_.OpcodeOf(right) == Opcode::None) return tree_.Branch(withNone, {left});
    if (tree_.OpcodeOf(left) == Opcode::None) return tree_.Branch(withNone, {right});
    return tree_.Branch(opcode, {left, right});
}

/// Texts of a series are in quotes, numbers are not; NONE goes with both.
GrammarRun::Node GrammarRun::SeriesItem(Node item) {
    if (tree_.OpcodeOf(item) == Opcode::None) return tree_.Leaf(Opcode::LiteralSeries, u"NONE");
    const std::u16string& text = tree_.TextOf(item);
    const bool isText = tree_.OpcodeOf(item) == Opcode::StringLiteral;
    // The quotes also keep the literal "NONE" apart from the bare word that JoinSeries looks for.
    return tree_.Leaf(Opcode::LiteralSeries, isText ? Quoted(text) : text);
}

bool GrammarRun::JoinSeries(Node series, Node item) {
    constexpr std::u16string_view kNone = u"NONE";
    std::u16string& all = tree_.TextOf(series);
    const std::u16string& next = tree_.TextOf(item);
    // Leading NONE items are stepped over with their commas, five characters each: NONE,NONE,5
    // leads to index 10. NONE alone leads to 5, past its size of 4, and the size test then ends
    // the loop before compare could throw.
    size_t first = 0;
    while (first < all.size() && all.compare(first, kNone.size(), kNone) == 0) first += kNone.size() + 1;
    // One comparison is enough, as the later items passed this test when they were joined: 1,2
    // takes 3 but not "a".
    if (first < all.size() && next != kNone && (all[first] == '"') != (next[0] == '"')) return false;
    all += u',' + next;
    return true;
}

void GrammarRun::RecordFault(std::string_view text) {
    trace_.Print("%s:\n", text);
    error_.Record(ErrorCode::Internal, ToUtf16(text));
}

const Token& GrammarRun::Held() {
    // Holds one token of lookahead: further calls return the same one until Step shifts it or
    // Recover drops it.
    if (!held_) {
        held_ = lexer_.Next();
        if (trace_.HasSteps()) trace_.Step("read %s (%d)\n", GetPrintabletoken(held_->number), held_->number);
    }
    return *held_;
}

GrammarRun::Value GrammarRun::ValueOf(const Token& token) {
    // Brackets, operators and function keywords get no node, but their number stays in the value
    // for Call and RecordError.
    Value value{0, token.number, token.position};
    switch (static_cast<Opcode>(token.number)) {
        case Opcode::TypeName:
        case Opcode::Last:
        case Opcode::DollarName:
            value.node = tree_.Leaf(Opcode::TypeName, token.text);
            break;
        case Opcode::Constant:
        case Opcode::FloatConstant:
            value.node = tree_.Leaf(Opcode::FloatConstant, PlainNumber(token.text));
            break;
        case Opcode::StringLiteral:
        case Opcode::MapName:
        case Opcode::ExternalFunc:
        case Opcode::None:
        case Opcode::ComponentOp:
            value.node = tree_.Leaf(static_cast<Opcode>(token.number), token.text);
            break;
        default:
            break;
    }
    return value;
}

}  // namespace weft::ruleparse
