// The rule of a row's item as a few plain steps, for the rules that most maps consist of: a field as it is or in upper
// case, texts cut and put together, a date in another form, a calculation with digits, one of two such by a plain
// comparison. They compute with machine words and write straight into the row. What is not as usual (no value, a sign,
// too many digits, characters beyond ASCII) they leave to the rule itself, which gives the same where both can go.

#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <vector>

#include "engine/output/digit_writer.h"
#include "engine/rules/calculation.h"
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
    /// For a part of the rule.
    FieldProgram(const LoadedMap& map, const Rule& rule, const RuleNode& part, const std::vector<uint16_t>& fields,
                 const OutputType& target);

    bool IsUsable() const { return kind_ != Kind::None; }
    /// How many fields the result may hold, and how many bytes of the rule itself.
    size_t FieldCount() const { return fieldCount_; }
    size_t LiteralSize() const { return literalSize_; }
    /// Whether there is no value because there is none for the only field that the rule names.
    bool IsMissing(const std::string_view* fields) const {
        return onlyField_ != RowFields::kNone && fields[onlyField_].empty();
    }
    /// The end of what was written; null when the rule has to be asked.
    char* Write(const std::string_view* fields, char* out) const {
        return kind_ == Kind::Copy ? Copy(fields[field_], out) : Make(fields, out);
    }

  private:
    enum class Kind : uint8_t { None, Copy, Upper, Lower, Joined, Date, Number, Chosen };
    /// A field or a literal, whole or only a part of it.
    struct Piece {
        enum class Cut : uint8_t { None, Beginning, End, SpacesInFront, SpacesBehind };
        std::string_view literal;  // empty: the field
        uint16_t field = 0;
        Cut cut = Cut::None;
        uint32_t most = 0;  // of a beginning or end
    };
    /// A field beside a whole number or a text.
    struct Test {
        Opcode code = Opcode::None;
        uint16_t field = 0;
        DigitForm form;  // of numbers
        uint64_t number = 0;
        std::string_view text;
    };
    enum class Answer : uint8_t { No, Yes, Unknown };
    static constexpr size_t kDeepest = Calculation::kDeepest;
    static constexpr size_t kShort = 16;  // bytes that are copied in one step

    /// What a program is made for.
    struct Source {
        const LoadedMap& map;
        const Rule& rule;
        const std::vector<uint16_t>& fields;
        const OutputType& target;

        const TypeForm& FormOf(const RuleNode& reference) const {
            return map.rules->FormOf(rule.steps[reference.step].type);
        }
        /// RowFields::kNone when the node is none.
        uint16_t FieldOf(const RuleNode& node) const;
    };
    FieldProgram(const Source& source, const RuleNode& node, size_t depth);

    Kind PlanText(const Source& source, const RuleNode& node);
    Kind PlanDate(const Source& source, const RuleNode& node);
    Kind PlanChoice(const Source& source, const RuleNode& node, size_t depth);
    bool AddPieces(const Source& source, const RuleNode& node);
    bool PlanTest(const Source& source, const RuleNode& condition);
    Answer Ask(const std::string_view* fields) const;
    static std::string_view Part(const Piece& piece, std::string_view text);
    /// 64 bytes behind a field may be read, and kRoom behind the result written.
    char* Copy(std::string_view field, char* out) const {
        if (field.empty() || field.size() > most_) return nullptr;
        std::memcpy(out, field.data(), kShort);
        if (field.size() > kShort) std::memcpy(out + kShort, field.data() + kShort, field.size() - kShort);
        return out + field.size();
    }
    char* Make(const std::string_view* fields, char* out) const;
    char* WriteJoined(const std::string_view* fields, char* out) const;

    Kind kind_ = Kind::None;
    uint16_t field_ = 0;
    uint16_t onlyField_ = RowFields::kNone;
    uint32_t most_ = UINT32_MAX;  // bytes of a text
    const FixedDate *from_ = nullptr, *to_ = nullptr;
    Calculation calculation_;
    DigitWriter number_;
    std::vector<Piece> pieces_;
    Test test_;
    std::vector<FieldProgram> branches_;  // when the test holds, and when not
    size_t literalSize_ = 0, fieldCount_ = 1;
};

}  // namespace weft::engine
