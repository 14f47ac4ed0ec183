// Sums, differences and products of a row's fields and whole numbers, with machine words. What is not as usual (a sign,
// too many digits) is left to the rule itself: see engine/output/field_program.h.
//
//     Calculation total;                        // Quantity * (Price + 1)
//     if (total.Plan(expression, fieldOf)) ...
//     DigitNumber number = total.Result(fields);

#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/rules/plan.h"
#include "engine/values/word_digits.h"

namespace weft::engine {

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

/// A whole number that a rule names, from 0 on.
std::optional<uint64_t> WholeLiteral(const RuleNode& node);

class Calculation {
  public:
    struct Field {
        uint16_t number = 0;
        DigitForm form;
    };
    /// The field that a reference names; without a usable form when there is none.
    using FieldOf = std::function<Field(const RuleNode& reference)>;

    /// False for an expression with anything else in it.
    bool Plan(const RuleNode& expression, const FieldOf& fieldOf) { return Add(expression, fieldOf, 1); }
    /// Whether it gives a field as it is.
    bool IsCopy() const { return steps_.size() == 1 && steps_[0].operand == Operand::Field; }

    /// None when the rule has to be asked. 64 bytes behind a field may be read.
    DigitNumber Result(const std::string_view* fields) const;

    static constexpr size_t kDeepest = 8;  ///< values that wait for their operation

  private:
    enum class Operation : uint8_t { Begin, Add, Subtract, Multiply };
    enum class Operand : uint8_t { Field, Number, Waiting };
    struct Step {
        Operation operation;
        Operand operand;
        Field field;
        uint64_t number = 0;
    };

    bool Add(const RuleNode& node, const FieldOf& fieldOf, size_t depth);
    void Apply(Operation operation);
    static DigitNumber Combine(Operation operation, DigitNumber a, DigitNumber b);

    std::vector<Step> steps_;  // in the order of the operands, of which an operation takes the last two
};

}  // namespace weft::engine
