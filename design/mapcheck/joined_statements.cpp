/*
 * Searches the expression that makes up an SQL statement, or a command with one in it, for a text
 * value that is joined in without being bound. The records are read in prefix order, each operator
 * before its operands, while a sketch of the statement so far is kept in `before_`. That sketch
 * decides whether a value stands inside the statement and outside a bind. The first such value is
 * returned.
 */
#include "design/mapcheck/joined_statements.h"

#include <string>

#include "formats/adapter_words.h"
#include "host/texts.h"

namespace weft::mapcheck {
namespace {

class StatementSearch {
  public:
    StatementSearch(bool isCommand, const std::function<bool(RuleReader)>& isText)
        : isCommand_(isCommand), isText_(isText) {}

    /// In the next operand; the reader goes behind it.
    std::optional<RuleRecord> Find(RuleReader& in, bool isJoined = false) {
        const RuleReader start = in;
        const RuleRecord record = in.Next().value_or(RuleRecord());
        std::optional<RuleRecord> found;
        if (record.Is(Opcode::StringLiteral)) {
            before_ += ToUtf8(WideRuleText(record.data));
        } else if (record.Is(Opcode::AddOp)) {
            found = Find(in, true);
            // The second operand is read even after a find, to move the reader on and to complete
            // `before_`.
            if (std::optional<RuleRecord> second = Find(in, true); !found) found = second;
        } else if (record.Is(Opcode::If) || record.Is(Opcode::Either)) {
            // If has a condition before its two values, Either has not.
            if (record.Is(Opcode::If)) in.SkipExpression();
            // Both values start from the same sketch, since only one of them will be used;
            // afterwards the sketch goes on from the second.
            const std::string before = before_;
            found = Find(in, isJoined);
            before_ = before;
            if (std::optional<RuleRecord> second = Find(in, isJoined); !found) found = second;
        } else {
            in = start;
            // A value that is the whole statement by itself is not joined to anything and does not
            // count.
            const bool isPart = isJoined && IsWithinStatement() && !IsBound();
            if (isPart) {
                found = FindText(in);
            } else {
                in.SkipExpression();
            }
            // Keeps the value's place: "a = " joined with a field becomes "a = x".
            before_ += 'x';
        }
        return found;
    }

  private:
    /// What a function makes of a text is one; numbers and dates hold nothing that means something in SQL.
    std::optional<RuleRecord> FindText(RuleReader& in) {
        const RuleReader start = in;
        const RuleRecord record = in.Next().value_or(RuleRecord());
        if (record.Is(Opcode::Type)) return isText_(start) ? std::optional(record) : std::nullopt;
        const OpcodeInfo* info = FindOpcode(record.code);
        const bool givesText = info && info->family != OpcodeFamily::Number && info->family != OpcodeFamily::Date &&
                               info->family != OpcodeFamily::Condition && info->family != OpcodeFamily::MapCall &&
                               info->result != ValueKind::Number;
        if (!givesText) {
            in = start;
            in.SkipExpression();
            return std::nullopt;
        }
        std::optional<RuleRecord> found;
        for (unsigned i = 0; i < info->operands; ++i) {
            // The condition of an If does not become part of the text, nor do the later operands
            // of a Series function.
            const bool isValue = record.Is(Opcode::If) ? i != 0 : i == 0 || info->family != OpcodeFamily::Series;
            // Operands after a find are skipped, not left unread, so that the reader still ends in
            // the right place.
            if (found || !isValue) {
                in.SkipExpression();
            } else {
                found = FindText(in);
            }
        }
        return found;
    }

    // In a command, the one word after -query must reach to the end of the sketch; once another
    // word has begun, the value is outside the statement.
    bool IsWithinStatement() const {
        constexpr std::string_view kOption = "-query";
        if (!isCommand_) return true;
        const size_t option = FindFolded(std::string_view(before_), kOption);
        if (option == before_.npos) return false;
        const std::optional<AdapterWord> word = NextAdapterWord(before_, option + kOption.size());
        return word && word->end == before_.size();
    }

    // Looks from the last :bind( for a closing parenthesis outside quotes. ":bind(x" is still
    // open, ":bind(x)" is closed, and ":bind(')'" is open, as that parenthesis is quoted.
    bool IsBound() const {
        constexpr std::string_view kBind = ":bind(";
        const size_t bind = before_.rfind(kBind);
        if (bind == before_.npos) return false;
        char quote = 0;
        for (const char c : std::string_view(before_).substr(bind + kBind.size())) {
            if (quote != 0) {
                if (c == quote) quote = 0;
            } else if (c == '\'' || c == '"') {
                quote = c;
            } else if (c == ')') {
                return false;
            }
        }
        return true;
    }

    const bool isCommand_;
    const std::function<bool(RuleReader)>& isText_;
    std::string before_;  ///< the statement up to here, with a letter for each value
};

}  // namespace

// `statement` is a copy, so the caller's reader does not move.
std::optional<RuleRecord> FindJoinedText(RuleReader statement, bool isCommand,
                                         const std::function<bool(RuleReader)>& isText) {
    return StatementSearch(isCommand, isText).Find(statement);
}

}  // namespace weft::mapcheck
