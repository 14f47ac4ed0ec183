// Rows: records of plain items whose fields can be cut out of their data at any time, and the maps that make rows of
// rows. Most of what most maps do is calling such a map for every record of a card.
//
// A map makes rows when its output is a group of items, each given by a rule that computes with fields of the rows that
// the map is called with, and with nothing else. Its rules need no objects then, so nobody has to look for any: where
// each field stands is known from the types. CardBuilder::BuildRow (rows.cpp) runs these maps; whatever is not as it
// should be in a row it leaves to the general way, which gives the same where both can go.
//
// Where every rule sees the records of a type as rows only, their items are not even recorded.

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/input/input_plan.h"
#include "engine/rules/frame.h"
#include "engine/rules/plan.h"

namespace weft::engine {

class OutputPlan;
struct OutputPart;
struct OutputType;

/// How the data of a row are cut into fields.
class RowForm {
  public:
    RowForm() = default;
    explicit RowForm(const InputGroup& group);

    /// Whether the type's objects can be rows at all.
    static bool Has(const InputType& type);

    size_t FieldCount() const { return group_->components.size(); }
    /// One for each component; empty where it has no data.
    void Cut(std::string_view data, std::string_view* fields) const;

  private:
    const InputGroup* group_ = nullptr;
    char delimiter_ = 0;
};

/// What a map that makes rows is called with.
struct RowArgument {
    uint16_t type = 0;
    bool isRow = false;  ///< else an item or a computed value, which rules take as it is
    RowForm form;
    uint16_t firstField = 0;  ///< among the fields of all arguments
};

struct RowItem {
    const OutputType* type = nullptr;
    const Rule* rule = nullptr;          ///< null when nothing fills the item
    std::vector<uint16_t> fields;        ///< by the rule's steps: see RowFields
    uint16_t copied = RowFields::kNone;  ///< the rule is just this field, whose text may be written as it is
    bool isRequired = false;
    bool staysEmpty = false;  ///< its delimiter stays when it is missing and something follows
};

struct RowMap {
    const OutputType* type = nullptr;  ///< of the rows that it makes
    std::vector<RowArgument> arguments;
    std::vector<RowItem> items;
    size_t fieldCount = 0;
};

class RowPlan {
  public:
    RowPlan(const LoadedMap& map, const OutputPlan& output);

    /// Null for a map that does anything else.
    const RowMap* Find(uint16_t map) const { return maps_[map].type ? &maps_[map] : nullptr; }
    /// Whether objects of the type can be rows.
    bool IsRow(uint16_t type) const { return uses_[type] != Use::Objects; }
    /// ... and nobody asks for their parts then.
    bool IsRowOnly(uint16_t type) const { return uses_[type] == Use::RowsOnly; }

  private:
    enum class Use : uint8_t { Objects, Rows, RowsOnly };

    std::vector<RowMap> maps_;
    std::vector<Use> uses_;  // by type
};

}  // namespace weft::engine
