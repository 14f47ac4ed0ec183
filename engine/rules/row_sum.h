// SUM over a calculation with fields of rows, such as SUM(Quantity:Line:Basket * Price:Line:Basket): the numbers are
// cut out of the rows' data and added up as machine words. A row where that cannot be done is left to the rule itself.

#pragma once

#include <array>
#include <optional>

#include "engine/rules/calculation.h"
#include "engine/rules/plan.h"

namespace weft::engine {

class RuleFrame;

struct RowSum {
    uint16_t step = 0;  ///< goes through the rows
    TypeId row{};       ///< their type
    RowForm form;
    size_t fieldCount = 0;  ///< up to the last one that is needed
    Calculation calculation;
};

/// Null when the operand of a SUM is anything else.
std::optional<RowSum> PlanRowSum(const Rule& rule, const RuleNode& call, const ById<TypeId, TypeForm>& forms);

/// A sum whose numbers are added up as machine words where they can be.
class WordSum {
  public:
    void Add(const Decimal& number) {
        rest_ = isEmpty_ ? number : weft::Add(rest_, number);
        isEmpty_ = false;
    }
    /// False when its scale is unusual.
    bool Add(DigitNumber number) {
        if (static_cast<size_t>(number.scale) >= byScale_.size()) return false;
        byScale_[static_cast<size_t>(number.scale)] += number.value;
        isEmpty_ = false;
        return true;
    }
    bool IsEmpty() const { return isEmpty_; }
    Decimal Total() const;

  private:
    bool isEmpty_ = true;
    Decimal rest_;
    std::array<unsigned __int128, 20> byScale_{};  // digits behind the point; 2^32 words at most
};

/// Adds all rows up. False when the series has to be gone through as any other.
bool AddRows(RuleFrame& frame, const RuleNode& call, WordSum& sum);

/// Adds up what a function selects.
void AddMembers(RuleFrame& frame, const RuleNode& call, WordSum& sum);

}  // namespace weft::engine
