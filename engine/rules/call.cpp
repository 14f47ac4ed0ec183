/*
 * Stands between a rule function and the tree node of its call: arguments are evaluated through
 * the frame when asked for, then brought into the form of a number, text or character set. A first
 * argument that the caller knows already takes the place of its evaluation. Questions about how an
 * argument is written look at its node and evaluate nothing.
 */
#include "engine/rules/call.h"

#include <utility>

#include "engine/report/shown_text.h"
#include "engine/rules/frame.h"
#include "engine/rules/rule_functions.h"
#include "engine/rules/state.h"
#include "engine/values/text_convert.h"
#include "host/remarks.h"

namespace weft::engine {

Opcode Call::Code() const {
    return node_.code;
}
uint32_t Call::Site() const {
    return node_.site;
}
size_t Call::Count() const {
    return node_.operandCount;
}

Value Call::Argument(size_t index) {
    // A value that came ready-made is moved out, so it can be asked for once.
    return index == 0 && first_ ? std::move(*first_) : frame_.Evaluate(node_.operands[index]);
}
bool Call::Holds(size_t index) {
    return index == 0 && firstHolds_ ? *firstHolds_ : frame_.Holds(node_.operands[index]);
}

bool Call::IsWritten(size_t index) const {
    const RuleNode& argument = node_.operands[index];
    // A literal number counts as not written whatever its value, so this suits optional texts, not
    // optional numbers.
    const bool isNumber = argument.kind == NodeKind::Literal && argument.literal->value.IsNumeric();
    return !isNumber && argument.code != Opcode::None;
}
bool Call::IsLiteral(size_t index) const {
    return node_.operands[index].kind == NodeKind::Literal;
}
const RuleLiteral* Call::TextLiteral(size_t index) const {
    const RuleNode& argument = node_.operands[index];
    return argument.code == Opcode::StringLiteral ? argument.literal : nullptr;
}
TypeId Call::TypeOfArgument(size_t index) const {
    const RuleNode& argument = node_.operands[index];
    return argument.kind == NodeKind::Reference ? frame_.StepOf(argument).type : kNoType;
}

std::optional<Decimal> Call::NumberArgument(size_t index) {
    return DecimalOf(run, Argument(index));
}

std::optional<int64_t> Call::WholeArgument(size_t index) {
    std::optional<Decimal> number = NumberArgument(index);
    if (!number || number->IsOverflow()) return std::nullopt;
    // 2.9 counts as 2. Null is left for what is no number or has overflowed; a whole number beyond
    // int64_t ends at its limit instead.
    number->Truncate(0);
    // Whoever counts this far counts to the end.
    return number->ToInteger().value_or(number->IsNegative() ? INT64_MIN : INT64_MAX);
}

std::optional<std::string_view> Call::TextArgument(size_t index, CharsetCode charset) {
    const Value value = Argument(index);
    if (value.IsNone()) return std::nullopt;
    return TextOf(run, value, charset);
}

std::optional<CharsetCode> Call::CharsetArgument(size_t index) {
    const std::string_view name = TextArgument(index, kConverterUtf8).value_or(std::string_view());
    const std::optional<CharsetCode> charset = CharsetOfName(run.texts, name);
    if (!charset) TellLoss("A text stays in its character set", "there is none named '" + ReadableText(name) + "'");
    return charset;
}

std::string& Call::Buffer() {
    // The string belongs to the shared state: a function in a later argument that calls Buffer
    // empties a result half put together, so evaluate arguments first.
    std::string& buffer = frame_.state.buffer;
    buffer.clear();
    return buffer;
}

void AddRuleFunctions(FunctionTable& table) {
    AddOperators(table);
    AddSelections(table);
    AddAggregates(table);
    AddSearches(table);
    AddObjectFunctions(table);
    AddRunFunctions(table);
    AddExternalCalls(table);
}

}  // namespace weft::engine
