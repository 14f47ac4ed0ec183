/*
 * Runs a parse from text to rule code and keeps what can be asked about it afterwards. Parse()
 * resets the error state, lets ParseText() do the work and then records the outcome, with a trace
 * of both text and code when tracing is on. The token log, the error and its position live in the
 * parser and describe the last text only. Refuse() and ForgetTokens() bring the same state in
 * order for callers that run no parse.
 */
#include "design/ruleparse/parser/rule_parser.h"

#include <algorithm>

#include "design/ruleparse/parser/grammar_run.h"
#include "host/blocks.h"
#include "host/process.h"

namespace weft::ruleparse {
namespace {

constexpr size_t kMaxUnits = 0x7FFF;
// Error positions are capped here, one below kNoErrorPosition, so the two cannot be mixed up.
constexpr int32_t kMaxPosition = 0x7FFF;

}  // namespace

int32_t RuleParser::Parse(std::u16string_view text, ParsedRule** output, int32_t kind, PathForm form) {
    *output = nullptr;
    errorPosition_ = kNoErrorPosition;
    error_.Expect();
    // Looked up at each parse, so while the variable is set a trace that was switched off comes on
    // again with the next rule.
    if (GetVariable("QUILVARA_INTERNAL_RULE_PARSER_DEBUG")) trace_.Switch(true);
    TraceStart(text, kind);

    Lexer lexer(text, log_);
    const int32_t result = ParseText(lexer, text, output, kind, form);
    if (result == kRuleValid) {
        // Expect() keeps the old code and insert, so without this a valid rule would still show
        // the message of an earlier one. It does nothing if the run has recorded an error itself.
        error_.Record(ErrorCode::None);
        TraceCode(RuleBytes(*output));
    } else {
        errorPosition_ = result;
        trace_.Print("\n\ngenerates NO stack\n");
    }
    trace_.Print("\n\n*************** Ending ValidateRule ***************\n\n");
    lexer.Drain();
    return result;
}

int32_t RuleParser::ParseText(Lexer& lexer, std::u16string_view text, ParsedRule** output, int32_t kind,
                              PathForm form) {
    // Tested before any grammar work; 32767 units still pass, 32768 are refused.
    if (text.size() > kMaxUnits) {
        error_.Record(ErrorCode::Invalid);
        return kRuleTooLong;
    }
    std::optional<std::vector<uint8_t>> code;
    if (text.empty()) {
        // An empty text is valid. Root 0 means no nodes, so the code is the START_OF_RULE record
        // alone.
        code = ParseTree().Write(0, form);
    } else {
        // Only map or not is passed on; structure, identifier and unknown kinds differ just in the
        // heading of the trace.
        GrammarRun run(lexer, log_, error_, trace_, kind == kRuleMap, form);
        code = run.Run();
        if (!code) return run.IsTooLarge() ? kRuleTooLong : std::min(run.ErrorPosition(), kMaxPosition);
    }
    *output = static_cast<ParsedRule*>(Block::CopyOf(code->data(), code->size()).Release());
    return kRuleValid;
}

int32_t RuleParser::Refuse(ParsedRule** output) {
    *output = nullptr;
    ForgetTokens();
    error_.Expect();
    error_.Record(ErrorCode::Invalid);
    // Set last, because ForgetTokens() has just put kNoErrorPosition there. The result counts as
    // an error at position 1.
    return errorPosition_ = 1;
}

void RuleParser::ForgetTokens() {
    log_.Clear();
    errorPosition_ = kNoErrorPosition;
}

void RuleParser::TraceStart(std::u16string_view text, int32_t kind) {
    static constexpr const char* kKinds[] = {"Structure ", "Identifier ", "Map "};
    const bool isKnown = kind >= kRuleStructure && kind <= kRuleMap;
    trace_.Print("\n\n*************** Starting %sValidateRule ***************\n\n", isKnown ? kKinds[kind] : "");
    trace_.Print("***** The Rule As Entered *****\n%s\n\n", text);
    trace_.Print("\n\n***** Yacc states, see listing ngram.out *****\n");
}

void RuleParser::TraceCode(ByteView code) {
    if (!trace_.IsOn()) return;
    constexpr size_t kBytesInLine = 16;
    std::string bytes;
    for (size_t i = 0; i < code.size(); ++i)
        bytes += (i % kBytesInLine == 0 ? "\n" : "") + FormatTemplate("%02.2X ", code[i]);
    trace_.Print("\n\ngenerates the following stack:\n%s", bytes);
    // The explanation is printed once in the life of the parser, even if tracing is switched off
    // and on again.
    if (!std::exchange(hasExplainedCode_, true)) {
        trace_.Print(
            "\n\nstarting from the top\nthe structure of a stack consists of:\n"
            "\t1. a 2 byte operation code (low high format)\n"
            "\t2. a 2 byte data length (low high format)\n"
            "\t3. optional data (low high format for all except strings)\n"
            "\t  Note item 2. data length includes the NULL terminator for strings\n"
            "\t               1st opcode is START_OF_RULE, and its length is the\n"
            "\t               size of remainder of the rule\n"
            "\noperation codes are defined in the file ruleparse.h");
    }
    trace_.Print(
        "\n\nthis stack would be interpreted as follows:\n op code           length in bytes                data\n");

    // Records that cover others are listed like all the rest; only the parts of a path stand in braces.
    size_t pathEnd = 0;
    for (size_t at = 0; at < code.size();) {
        const uint16_t opcode = LoadLe16(&code[at]), length = LoadLe16(&code[at + 2]);
        // A path ends where its length says, so the brace is closed when the next record starts at
        // or after that point. A path at the very end is closed after the loop.
        if (pathEnd != 0 && at >= pathEnd) {
            trace_.Print("}\n");
            pathEnd = 0;
        }
        trace_.Print("%s%-25s%4u", pathEnd != 0 ? " " : "", GetPrintabletoken(opcode), length);
        at += RuleReader::kHeadSize;
        const bool isPath = opcode == static_cast<uint16_t>(Opcode::Type);
        if (isPath) pathEnd = at + length;
        // For these records only the head is skipped, so the records that they cover come next in
        // the loop. For others the data is printed and skipped as well.
        if (isPath || opcode == static_cast<uint16_t>(Opcode::StartOfRule) || length == 0) {
            trace_.Print(isPath ? "\n{\n" : "\n");
            continue;
        }
        trace_.Print("              %s\n", WideRuleText(code.subspan(at, length)));
        at += length;
    }
    if (pathEnd != 0) trace_.Print("}\n");
}

}  // namespace weft::ruleparse
