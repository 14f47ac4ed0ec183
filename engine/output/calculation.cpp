#include "engine/output/calculation.h"

#include <algorithm>
#include <bit>

#include "engine/types/output_types.h"

namespace weft::engine {

// ------------------------------------------------------------------------------------------------------------ operands

DigitForm::DigitForm(const TypeForm& form) : point_(form.number ? form.plainPoint : '\0') {
    if (!IsUsable()) return;
    constexpr uint8_t kMostOfShort = kWordSize - 2;
    const DigitLimits& digits = form.number->digits;
    const bool isFixed = form.number->style.decimal.given && digits.minFraction == digits.maxFraction;
    if (!isFixed || digits.minFraction > kMostOfShort) return;
    fraction_ = digits.minFraction;
    if (fraction_ != 0) least_ = fraction_ + 2;
}

bool DigitForm::ReadAny(std::string_view text, DigitNumber& number) const {
    const size_t whole = std::min(text.find(point_), text.size());
    const size_t fraction = whole == text.size() ? 0 : text.size() - whole - 1;
    if (whole == 0 || whole > kWordSize || fraction > kWordSize) return false;
    const auto read = [](const char* digits, size_t count, uint64_t& value) {
        return ReadWord(EightBytes(digits) << (64 - 8 * count), count, value);
    };
    if (!read(text.data(), whole, number.value)) return false;
    if (fraction != 0) {
        uint64_t behind;
        if (!read(text.data() + whole + 1, fraction, behind)) return false;
        number.value = number.value * kWordPowers[fraction] + behind;
    }
    number.scale = static_cast<int>(fraction);
    return true;
}

// ---------------------------------------------------------------------------------------------------------- operations

void Calculation::Apply(Operation operation) {
    Step& last = steps_.back();
    if (last.operation == Operation::Begin && steps_.size() > 1) {
        last.operation = operation;  // the operand need not wait
    } else {
        steps_.push_back({operation, Operand::Waiting});
    }
}

/// False when the result has a sign, is zero where it could have one, or has too many digits.
bool Calculation::Combine(Operation operation, DigitNumber& number, DigitNumber other) {
    if (operation == Operation::Multiply) {
        number.scale += other.scale;
        return !__builtin_mul_overflow(number.value, other.value, &number.value);
    }
    for (; number.scale < other.scale; ++number.scale)
        if (__builtin_mul_overflow(number.value, uint64_t{10}, &number.value)) return false;
    for (; other.scale < number.scale; ++other.scale)
        if (__builtin_mul_overflow(other.value, uint64_t{10}, &other.value)) return false;
    if (operation == Operation::Add) return !__builtin_add_overflow(number.value, other.value, &number.value);
    if (number.value <= other.value) return false;
    number.value -= other.value;
    return true;
}

char* Calculation::Write(const std::string_view* fields, char* out) const {
    DigitNumber waiting[kDeepest + 1];
    DigitNumber* next = waiting;
    DigitNumber number = {0, 0};
    for (const Step& step : steps_) {
        DigitNumber operand = {step.number, 0};
        if (step.operand == Operand::Field && !step.form.Read(fields[step.field], operand)) return nullptr;
        if (step.operation == Operation::Begin) {
            *next++ = number;
            number = operand;
            continue;
        }
        if (step.operand == Operand::Waiting) {
            operand = number;
            number = *--next;
        }
        if (!Combine(step.operation, number, operand)) return nullptr;
    }

    auto [value, scale] = number;
    if (value >= kWordPowers[18]) return nullptr;
    while (scale > minFraction_ && value % 10 == 0) {
        value /= 10;
        --scale;
    }
    if (scale > maxFraction_) return nullptr;  // to be rounded
    for (; scale < minFraction_; ++scale) value *= 10;
    const int digits = std::max(CountDigits(value), scale + 1);
    if (digits > maxDigits_ || digits - scale > maxWhole_ || (scale == 0 && needsPoint_)) return nullptr;
    return digits <= 8 ? WriteShort(value, scale, digits, out) : WriteLong(value, scale, digits, out);
}

// -------------------------------------------------------------------------------------------------------------- result

Calculation::Calculation(const OutputType& target) {
    const NumberFormat& format = target.item->form.number;
    const NumberStyle& style = format.style;
    const bool isPlain = format.form == NumberFormat::Form::Text && target.input->set->plainAscii &&
                         format.padding.text.empty() && format.maxLength == 0 && style.zeroText.empty() &&
                         !style.thousands.given && style.impliedPlaces == 0 && style.decimal.type == 0 &&
                         format.digits.minInteger <= 1 && (!style.decimal.given || style.decimal.text.size() == 1) &&
                         format.digits.minAll <= format.digits.minFraction + 1 && format.digits.minFraction <= 18;
    if (!isPlain) return;
    for (const NumberStyle::Signs* signs : {&style.leading, &style.trailing})
        for (const NumberStyle::Sign& sign : *signs)
            if (sign.required && !sign.text.empty()) return;
    if (style.decimal.given) {
        point_ = style.decimal.text[0];
        minFraction_ = format.digits.minFraction;
        maxFraction_ = format.digits.maxFraction != 0 ? format.digits.maxFraction : uint8_t{18};
        needsPoint_ = style.decimal.required;
    }
    maxWhole_ = format.digits.maxInteger != 0 ? format.digits.maxInteger : uint8_t{18};
    maxDigits_ = format.digits.maxAll != 0 ? std::min<uint8_t>(format.digits.maxAll, 18) : uint8_t{18};
}

/// At most eight digits, without a loop, as no two numbers are alike.
char* Calculation::WriteShort(uint64_t value, int scale, int digits, char* out) const {
    const uint64_t word = EightDigits(value);
    const uint64_t all = word >> (64 - 8 * digits);
    std::memcpy(out, &all, sizeof all);
    if (scale == 0) return out + digits;
    const uint64_t fraction = word >> (64 - 8 * scale);
    if (!needsPoint_ && fraction == kZeroDigits >> (64 - 8 * scale)) return nullptr;  // no point then
    const uint64_t behind = fraction << 8 | static_cast<uint8_t>(point_);
    std::memcpy(out + digits - scale, &behind, sizeof behind);
    return out + digits + 1;
}

char* Calculation::WriteLong(uint64_t value, int scale, int digits, char* out) const {
    if (scale != 0 && !needsPoint_ && value % kWordPowers[scale] == 0) return nullptr;
    char* const end = out + digits + (scale != 0);
    for (char* at = end; digits > 0; --digits, value /= 10) {
        *--at = static_cast<char>('0' + value % 10);
        if (--scale == 0) *--at = point_;
    }
    return end;
}

}  // namespace weft::engine
