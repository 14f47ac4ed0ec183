// How a function of the rule language meets its arguments and makes its result:
//
//     Value UpperCase(Call& call) {
//         const Value text = call.Argument(0);
//         if (text.IsNone()) return text;
//         std::string& out = call.Buffer();
//         ConvertCase(call.Set(text), call.Text(text), CaseChange::Upper, out);
//         return call.KeepText(out, text.charset);
//     }
//
// An argument is evaluated when it is asked for, and again each time: ask once, and only when it is needed, as external
// calls in it run then. Everything that an argument or Keep gives is valid until the rule's evaluation is over.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/rules/value.h"
#include "engine/rules/value_forms.h"
#include "engine/run/run.h"
#include "formats/opcodes.h"

namespace weft::engine {

struct RuleLiteral;
struct RuleNode;
class RuleFrame;

class Call {
  public:
    /// `first`: the first argument, when it is known already.
    Call(Run& callRun, RuleFrame& frame, const RuleNode& node, Value* first = nullptr)
        : run(callRun), frame_(frame), node_(node), first_(first) {}
    Call(Run& callRun, RuleFrame& frame, const RuleNode& node, const bool* first)
        : run(callRun), frame_(frame), node_(node), firstHolds_(first) {}

    Run& run;

    Opcode Code() const;
    /// Tells this call from all others of the map, whenever it is evaluated: a key for what can be kept between two
    /// evaluations.
    uint32_t Site() const;

    // Arguments, from 0.
    size_t Count() const;
    Value Argument(size_t index);
    /// An argument that is a condition.
    bool Holds(size_t index);
    /// False for the number or NONE that stands in the place of an optional text that nobody wrote.
    bool IsWritten(size_t index) const;
    /// The argument is written in the rule as it stands, so its value is always the same.
    bool IsLiteral(size_t index) const;
    /// A text that is written in the rule may match more than itself: white space, quotes. Null for other arguments.
    const RuleLiteral* TextLiteral(size_t index) const;
    /// The type of the object that an argument names; 0 when it is another expression.
    TypeId TypeOfArgument(size_t index) const;

    // Arguments in the form that is needed; null for NONE and for what has no such form.
    std::optional<Decimal> NumberArgument(size_t index);
    /// A count or a position: whole, without its fraction.
    std::optional<int64_t> WholeArgument(size_t index);
    /// In a certain character set.
    std::optional<std::string_view> TextArgument(size_t index, CharsetCode charset);
    /// The character set that an argument names. People are told when there is none of that name.
    std::optional<CharsetCode> CharsetArgument(size_t index);

    // Forms of a value.
    std::string_view Text(const Value& value) { return TextOf(run, value); }
    const Charset& Set(const Value& value) const { return run.texts.Set(CharsetOf(run, value)); }

    // Results.
    static Value None() { return {}; }
    /// An empty text is NONE.
    Value KeepText(std::string_view text, CharsetCode charset) { return MakeText(run.arena.Keep(text), charset); }
    Value KeepBytes(std::string_view bytes) { return MakeBytes(run.arena.Keep(bytes)); }
    /// An empty string to put a result together in. It keeps its memory from call to call; arguments that are
    /// evaluated later may use the same one.
    std::string& Buffer();

    // For engine/rules.
    RuleFrame& Frame() { return frame_; }
    const RuleNode& Node() const { return node_; }

  private:
    RuleFrame& frame_;
    const RuleNode& node_;
    Value* const first_ = nullptr;
    const bool* const firstHolds_ = nullptr;
};

}  // namespace weft::engine
