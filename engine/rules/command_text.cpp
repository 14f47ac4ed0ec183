#include "engine/rules/command_text.h"

#include <algorithm>
#include <vector>

#include "engine/rules/debugger.h"
#include "engine/rules/frame.h"
#include "engine/rules/operators.h"
#include "engine/rules/state.h"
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
        if (next->kind == NodeKind::Literal) return origin;
        if (std::ranges::find(kFiles, next->code) != std::end(kFiles)) return std::max(origin, Origin::Run);
        const OpcodeInfo* info = FindOpcode(static_cast<uint16_t>(next->code));
        const bool isSameAlways = info && (info->reach == Reach::Values || info->reach == Reach::Objects);
        if (next->kind != NodeKind::Function || !isSameAlways || next->operandCount == 0) return Origin::Data;
        for (size_t i = 1; i < next->operandCount; ++i)
            if (next->operands[i].kind != NodeKind::Nothing) origin = std::max(origin, OriginOf(next->operands[i]));
    }
}

struct CommandPart {
    Value value;
    Origin origin = Origin::Data;
    std::optional<std::string> joined{};  ///< a text of several parts; the value only says that it is one
    bool isAlone = true;                  ///< the rule joins nothing to it, not even what has no value
};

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
        switch (KindOfSum(call, left.value, right.value)) {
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
                    Add(text, left);
                    left.joined = std::move(text);
                }
                Add(*left.joined, right);
                left.value = MakeText(run_.debugger ? run_.arena.Keep(Opened(*left.joined)) : "+", kConverterUtf8);
        }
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
    CommandReader reader(call.Frame(), call.Code() == Opcode::RunOp);
    CommandPart whole = reader.Read(call.Node().operands[index]);
    if (whole.value.IsNone()) return std::nullopt;
    if (whole.joined) return std::move(whole.joined);
    if (whole.isAlone) whole.origin = Origin::Rule;
    std::string command;
    reader.Add(command, whole);
    return command;
}

}  // namespace weft::engine
