// Rows: records of plain items whose fields can be cut out of their data at any time, and the maps that make rows of
// rows. Most of what most maps do is calling such a map for every record of a card.
//
// A map makes rows when its output is a group of items, each given by a rule that computes with fields of the rows that
// the map is called with, and with nothing else. Its rules need no objects then, so nobody has to look for any: where
// each field stands is known from the types. RowWriter runs these maps; whatever is not as it should be in a row it
// leaves to the general way, which gives the same where both can go. Some of the items may search or count (LOOKUP,
// SUM): only their rules go through objects.
//
// A rule that copies rows, as "=Order:OrdersIn" does, is such a map too: one that gives every item the row's own field.
//
// Where every rule sees the records of a type as rows only, their items are not even recorded.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/output/field_program.h"
#include "engine/rules/frame.h"
#include "engine/rules/plan.h"
#include "engine/types/input_plan.h"
#include "engine/types/row_form.h"

namespace weft::engine {

class OutputPlan;
struct OutputPart;
struct OutputType;

/// What a map that makes rows is called with.
struct RowArgument {
    TypeId type{};
    enum class Kind : uint8_t {
        Other,  ///< a computed value perhaps, which rules take as it is
        Row,    ///< fields are cut out of its data
        Parts,  ///< a group of items, one of each, which are objects just before it
        Item,   ///< the only field
    };
    Kind kind = Kind::Other;
    RowForm form;                       ///< of Row
    const InputGroup* group = nullptr;  ///< of Parts

    bool IsRow() const { return kind == Kind::Row; }
    uint16_t firstField = 0;  ///< among the fields of all arguments
    uint16_t fieldCount = 0;  ///< of Row, up to the last one that a rule names
    /// Of a Row whose texts may stand in quotes: its fields as they stand come first, then the value of each. These are
    /// the ones whose value a rule wants.
    std::vector<uint16_t> values;
    size_t FieldsIn() const { return (form.IsQuoted() ? 2 : 1) * form.FieldCount(); }
};

/// An item's rule that is nothing but a search in the rows of another argument, by a field of these:
/// LOOKUP(Name:Client:Clients, Id:Client:Clients = Buyer:Order).
struct RowLookup {
    const RuleNode* call = nullptr;  ///< null when the rule is anything else
    uint16_t card = 0;               ///< the argument in which the rows lie
    uint16_t wanted = 0;             ///< the field that their keys are compared with,
    TypeId wantedType{}, keyType{};  ///< and the types of both
    FieldProgram program;            ///< for what was found, as its only field
};

struct RowItem {
    const OutputType* type = nullptr;
    const Rule* rule = nullptr;    ///< null when nothing fills the item
    bool searches = false;         ///< the rule goes through objects: it sees the call as all rules do
    std::vector<uint16_t> fields;  ///< by the rule's steps: see RowFields
    FieldProgram program;
    DigitWriter number;  ///< for what a rule that searches has calculated
    RowLookup lookup;
    bool isRequired = false;
    bool staysEmpty = false;  ///< its delimiter stays when it is missing and something follows
    bool mayMiss = false;     ///< no more than that is to do when it is missing
    enum class Quotes : uint8_t {
        None,
        Copied,  ///< as they stand, if there are any: nothing but a text that may have some
        Added,   ///< around what the rule gives
    };
    Quotes quotes = Quotes::None;
    uint16_t copied = 0;          ///< the field of Copied
    bool staysWhenEmpty = false;  ///< of Copied and Added: the place is there, too, when it is empty

    /// Bytes that the value of the rule may take in a row that is written where it goes.
    size_t Room() const { return program.IsUsable() || quotes == Quotes::Copied ? FieldProgram::kRoom : 256; }
    /// Whether that is certain without asking the rule.
    bool IsMissing(const std::string_view* fields) const { return mayMiss && (!rule || program.IsMissing(fields)); }
};

struct RowMap {
    const OutputType* type = nullptr;  ///< of the rows that it makes
    size_t number = 0;                 ///< among all of the plan
    std::vector<RowArgument> arguments;
    std::vector<RowItem> items;
    size_t fieldCount = 0;
    size_t fixedRoom = 0;          ///< bytes that a row may take beside its fields
    size_t writtenFields = 0;      ///< how many of these it holds at most
    bool isInPlace = false;        ///< a row can be written where it goes, one item after the other
    bool needsFieldsOnly = false;  ///< no rule looks at a whole row
    bool hasPrograms = false;      ///< for all items
    bool hasQuotes = false;        ///< some items may stand in these:
    char quote = 0;
    /// Of one that gets rows with quotes: what makes the same of those that are no rows but objects with all in them.
    std::shared_ptr<const RowMap> forObjects;
};

class RowPlan {
  public:
    RowPlan(const LoadedMap& map, const OutputPlan& output);

    /// Null for a map that does anything else.
    const RowMap* Find(MapId map) const { return maps_[map].type ? &maps_[map] : nullptr; }
    /// What makes rows of `type` out of such of the type `copied`. Null when no rule does, or not all that they hold is
    /// plain.
    const RowMap* FindCopy(TypeId copied, TypeId type) const;
    /// What the rule of an object of `type` calls, or how it copies.
    const RowMap* Find(const Rule& rule, TypeId type) const;
    size_t Count() const { return count_; }
    /// Of input cards, by type.
    const ById<TypeId, RowUse>& Uses() const { return uses_; }

  private:
    struct Copy {
        std::vector<Rule> rules;  ///< of the items
        RowMap map;
    };

    ById<MapId, RowMap> maps_;
    std::map<std::pair<TypeId, TypeId>, std::unique_ptr<const Copy>> copies_;  ///< by both types
    size_t count_ = 0;
    ById<TypeId, RowUse> uses_;
};

}  // namespace weft::engine
