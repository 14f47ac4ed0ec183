// Values of rules as objects: an item's value is converted; a group that a rule reads is built anew from its parts,
// with the syntax of its new place. Private to this folder.

#pragma once

#include <cstdint>
#include <vector>

#include "engine/output/object_writer.h"
#include "engine/rules/value.h"

namespace weft::engine {

class ValueWriter {
  public:
    ValueWriter(Run& run, ObjectWriter& objects, OutputText& text, Losses& losses, bool isTable)
        : run_(run), plan_(*run.map.output), objects_(objects), text_(text), losses_(losses), isTable_(isTable) {}

    void Begin() { originals_.clear(); }
    /// Whether a record without anything in it goes on as one: an empty line of a file is no row for a table.
    bool TakesEmpty(const Card& from) const {
        return !isTable_ || run_.sources[from.index].adapter == CARD_ADAPTER_DATABASE;
    }
    /// False when the value gives nothing.
    bool Place(TypeId type, const OpenGroup* around, const Value& value);
    /// The value is nothing. If something has to stand there all the same, it is a copy of the value's object.
    void Leave(TypeId type, const Value& value);
    /// For an object of a series that is there without a value. False when nothing would show that. `isCopied`: it is
    /// the rule's value, rather than what a map was called with.
    bool PlaceEmpty(TypeId type, const OpenGroup* around, Card& from, ObjectRef original, bool isCopied);
    /// Whether nothing but the place of such an object is there, and the group has places, too.
    static bool HasPlace(const OpenGroup* around, Card& from, ObjectRef original);

  private:
    struct Original {
        ObjectRef object;
        TypeId type{};
        TypeId partition{};  // which one of a partitioned type it is; else none
    };

    bool CopyGroup(const OutputType& type, const OpenGroup* around, Card& from, ObjectRef original);
    bool CopyObject(TypeId type, const OpenGroup* around, Card& from, const Original& original);
    void CopyParts(OpenGroup& group, Card& from, size_t next, bool isWhole);
    void FindParts(Card& from, ObjectRef whole);
    void OrderParts(const InputGroup& group, size_t first);
    TypeId PartitionOf(TypeId type, Card& from, ObjectRef object) const;

    Run& run_;
    const OutputPlan& plan_;
    ObjectWriter& objects_;
    OutputText& text_;
    Losses& losses_;
    const bool isTable_;
    std::vector<Original> originals_;  // parts of the groups that are being copied
};

}  // namespace weft::engine
