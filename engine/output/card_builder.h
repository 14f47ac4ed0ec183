// Builds the object of one output card, from the outside in: the rules of its program fill the parts. Private to this
// folder.
//
//     CardBuilder ─ ValueWriter ─ ObjectWriter ─ FieldWriter     rules, their values, objects with syntax, fields
//              └─── RowWriter ─────────┴───────── OutputText     the short way; what all of them write into

#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "engine/output/object_writer.h"
#include "engine/output/output_plan.h"
#include "engine/output/row_writer.h"
#include "engine/output/value_writer.h"
#include "engine/rules/rules.h"

namespace weft::engine {

class OutputState;

/// How far a part has come. What occurs again goes on where it was.
struct Course {
    std::optional<RuleWalk> walk;
    bool isAhead = false;  ///< the walk stands on a combination that was not used yet
    bool hasEnded = false;
    bool isPlace = false;  ///< what was built last is a place without data
    std::unique_ptr<Course[]> parts;

    void Restart() {
        walk.reset();
        isAhead = hasEnded = false;
        parts.reset();
    }
};

class CardBuilder {
  public:
    CardBuilder(Run& run, OutputState& state, Card& card, Recording recording);
    CardBuilder(const CardBuilder&) = delete;

    /// Builds the card's object as the program of its map says; the card is the map's output `output`, from 0. False
    /// when the rules give nothing: then nothing was written.
    bool Build(const OutputPart& root, Scope& scope, size_t output);
    /// A whole file that a rule gives to the card brings its byte order mark along.
    void TakeMark() { takesMark_ = true; }
    /// For a card whose rules gave nothing: the element of its document alone. False when that cannot stand so.
    bool BuildEmptyDocument(const OutputPart& root);

    /// Whether an object is not as its type wants it.
    bool HasInvalid() const { return objects_.HasInvalid(); }

  private:
    void Begin(Scope& scope);
    void BindOutput(Scope& scope, size_t output);
    void SetScope(Scope* scope) {
        scope_ = scope;
        objects_.SetMap(scope->map);
    }

    void BuildParts(const OutputPart& whole, OpenGroup& group, Course* courses);
    /// True when no place is left for more; so the next.
    bool BuildPart(const OutputPart& part, OpenGroup& group, Course& course);
    bool BuildAlternative(const OutputPart& part, OpenGroup& group, Course& course);
    bool BuildObject(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence, bool isOnce);
    bool BuildGroup(const OutputPart& part, const OpenGroup* around, Course* courses, uint32_t occurrence);
    bool BuildRepeated(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence);
    bool BuildByRule(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence, bool isOnce);
    bool BuildResult(const OutputPart& part, const OpenGroup* around, RuleWalk& walk, bool& isPlace);
    bool HasNoParts(TypeId type) const;
    bool BuildWithoutParts(TypeId type, const OpenGroup* around);
    bool BuildCall(TypeId type, const OpenGroup* around, Scope& called);
    bool Advance(const OutputPart& part, Course& course);
    bool HasMore(const OutputPart& part, Course& course, uint32_t occurrence);
    bool Tries(const OutputPart& part, Scope& scope, Course& course, uint32_t occurrence);

    bool TakesRows(const RowMap* map, TypeId type, const OpenGroup* around) const;
    /// What BuildCall does, the short way. Null when the general one has to be taken.
    std::optional<bool> BuildRow(const RowMap* map, TypeId type, const OpenGroup* around, const Scope& called);
    /// The same for the value of a rule that copies a row.
    bool BuildCopy(TypeId type, const OpenGroup* around, const Value& row);
    uint32_t BuildMore(const OutputPart& part, const OpenGroup& group, Course& course, uint32_t most);

    Run& run_;
    OutputState& state_;
    const OutputPlan& plan_;
    Card& card_;
    const bool passesRows_;
    bool takesMark_ = false;
    Scope* scope_ = nullptr;
    Scope copied_;                     // the row of BuildCopy
    const RowMap* unusual_ = nullptr;  // the map whose last row was left to the general way

    OutputText text_;
    FieldWriter fields_;
    ObjectWriter objects_;
    ValueWriter values_;
    RowWriter rows_;
};

}  // namespace weft::engine
