// The rule of a row's item as a few plain steps, for the rules that most maps consist of: a field as it is or in upper
// case, texts put together, a date in another form, a calculation with digits. They compute with machine words and
// write straight into the row. What is not as usual (no value, a sign, too many digits, characters beyond ASCII) they
// leave to the rule itself, which gives the same where both can go.

#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/rules/frame.h"
#include "engine/rules/plan.h"
#include "engine/values/fixed_date.h"

namespace weft::engine {

struct OutputType;

class FieldProgram {
  public:
    /// Bytes that a field may take beside those of the texts that it is made of.
    static constexpr size_t kRoom = 48;

    FieldProgram() = default;
    /// `fields`: by the rule's steps, see RowFields.
    FieldProgram(const LoadedMap& map, const Rule& rule, const std::vector<uint16_t>& fields, const OutputType& target);

    bool IsUsable() const { return kind_ != Kind::None; }
    /// How many fields the result may hold, and how many bytes of the rule itself.
    size_t FieldCount() const { return std::max<size_t>(pieces_.size(), 1); }
    size_t LiteralSize() const { return literalSize_; }
    /// The end of what was written; null when the rule has to be asked.
    char* Write(const std::string_view* fields, char* out) const;

  private:
    enum class Kind : uint8_t { None, Copy, Upper, Lower, Joined, Date, Number };
    struct Step {
        enum class Code : uint8_t { Field, Add, Subtract, Multiply };
        Code code;
        char point = 0;
        uint16_t field = 0;
    };
    /// A field or a literal, whole or only its beginning or end.
    struct Piece {
        std::string_view literal;  // empty: the field
        uint16_t field = 0;
        uint32_t most = UINT32_MAX;
        bool isEnd = false;
    };
    static constexpr size_t kDeepest = 8;

    Kind PlanText(const LoadedMap& map, const Rule& rule, const std::vector<uint16_t>& fields,
                  const OutputType& target);
    Kind PlanDate(const LoadedMap& map, const Rule& rule, const std::vector<uint16_t>& fields,
                  const OutputType& target);
    Kind PlanNumber(const LoadedMap& map, const Rule& rule, const std::vector<uint16_t>& fields,
                    const OutputType& target);
    bool AddSteps(const LoadedMap& map, const Rule& rule, const RuleNode& node, const std::vector<uint16_t>& fields,
                  size_t depth);
    bool AddPieces(const LoadedMap& map, const Rule& rule, const RuleNode& node, const std::vector<uint16_t>& fields);
    char* WriteJoined(const std::string_view* fields, char* out) const;
    char* WriteNumber(const std::string_view* fields, char* out) const;

    Kind kind_ = Kind::None;
    char point_ = 0;
    bool needsPoint_ = false;
    uint8_t minFraction_ = 0, maxFraction_ = 0, maxDigits_ = 0;
    uint16_t field_ = 0;
    uint32_t most_ = UINT32_MAX;  // bytes of a text
    const FixedDate *from_ = nullptr, *to_ = nullptr;
    std::vector<Step> steps_;
    std::vector<Piece> pieces_;
    size_t literalSize_ = 0;
};

}  // namespace weft::engine
