// Whether the value of a rule fits the object that it fills, and each operand the place where it stands.

#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "design/compiler/model/object_references.h"
#include "design/mapcheck/operand_types.h"
#include "design/mapcheck/rule_text.h"
#include "formats/rule_code.h"

namespace weft::mapcheck {

/// A rule while it is checked. `report` gets findings without their map, object and rule.
struct CheckedRule {
    compiler::Compilation& compilation;
    compiler::RuleObject target;  ///< its node is that of the rule's object
    const std::u16string& map;
    const std::u16string& object;
    const std::u16string& rule;
    const RuleText& text;
    const std::function<void(Finding)>& report;
    /// The type of a called map's output; null for a map that is not there.
    const std::function<std::optional<TypeId>(const std::u16string& map)>& outputOf;
    uint16_t runtime = 0;  ///< ApplianceRuntime
    /// Whether a called map has a value when it gets nothing for these of its cards, from 0. Null where nobody knows.
    const std::function<bool(const std::u16string& map, const std::vector<size_t>& missing)>* givesWithout = nullptr;
};

/// A call of a map as a rule has it.
struct MapCall {
    std::u16string map;
    Passage passage;
    struct Argument {
        ObjectDescriptor type;
        std::u16string text;
        Passage passage;
        bool isUnknown = false;  ///< a reference that denotes nothing
    };
    std::vector<Argument> arguments;
};

class RuleTypes {
  public:
    explicit RuleTypes(const CheckedRule& rule) : rule_(rule), c_(rule.compilation) {}

    /// Reports what does not fit. Without an object any value does.
    void Check(bool hasObject);
    /// What the checked rule calls, each call before those among its arguments.
    const std::vector<MapCall>& Calls() const { return calls_; }

  private:
    struct Operands {
        uint8_t kind = ObjectDescriptor::kNoKind;  ///< of the items among them
        bool isSound = true;
    };

    /// The arguments of a call whose record the reader has passed; the reader goes behind them.
    std::vector<MapCall::Argument> ReadArguments(RuleReader& call);
    /// False when the next operand does not fit; what is wrong inside it is reported.
    bool CheckOperand(RuleReader& in, const ObjectDescriptor& expected);
    bool CheckFunction(RuleReader& in, const RuleRecord& record, const ObjectDescriptor& expected);
    /// Groups are sorted by their texts, which is another order where a date or a number decides.
    void CheckOrder(const RuleRecord& function, const ObjectDescriptor& sorted);
    /// "Contains no errors" also holds for pieces of data that are no object at all.
    void CheckPieces(RuleReader call);
    /// Data in SQL are values only where it says so.
    void CheckStatement(const RuleRecord& function, const std::vector<RuleReader>& arguments);
    /// Lists of texts and numbers hold no dates.
    void CheckMember(const RuleRecord& wanted, const ObjectDescriptor& type);
    /// Two dates are subtracted by their digits.
    void CheckDifference(RuleReader operands);
    /// What a function does with its arguments, though their kinds fit.
    void CheckUse(const RuleRecord& function, const std::vector<RuleReader>& arguments);
    bool AreAlike(const ObjectDescriptor& a, const ObjectDescriptor& b) const;
    /// The operands of an operator have to go together, and with it.
    Operands CheckOperator(RuleReader& in, uint16_t code);
    void CheckOperatorOperand(RuleReader& in, uint16_t code, Operands& before);
    enum class Verdict : uint8_t {
        Fits,
        WrongKind,   ///< no operand of this operator
        BinaryDate,  ///< nor is this, though other dates are
        Mixed,       ///< of another kind than those before it
    };
    /// How an operand goes with its operator alone.
    static Verdict Judge(const RuleRecord& operand, const ObjectDescriptor& type, uint16_t code);
    std::u16string WhyWrong(const RuleRecord& operand, const ObjectDescriptor& type, uint16_t code,
                            Verdict verdict) const;
    std::u16string WhyMixed(const RuleRecord& operand, const ObjectDescriptor& type, uint16_t code,
                            const ObjectDescriptor& first) const;

    /// The type of the next operand.
    ObjectDescriptor Infer(RuleReader in) const;
    ObjectDescriptor ResultOf(int32_t valueKind, const std::vector<RuleReader>& arguments) const;
    std::optional<ObjectDescriptor> Resolve(const RuleRecord& reference) const;
    std::optional<ObjectDescriptor> MapOutput(const RuleRecord& call) const;
    std::u16string OperandText(const RuleRecord& record) const;
    Passage PassageOf(const RuleRecord& record) const;

    void CheckSize(const ObjectDescriptor& output);
    /// The values are those of the message behind its map and object.
    template <class... Values>
    void Warn(Message message, const RuleRecord& about, std::u16string reason, const Values&... values);
    void ReportNoFunction(const RuleRecord& function);
    void ReportArgument(const std::u16string& function, unsigned index, const RuleReader& argument,
                        std::u16string reason);
    void ReportMisfit(const ObjectDescriptor& expected);
    std::u16string Remedy(const RuleRecord& operand, const ObjectDescriptor& given,
                          const ObjectDescriptor& wanted) const;

    const CheckedRule& rule_;
    compiler::Compilation& c_;
    std::vector<MapCall> calls_;
};

/// A reference as people write it, innermost name first.
std::u16string ReferenceText(const std::vector<compiler::PathPart>& path);

}  // namespace weft::mapcheck
