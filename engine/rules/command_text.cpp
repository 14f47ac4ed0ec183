#include "engine/rules/command_text.h"

#include <algorithm>
#include <array>
#include <vector>

#include "engine/rules/debugger.h"
#include "engine/rules/frame.h"
#include "engine/rules/operators.h"
#include "engine/rules/state.h"
#include "formats/adapter_words.h"
#include "formats/sealed_values.h"

namespace weft::engine {
namespace {

/// Where a value comes from, at most.
enum class Origin : uint8_t {
    Rule,  ///< its own texts, also what functions make of them; and ECHOIN, whose option tells the size of its data
    Run,   ///< what it knows of its cards' files
    Data,
};

Origin OriginOf(const RuleNode& node) {
    constexpr Opcode kOptions[] = {Opcode::EchoIn, Opcode::HandleIn};
    constexpr Opcode kFiles[] = {Opcode::GetDirectory, Opcode::GetFileName, Opcode::GetResourceName};
    if (std::ranges::find(kOptions, node.code) != std::end(kOptions)) return Origin::Rule;
    Origin origin = Origin::Rule;
    for (const RuleNode* next = &node;; next = next->operands) {  // there may be thousands of operators in a row
        if (next->kind == NodeKind::Literal || next->kind == NodeKind::Nothing) return origin;
        if (std::ranges::find(kFiles, next->code) != std::end(kFiles)) return std::max(origin, Origin::Run);
        const OpcodeInfo* info = FindOpcode(static_cast<uint16_t>(next->code));
        const bool isSameAlways = info && (info->reach == Reach::Values || info->reach == Reach::Objects);
        if (next->kind != NodeKind::Function || !isSameAlways || next->operandCount == 0) return Origin::Data;
        for (size_t i = 1; i < next->operandCount; ++i)
            if (next->operands[i].kind != NodeKind::Nothing) origin = std::max(origin, OriginOf(next->operands[i]));
    }
}

/// A text of the rule into which SUBSTITUTE puts something, perhaps in several pairs.
bool IsTemplate(const RuleNode& node) {
    if (node.code != Opcode::Substitute) return false;
    const RuleNode* text = &node;
    while (text->code == Opcode::Substitute) text = text->operands;
    return OriginOf(*text) == Origin::Rule;
}

struct CommandPart {
    Value value;
    Origin origin = Origin::Data;
    std::optional<std::string> joined{};  ///< a text of several parts; the value only says that it is one
    bool isAlone = true;                  ///< the rule joins nothing to it, not even what has no value

    /// Data that are not there. What the rule leaves out itself, as an IF without an "else", is none of them.
    bool IsMissing() const { return value.IsNone() && origin != Origin::Rule; }
    /// Whether it may have blanks for whoever reads the command.
    bool IsOwnText() const { return joined || (origin == Origin::Rule && !value.IsNone() && !value.IsNumeric()); }
};

/// A value that is missing or empty keeps its place between two blanks, as a word of its own. Elsewhere it is nothing.
std::string WithEmptyWords(std::string command) {
    static const std::string empty = Sealed("");
    const auto isBlank = [&command](size_t at) {
        return at < command.size() && kCommandBlanks.find(command[at]) != kCommandBlanks.npos;
    };
    for (size_t at = 0; (at = command.find(empty, at)) != command.npos;) {
        if (at > 0 && isBlank(at - 1) && isBlank(at + empty.size())) {
            at += empty.size();
        } else {
            command.erase(at, empty.size());
        }
    }
    return command;
}

class CommandReader {
  public:
    /// `isForMap`: another map brings texts into the sets of its cards, and has to know what is none.
    CommandReader(RuleFrame& frame, bool isForMap)
        : frame_(frame), run_(frame.run), isForMap_(isForMap), before_(frame.state.asksForMap) {
        frame.state.asksForMap = isForMap;
    }
    ~CommandReader() { frame_.state.asksForMap = before_; }
    CommandReader(const CommandReader&) = delete;
    CommandReader& operator=(const CommandReader&) = delete;

    CommandPart Read(const RuleNode& node) {
        run_.CheckStack(this);
        const bool isChoice = node.kind == NodeKind::If || node.kind == NodeKind::Either;
        if (node.code == Opcode::AddOp) return ReadSum(node);
        if (IsTemplate(node)) return ReadTemplate(node);
        if (!isChoice) return {frame_.Evaluate(node), OriginOf(node)};
        Begin(node);
        CommandPart chosen = Choose(node);
        End(chosen);
        return chosen;
    }

    void Add(std::string& command, const CommandPart& part) {
        if (part.joined) {
            command += *part.joined;
            return;
        }
        const std::string whole = OutsideText(run_, part.value);
        std::string_view text = whole;
        if (part.origin == Origin::Rule) return AddAsItStands(command, text);
        // The folder of a path is the rule's, not a name's, so it may be any.
        const size_t slash = part.origin == Origin::Run ? text.rfind('/') : text.npos;
        if (slash != text.npos) {
            AddSealed(command, text.substr(0, slash));
            command += '/';
            text.remove_prefix(slash + 1);
        }
        AddSealed(command, text, KindOf(part.value, whole));
    }

  private:
    SealedAs KindOf(const Value& value, std::string_view text) {
        if (!isForMap_) return SealedAs::Text;
        const bool isNumber = text.find_first_not_of("0123456789:_") == text.npos;  // may belong to an option's name
        if (LeavesAsBytes(value)) return isNumber ? SealedAs::Text : SealedAs::Bytes;
        const bool isUntold = IsWestern(CharsetOf(run_, value)) && !IsAscii(text) && text == TextOf(run_, value);
        return isUntold ? SealedAs::Western : SealedAs::Text;
    }

