// Mending the records of a tree that a damaged file left in disorder.

#pragma once

#include <array>
#include <vector>

#include "design/treestore/analysis/analysis.h"

namespace weft::treestore {

/// Goes through all records and mends what it can. What it cannot stops the analysis.
void RepairTree(Analysis& analysis);

/// The tables of records: their free ones, who owns them, and the links between types.
void RepairTables(Analysis& analysis);
void RepairTypeLinks(Analysis& analysis);
void RepairUnusedTypes(Analysis& analysis);
void RepairComponents(Analysis& analysis);
void RepairUnusedComponents(Analysis& analysis);

/// How often each text is used, by its pool and by what refers to it. As long as this lives, no text goes: a wrong
/// count would take it from others that use it.
class TextUses {
  public:
    explicit TextUses(Tree& tree);
    ~TextUses();

    struct Count {
        uint16_t stored = 0, found = 0;
    };
    Count Of(Pool pool, uint16_t id) const;

  private:
    using Counts = std::array<std::vector<uint16_t>, 14>;

    Counts CountReferences();

    Tree& tree_;
    Counts stored_, found_;
};

}  // namespace weft::treestore
