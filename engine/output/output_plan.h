// The output cards of a map as the builder needs them, worked out once when the map is loaded.
//
// An item program says in which order a card's objects are built, how often each occurs and which rule fills it. Here
// it is a tree of parts, as deep as the rules look into the card's type. Everything else that a program tells, the
// syntax around the objects, follows from the types: what is written is what the validator reads.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/map/loaded_map.h"
#include "engine/output/row_plan.h"
#include "engine/output/slice_plan.h"
#include "engine/types/output_types.h"

namespace weft::engine {

/// What a program says about one component of a group, or about the card's own object.
struct OutputPart {
    enum class Kind : uint8_t {
        Nothing,  ///< no rule fills it
        Rule,
        Group,   ///< its parts are filled one by one
        Choice,  ///< among partitions: the first that its rule gives something for
    };
    /// Whether its rules do something outside of the map when they are evaluated.
    enum class CallsOut : uint8_t {
        No,
        InValue,
        InSelection,  ///< already to find out for which objects they have a value
    };
    static constexpr uint32_t kUnlimited = UINT32_MAX;

    Kind kind = Kind::Nothing;
    bool movesOn = false;      ///< the rule goes through several combinations
    bool keepsPlaces = false;  ///< the delimiters of missing occurrences stay when something follows
    bool isLast = false;       ///< nothing can follow in its group
    bool isTable = false;      ///< several that a record of fixed size always has: what is blank stays where it is
    CallsOut callsOut = CallsOut::No;
    TypeId type{};                  ///< none when the program does not tell
    uint16_t component = 0;         ///< its number in the group, from 1; 0 unknown
    uint32_t rule = 0;              ///< Pool::Rules
    int32_t number = 0;             ///< of the rule on its card, for debuggers; 0 when their lists leave it out
    uint32_t required = 0;          ///< occurrences that must be there
    uint32_t optional = 0;          ///< those that may follow
    uint32_t firstOccurrence = 1;   ///< 0: the one behind those that the part before has built
    uint32_t minimum = 0;           ///< it must be there, too, while there are fewer of the component
    uint32_t sharedDelimiters = 0;  ///< that stand for it when it is missing: it has the same delimiter as the group
    std::vector<OutputPart> parts;

    bool OccursOnce() const { return uint64_t{required} + optional <= 1; }
};

inline constexpr size_t kDeepestOutput = 255;  ///< levels have a byte in objects

/// Calls `visit` with the object or each part of it that a rule fills.
template <class Visit>
void ForEachRule(const OutputPart& object, const Visit& visit) {
    if (object.kind == OutputPart::Kind::Rule) visit(object);
    for (const OutputPart& part : object.parts) ForEachRule(part, visit);
}

/// Whether objects of the type can stand for the wanted one: it is that type, a partition of it, or has its name in
/// another type tree.
bool IsOfType(const LoadedMap& map, TypeId type, TypeId wanted);

class OutputPlan {
  public:
    explicit OutputPlan(const LoadedMap& map);

    const OutputType& Type(TypeId number) const { return types_.Type(number); }
    /// Whether rules ask for objects of the type in output cards.
    bool IsRecorded(TypeId type) const { return isRecorded_[type]; }
    /// Of an output card of any map, by its number in the card table. It occurs once.
    const OutputPart& Card(CardId card) const { return cards_[card]; }
    const RowPlan& Rows() const { return *rows_; }
    const SlicePlan& Slices() const { return *slices_; }
    /// Whether a release character can be needed anywhere.
    bool HasReleases() const { return types_.HasReleases(); }

  private:
    const OutputTypes& types_;
    ById<TypeId, bool> isRecorded_;
    ById<CardId, OutputPart> cards_;
    std::unique_ptr<const RowPlan> rows_;
    std::unique_ptr<const SlicePlan> slices_;
};

/// Reads the program of an output card. Throws MapLoadError when its instructions make no sense together.
OutputPart ReadProgram(const LoadedMap& map, CardId card);

}  // namespace weft::engine
