// How the partitions of a type are told apart in the data.

#include <set>

#include "design/treestore/tree/tree.h"

using namespace weft::treestore;

namespace {

enum PartitionInfo : uint8_t { kNotTold = 0, kByRestrictions = 1, kByInitiators = 2 };

/// Equal values have equal ids: a literal that of its text, a variable that of its type.
bool DifferInInitiators(const Tree& tree, uint16_t type, const std::vector<uint16_t>& partitions) {
    if (!tree.SyntaxOf(type)) return false;
    std::set<std::pair<bool, uint16_t>> seen;
    for (size_t i = 0; i < partitions.size(); ++i) {
        const SyntaxRecord* syntax = tree.SyntaxOf(partitions[i]);
        // One partition may lack an initiator if it is the last and not the only one: with A, B
        // and none they differ, with A, none and C they do not.
        if (!syntax || syntax->initiator.value == 0) return i > 0 && i + 1 == partitions.size();
        // The flag is part of the key, as a text and a type may have the same number as their id.
        if (!seen.insert({syntax->initiator.flags.IsType(), syntax->initiator.value}).second) return false;
    }
    return true;
}

bool DifferInRestrictions(const Tree& tree, const std::vector<uint16_t>& partitions) {
    std::set<uint16_t> seen;
    for (size_t i = 0; i < partitions.size(); ++i) {
        const std::vector<Restriction>* restrictions = tree.RestrictionsOf(partitions[i]);
        // Here too only the last may go without, but a single partition without restrictions
        // passes, unlike above.
        if (!restrictions || restrictions->empty()) return i + 1 == partitions.size();
        for (const Restriction& restriction : *restrictions) {
            // The set spans all partitions, so one value that two of them share is enough to fail.
            if (!seen.insert(restriction.value).second) return false;
        }
    }
    return true;
}

}  // namespace

extern "C" uint8_t GetPartitionInfo(TypeTreeHandle handle, uint16_t type) {
    return WithType(handle, Access::Write, type, [](Tree& tree, uint16_t index) -> uint8_t {
        const TypeRecord& record = tree.types[index];
        const std::vector<uint16_t> partitions = tree.ChildrenOf(index);
        if (!record.IsPartitioned() || partitions.empty()) return kNotTold;
        // Initiators are tried first and win when both would do; restrictions count for items
        // only.
        if (DifferInInitiators(tree, index, partitions)) return kByInitiators;
        return record.IsItem() && DifferInRestrictions(tree, partitions) ? kByRestrictions : kNotTold;
    });
}