    CommandPart Choose(const RuleNode& node) {
        if (node.kind == NodeKind::If) return Read(node.operands[frame_.Holds(node.operands[0]) ? 1 : 2]);
        CommandPart first = Read(node.operands[0]);
        return first.value.IsNone() ? Read(node.operands[1]) : first;
    }

    CommandPart ReadSum(const RuleNode& last) {
        std::vector<const RuleNode*> sums;
        for (const RuleNode* sum = &last; sum->code == Opcode::AddOp; sum = sum->operands) {
            Begin(*sum);
            sums.push_back(sum);
        }
        CommandPart left = Read(*sums.back()->operands);
        for (; !sums.empty(); sums.pop_back()) {
            Join(left, *sums.back());
            End(left);
        }
        return left;
    }

    void Join(CommandPart& left, const RuleNode& sum) {
        CommandPart right = Read(sum.operands[1]);
        left.isAlone = right.isAlone = false;
        Call call(run_, frame_, sum, &left.value);
        const bool keepsPlace = (left.IsMissing() && right.IsOwnText()) || (right.IsMissing() && left.IsOwnText());
        switch (keepsPlace ? Sum::Text : KindOfSum(call, left.value, right.value)) {
            case Sum::Left:
                break;
            case Sum::Right:
                left = std::move(right);
                break;
            case Sum::Number:
                left.value = AddNumbers(run_, left.value, right.value);
                left.origin = std::max(left.origin, right.origin);
                break;
            case Sum::Text:
                if (!left.joined) {
                    std::string text;
                    AddJoined(text, left);
                    left.joined = std::move(text);
                }
                AddJoined(*left.joined, right);
                left.value = MakeText(run_.debugger ? run_.arena.Keep(Opened(*left.joined)) : "+", kConverterUtf8);
        }
    }

    CommandPart ReadTemplate(const RuleNode& node) {
        std::string command;
        for (const std::string& part : Filled(node)) command += part;
        if (Opened(command).empty()) return {};
        return {MakeText(run_.debugger ? run_.arena.Keep(Opened(command)) : "+", kConverterUtf8), Origin::Rule,
                std::move(command)};
    }

    /// The template's own texts, and between each two what was put in there, ready for the command. Pairs that follow
    /// leave that alone.
    std::vector<std::string> Filled(const RuleNode& node) {
        if (node.code != Opcode::Substitute) {
            std::string text;
            AddAsItStands(text, OutsideText(run_, frame_.Evaluate(node)));
            return {text};
        }
        Begin(node);
        std::vector<std::string> parts = Filled(node.operands[0]);
        const RuleLiteral old{.value = frame_.Evaluate(node.operands[1])};
        const bool isWritten = node.operands[1].code == Opcode::StringLiteral;  // it may match more than itself
        if (isWritten || !old.value.IsNone()) parts = Filled(node, old, std::move(parts));
        End({.value = MakeText("+", kConverterUtf8)});
        return parts;
    }

    std::vector<std::string> Filled(const RuleNode& node, const RuleLiteral& old, std::vector<std::string> before) {
        std::string put;
        if (CommandPart value = Read(node.operands[2]); !value.value.IsNone() || value.IsMissing())
            AddJoined(put, value);
        // No text that a command holds as it stands has this in it.
        const std::string place = Sealed("");
        const RuleLiteral mark{.value = MakeText(place, kConverterUtf8)};
        std::array<RuleNode, 3> operands = {node.operands[0], node.operands[1], node.operands[2]};
        if (operands[1].code != Opcode::StringLiteral) operands[1] = {.kind = NodeKind::Literal, .literal = &old};
        operands[2] = {.kind = NodeKind::Literal, .literal = &mark};
        RuleNode marking = node;
        marking.operands = operands.data();

        std::vector<std::string> parts;
        for (size_t i = 0; i < before.size(); ++i) {
            if (i % 2 != 0) {
                parts.push_back(std::move(before[i]));
                continue;
            }
            Value own = MakeText(run_.arena.Keep(before[i]), kConverterUtf8);
            Call call(run_, frame_, marking, &own);
            const Value marked = marking.function(call);
            std::string_view rest = TextOf(run_, marked, kConverterUtf8);
            for (size_t at; (at = rest.find(place)) != rest.npos; rest.remove_prefix(at + place.size())) {
                parts.emplace_back(rest.substr(0, at));
                parts.push_back(put);
            }
            parts.emplace_back(rest);
        }
        return parts;
    }

    /// What another map has answered is letters where it becomes a part of a text.
    void AddJoined(std::string& command, CommandPart& part) {
        if (part.value.leaves == Value::Leaves::AsAnswer) part.value.leaves = Value::Leaves::AsText;
        Add(command, part);
    }

    void Begin(const RuleNode& node) {
        if (run_.debugger) run_.debugger->BeginExpression(frame_.CurrentRule(), node);
    }
    void End(const CommandPart& part) {
        if (run_.debugger) run_.debugger->EndExpression(frame_.CurrentRule(), part.value);
    }

    RuleFrame& frame_;
    Run& run_;
    const bool isForMap_, before_;
};

}  // namespace

std::optional<std::string> CommandArgument(Call& call, size_t index) {
    const bool isForMap = call.Code() == Opcode::RunOp && index != 0;  // the first argument is its name
    CommandReader reader(call.Frame(), isForMap);
    CommandPart whole = reader.Read(call.Node().operands[index]);
    if (whole.value.IsNone()) return std::nullopt;
    if (whole.joined) return WithEmptyWords(std::move(*whole.joined));
    if (whole.isAlone) whole.origin = Origin::Rule;
    std::string command;
    reader.Add(command, whole);
    return WithEmptyWords(std::move(command));
}

}  // namespace weft::engine
