// Rule code: what the parser makes of a rule's text, what type trees and compiled maps keep, and what the engine runs.
//
// A rule is a sequence of records {opcode, length, data}, both numbers 16 bits, low byte first. The operands of an
// operation are the records behind it (opcodes.h tells how many), so a reader goes through the code like this:
//
//   RuleReader reader(code);
//   while (auto record = reader.Next()) ...   // or reader.SkipExpression() past what is not evaluated
//   if (reader.Damaged()) ...
//
// The same opcodes stand in three forms of code that differ in their data, see RuleForm.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "formats/charsets.h"
#include "formats/opcodes.h"
#include "formats/record_ids.h"
#include "host/bytes.h"

namespace weft {

enum class RuleForm : uint8_t {
    /// From the parser: names, numbers and literals are UTF-16 texts with their terminator. A Type record covers the
    /// records of one path, the outermost part first.
    Parsed,
    /// Component rules in type trees: a path is one TypeName record with the numbers of its types (ObjectStep), numbers
    /// are UTF-8 texts, literals still UTF-16.
    Tree,
    /// Compiled maps: as in trees, but types are numbered as in the map, the paths of map rules begin with a card, and
    /// literals are in the character set of their data (StringLiteral, SeriesMember).
    Compiled,
};

struct RuleRecord {
    uint16_t code = 0;  ///< an Opcode, unless the code is damaged
    ByteView data;      ///< of StartOfRule and Type records: the records that they cover

    bool Is(Opcode opcode) const { return code == static_cast<uint16_t>(opcode); }
};

/// Walks through rule code and never leaves it.
class RuleReader {
  public:
    explicit RuleReader(ByteView code) : code_(code) {}

    bool AtEnd() const { return position_ == code_.size(); }
    /// The code ended inside a record or an expression.
    bool Damaged() const { return damaged_; }

    size_t Position() const { return position_; }
    /// To a position that the reader gave before.
    void Seek(size_t position) { position_ = position < code_.size() ? position : code_.size(); }

    std::optional<RuleRecord> Peek() const {
        const size_t left = code_.size() - position_;
        if (left < kHeadSize) return std::nullopt;
        const uint8_t* head = code_.data() + position_;
        const size_t length = LoadLe16(head + 2);
        if (left - kHeadSize < length) return std::nullopt;
        return RuleRecord{LoadLe16(head), code_.subspan(position_ + kHeadSize, length)};
    }

    /// Null at the end, and for a record that does not lie wholly inside the code.
    std::optional<RuleRecord> Next() {
        std::optional<RuleRecord> record = Peek();
        if (record) {
            position_ += kHeadSize + record->data.size();
        } else if (!AtEnd()) {
            damaged_ = true;
        }
        return record;
    }

    /// Steps over one record and all its operands, map calls with their arguments included. False when the code ends
    /// before they do.
    bool SkipExpression();

    static constexpr size_t kHeadSize = 4;

  private:
    ByteView code_;
    size_t position_ = 0;
    bool damaged_ = false;
};

// ------------------------------------------------------------------------------------------------------ whole rules

struct RuleBody {
    /// The code was under a StartOfRule record, as the parser and trees have every rule. In a compiled map only
    /// component rules have one.
    bool framed = false;
    ByteView code;
};

/// Null when StartOfRule claims more than there is.
std::optional<RuleBody> OpenRule(ByteView code);

/// The value that a parsed map rule assigns: its body without the "$ =" in front. "= REFORMAT(x)" has none.
ByteView MapRuleValue(ByteView parsedBody);

/// Code as lines of text, operands indented below their operation. Damaged code ends with a line that says so.
std::string DumpRule(ByteView code, RuleForm form);

/// Compiled rule code from little-endian to big-endian, in its place. The texts of its records stay as they are. False
/// when the code is damaged; what lies before the fault is reversed then.
bool ReverseRuleCode(std::span<uint8_t> code);

// ------------------------------------------------------------------------------------------------ data of the records

/// The text without its terminator.
std::u16string WideRuleText(ByteView data);
std::string_view NarrowRuleText(ByteView data);

/// Which objects of a series a step names.
enum class Pick : uint8_t { Every, First, Last, Numbered };

/// One step of the path to an object, outermost first. In a map rule the first step is the card (its number among the
/// cards of all maps), and the types follow from the one below the card's own. In a compiled map, where no object has
/// the type 0, a 0 in front of a type means that it is looked for at every depth.
struct ObjectStep {
    uint16_t number = 0;
    Pick pick = Pick::Every;
    uint16_t occurrence = 0;  ///< with Pick::Numbered

    static ObjectStep To(TypeId type) { return {static_cast<uint16_t>(type)}; }
    // In compiled maps.
    static ObjectStep To(CardId card) { return {static_cast<uint16_t>(card)}; }
    CardId Card() const { return CardId{number}; }
    TypeId Type() const { return TypeId{number}; }
    void SetType(TypeId type) { number = static_cast<uint16_t>(type); }

    bool operator==(const ObjectStep&) const = default;
};

/// Null when the words are no path.
std::optional<std::vector<ObjectStep>> ReadObjectSteps(ByteView data);

/// COUNT($) and INDEX($) of a component rule are one DollarName record.
enum class ComponentQuestion : uint8_t { Count = 0, Index = 1 };

/// A text of a compiled rule, in coded segments.
struct StringLiteral {
    CharsetCode charset = 0;
    ByteView segments;  ///< without the ending zero
};
std::optional<StringLiteral> ReadStringLiteral(ByteView data);

/// One of {"a", "b", 3} in a compiled rule.
struct SeriesMember {
    bool isNumber = false;  ///< plain digits without a character set
    CharsetCode charset = 0;
    ByteView text;
};
std::optional<std::vector<SeriesMember>> ReadLiteralSeries(ByteView data);

// ----------------------------------------------------------------------------------------------------------- writing

/// Writes records one behind the other. What does not fit 16 bits makes Ok() false for good and Take() empty.
class RuleWriter {
  public:
    static constexpr size_t kMaxSize = 0xFFFF;  ///< of a whole rule

    void Add(Opcode opcode, ByteView data = {});
    void AddWords(Opcode opcode, std::span<const uint16_t> words);
    /// With its terminator.
    void AddText(Opcode opcode, std::u16string_view text);
    void AddText(Opcode opcode, std::string_view text);

    void AddObject(std::span<const ObjectStep> steps);
    void AddComponentQuestion(ComponentQuestion question);
    void AddString(const StringLiteral& literal);
    void AddSeries(std::span<const SeriesMember> members);

    /// A record that covers all records added until End is called with the result.
    size_t Begin(Opcode opcode);
    void End(size_t begun);

    bool Ok() const { return ok_; }
    size_t Size() const { return code_.size(); }
    std::optional<std::vector<uint8_t>> Take();

  private:
    std::vector<uint8_t> code_;
    bool ok_ = true;
};

}  // namespace weft
