// Partitioned types: all below them are partitions too, and items among them differ in their values.

#include <set>

#include "design/treestore/analysis/checks.h"

namespace weft::treestore {

namespace {

enum Message : uint32_t {
    kPartitionTask = 1304,
    kNoPartitions = 3132,
    kValueTwice = 3185,
    kNotPartitioned = 3187,
};

bool HasInitiator(const Tree& tree, uint16_t type) {
    const SyntaxRecord* syntax = tree.SyntaxOf(type);
    return syntax && syntax->initiator.value != 0;
}

/// `seen` holds the values of the partitions before this one.
void CheckPartition(Analysis& analysis, uint16_t type, std::set<uint16_t>& seen) {
    const Tree& tree = analysis.tree;
    const TypeRecord& record = tree.types[type];
    const bool hasSubtypes = record.firstChild != 0;
    if (record.IsPartitioned() && !hasSubtypes) analysis.Error(kNoPartitions, type);
    if (!record.IsPartitioned() && hasSubtypes) analysis.Error(kNotPartitioned, type);
    const std::vector<Restriction>* values = tree.RestrictionsOf(type);
    if (!record.IsItem() || hasSubtypes || HasInitiator(tree, type) || !values) return;
    for (size_t i = 0; i < values->size(); ++i) {
        if (!seen.insert((*values)[i].value).second) analysis.Error(kValueTwice, type, i + 1);
    }
}

}  // namespace

void CheckPartitions(Analysis& analysis) {
    const Tree& tree = analysis.tree;
    analysis.BeginTask(kPartitionTask, tree.types.used);
    uint16_t partitioned = 0;  // the outermost partitioned type around; types below it come right after it
    std::set<uint16_t> seen;
    analysis.ForEachType([&](uint16_t type) {
        if (partitioned != 0 && tree.IsInside(type, partitioned)) return CheckPartition(analysis, type, seen);
        partitioned = tree.types[type].IsPartitioned() ? type : uint16_t{0};
        if (partitioned == 0) return;
        seen.clear();
        if (tree.types[type].firstChild == 0) analysis.Error(kNoPartitions, type);
    });
}

}  // namespace weft::treestore
