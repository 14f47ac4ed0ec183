/*
 * Computes an expression from the digits of a row's fields without evaluating the rule. Plan walks
 * the tree through Add, which writes steps in the order of the operands; Result runs them, with
 * DigitForm turning field texts into integers with a scale and Combine joining two at a time.
 * Whatever does not fit becomes kNoNumber and ends the run. Plan appends to steps_ and does not
 * empty it, so a Calculation takes one expression.
 */
#include "engine/rules/calculation.h"

#include <algorithm>
#include <array>
#include <utility>

namespace weft::engine {

// ------------------------------------------------------------------------------------------------------------ operands

DigitForm::DigitForm(const TypeForm& form) : point_(form.number ? form.plainPoint : '\0') {
    if (!IsUsable()) return;
    // With 6 digits behind the point, one digit before it and the point itself still fit into 8
    // bytes; with 7, ReadShort would shift by 64.
    constexpr uint8_t kMostOfShort = kWordSize - 2;
    const DigitLimits& digits = form.number->digits;
    const bool isFixed = form.number->style.decimal.given && digits.minFraction == digits.maxFraction;
    if (!isFixed || digits.minFraction > kMostOfShort) return;
    fraction_ = digits.minFraction;
    // Two digits behind the point make this 4, as in 9.50; shorter texts go to ReadAny.
    if (fraction_ != 0) least_ = fraction_ + 2;
}

DigitNumber DigitForm::ReadAny(std::string_view text) const {
    const size_t whole = std::min(text.find(point_), text.size());
    const size_t fraction = whole == text.size() ? 0 : text.size() - whole - 1;
    // Without a digit before the point, read would shift by 64, which is undefined. At most 8
    // digits on either side keep the result below 10^16, so it cannot overflow: 12.345 becomes 12
    // * 1000 + 345 with scale 3.
    if (whole == 0 || whole > kWordSize || fraction > kWordSize) return kNoNumber;
    const auto read = [](const char* digits, size_t count, uint64_t& value) {
        return ReadWord(EightBytes(digits) << (64 - 8 * count), count, value);
    };
    uint64_t value, behind = 0;
    if (!read(text.data(), whole, value)) return kNoNumber;
    if (fraction != 0 && !read(text.data() + whole + 1, fraction, behind)) return kNoNumber;
    return {value * kWordPowers[fraction] + behind, static_cast<int>(fraction)};
}

// ---------------------------------------------------------------------------------------------------------- operations

std::optional<uint64_t> WholeLiteral(const RuleNode& node) {
    const bool isNumber = node.kind == NodeKind::Literal && node.literal &&
                          node.literal->value.kind == Value::Kind::Number &&
                          node.literal->value.number.form != Number::Form::Float;
    const std::optional<int64_t> number = isNumber ? node.literal->value.number.decimal.ToInteger() : std::nullopt;
    return number && *number >= 0 ? std::optional(static_cast<uint64_t>(*number)) : std::nullopt;
}

bool Calculation::Add(const RuleNode& node, const FieldOf& fieldOf, size_t depth) {
    if (depth > kDeepest) return false;
    if (node.kind == NodeKind::Reference) {
        const Field field = fieldOf(node);
        steps_.push_back({Operation::Begin, Operand::Field, field});
        return field.form.IsUsable();
    }
    if (node.kind == NodeKind::Literal) {
        const std::optional<uint64_t> number = WholeLiteral(node);
        steps_.push_back({Operation::Begin, Operand::Number, {}, number.value_or(0)});
        return number.has_value();
    }
    static constexpr std::pair<Opcode, Operation> kOperations[] = {
        {Opcode::AddOp, Operation::Add}, {Opcode::SubOp, Operation::Subtract}, {Opcode::MultOp, Operation::Multiply}};
    const auto operation = std::ranges::find(kOperations, node.code, &std::pair<Opcode, Operation>::first);
    if (node.kind != NodeKind::Function || node.operandCount != 2 || operation == std::end(kOperations)) return false;
    // The left result waits while the right side is worked out, so the right goes one deeper; this
    // bounds what Result puts into its array of kDeepest.
    if (!Add(node.operands[0], fieldOf, depth) || !Add(node.operands[1], fieldOf, depth + 1)) return false;
    Apply(operation->second);
    return true;
}

void Calculation::Apply(Operation operation) {
    Step& last = steps_.back();
    // For a * (b + 1) the steps become Begin a, Begin b, Add 1, Multiply Waiting: the Begin of the
    // 1 is turned into the Add, while the product finds an Add in last place and needs a step of
    // its own.
    if (last.operation == Operation::Begin && steps_.size() > 1) {
        last.operation = operation;  // the operand need not wait
    } else {
        steps_.push_back({operation, Operand::Waiting, {}});
    }
}

/// None when the result has a sign, is zero where it could have one, or has too many digits.
DigitNumber Calculation::Combine(Operation operation, DigitNumber a, DigitNumber b) {
    if (operation == Operation::Multiply) {
        if (__builtin_mul_overflow(a.value, b.value, &a.value)) return kNoNumber;
        // 1.5 * 0.25 is 15 * 25 = 375 with scale 1 + 2, so 0.375.
        return {a.value, a.scale + b.scale};
    }
    // Both sides need the same scale: 3.50 + 1 is 350 + 100 with scale 2.
    for (; a.scale < b.scale; ++a.scale)
        if (__builtin_mul_overflow(a.value, uint64_t{10}, &a.value)) return kNoNumber;
    for (; b.scale < a.scale; ++b.scale)
        if (__builtin_mul_overflow(b.value, uint64_t{10}, &b.value)) return kNoNumber;
    if (operation == Operation::Subtract)
        return a.value > b.value ? DigitNumber{a.value - b.value, a.scale} : kNoNumber;
    return __builtin_add_overflow(a.value, b.value, &a.value) ? kNoNumber : a;
}

DigitNumber Calculation::Result(const std::string_view* fields) const {
    DigitNumber number = kNoNumber;
    std::array<DigitNumber, kDeepest> waiting;
    size_t count = 0;
    for (const Step& step : steps_) {
        DigitNumber operand = step.operand == Operand::Field ? step.field.form.Read(fields[step.field.number])
                                                             : DigitNumber{step.number, 0};
        if (!operand) return kNoNumber;
        if (step.operation == Operation::Begin) {
            if (number) waiting[count++] = number;
            number = operand;
            continue;
        }
        // The running number is the right operand and the last one put aside the left; a
        // difference depends on that order.
        if (step.operand == Operand::Waiting) operand = std::exchange(number, waiting[--count]);
        number = Combine(step.operation, number, operand);
        if (!number) return kNoNumber;
    }
    return number;
}

}  // namespace weft::engine
