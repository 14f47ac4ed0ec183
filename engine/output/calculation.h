// Sums, differences and products of a row's fields and whole numbers, with machine words. What is not as usual (a sign,
// too many digits, a result that has to be rounded) is left to the rule itself: see field_program.h.
//
//     Calculation total(target);            // Quantity * (Price + 1)
//     total.AddField(quantity, form);
//     total.AddField(price, form);
//     total.AddNumber(1);
//     total.Apply(Calculation::Operation::Add);
//     total.Apply(Calculation::Operation::Multiply);

#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/rules/plan.h"
#include "engine/values/word_digits.h"

namespace weft::engine {

struct OutputType;

/// A number of digits, with a point between them or none.
struct DigitNumber {
    uint64_t value;
    int scale;  ///< digits behind the point; below 0 when there is no number

    explicit operator bool() const { return scale >= 0; }
};
inline constexpr DigitNumber kNoNumber = {0, -1};

/// How a field's numbers look.
class DigitForm {
  public:
    DigitForm() = default;
    explicit DigitForm(const TypeForm& form);

    /// Whether digits always mean the same in such a field.
    bool IsUsable() const { return point_ != 0; }
    /// None when the text is anything but digits, or has more than eight before the point or behind it.
    DigitNumber Read(std::string_view text) const {
        const bool isShort = text.size() - least_ <= kWordSize - least_;
        const DigitNumber number = isShort ? ReadShort(text) : kNoNumber;
        return number ? number : ReadAny(text);
    }

  private:
    static constexpr size_t kWordSize = 8;

    /// With the usual digits behind the point, all in one machine word.
    DigitNumber ReadShort(std::string_view text) const {
        uint64_t word = EightBytes(text.data()) << (64 - 8 * text.size()), value;
        size_t digits = text.size();
        if (fraction_ != 0) {
            const int behind = 8 * fraction_;
            const uint64_t before = ~uint64_t{0} >> (behind + 8);
            if (static_cast<char>(word >> (56 - behind)) != point_) return kNoNumber;
            word = (word & ~(before << 8)) | (word & before) << 8;
            --digits;
        }
        return ReadWord(word, digits, value) ? DigitNumber{value, fraction_} : kNoNumber;
    }
    DigitNumber ReadAny(std::string_view text) const;

    char point_ = 0;
    uint8_t fraction_ = 0;  // digits behind the point that most numbers have
    uint8_t least_ = 1;     // bytes of such a text
};

class Calculation {
  public:
    enum class Operation : uint8_t { Begin, Add, Subtract, Multiply };

    Calculation() = default;
    explicit Calculation(const OutputType& target);

    /// Whether it can write what the target's type wants.
    bool IsUsable() const { return maxDigits_ != 0; }

    // In the order of the operands, of which an operation takes the last two.
    void AddField(uint16_t field, const DigitForm& form) {
        steps_.push_back({Operation::Begin, Operand::Field, field, form});
    }
    void AddNumber(uint64_t number) { steps_.push_back({Operation::Begin, Operand::Number, 0, {}, number}); }
    void Apply(Operation operation);
    /// Whether it only writes a field in another form.
    bool IsCopy() const { return steps_.size() == 1 && steps_[0].operand == Operand::Field; }

    /// The end of what was written; null when the rule has to be asked.
    char* Write(const std::string_view* fields, char* out) const;

    static constexpr size_t kDeepest = 8;  ///< values that wait for their operation

  private:
    enum class Operand : uint8_t { Field, Number, Waiting };
    struct Step {
        Operation operation;
        Operand operand;
        uint16_t field = 0;
        DigitForm form;
        uint64_t number = 0;
    };

    static DigitNumber Combine(Operation operation, DigitNumber a, DigitNumber b);
    char* WriteShort(uint64_t value, int scale, int digits, char* out) const;
    char* WriteLong(uint64_t value, int scale, int digits, char* out) const;

    char point_ = 0;
    bool needsPoint_ = false;
    uint8_t minFraction_ = 0, maxFraction_ = 0, maxDigits_ = 0, maxWhole_ = 0;
    std::vector<Step> steps_;
};

}  // namespace weft::engine
