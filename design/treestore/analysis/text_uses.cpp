/*
 * Keeps texts from disappearing while a tree is being changed, and puts their use counts right
 * afterwards. The constructor joins duplicate texts, counts the references, remembers the stored
 * counts and then marks all texts as countless. The destructor counts again and writes the new
 * numbers. The object must therefore live as long as the changes last, and Of compares the counts
 * as they were at its start.
 */
#include <algorithm>

#include "design/treestore/analysis/repair.h"
#include "design/treestore/tree/references.h"

namespace weft::treestore {

namespace {

constexpr uint16_t kCountless = UINT16_MAX;  ///< such a text stays whatever refers to it

void Raise(std::vector<uint16_t>& counts, uint16_t id) {
    if (id >= counts.size()) counts.resize(id + size_t{1});
    // A count that reaches kCountless stays there and does not wrap around to 0.
    if (counts[id] != kCountless) ++counts[id];
}

uint16_t At(const std::vector<uint16_t>& counts, uint16_t id) {
    return id < counts.size() ? counts[id] : uint16_t{0};
}

}  // namespace

TextUses::TextUses(Tree& tree) : tree_(tree) {
    // A damaged file may have a text twice: one of the two serves all.
    VisitTexts(static_cast<Tables&>(tree), [&](Pool pool, uint16_t& id) {
        const RecordPool& texts = tree.Texts(pool);
        // Find answers 0 when it knows no such text, and then the reference keeps its id.
        if (const uint16_t known = texts.Has(id) ? texts.Find(texts.Text(id)) : uint16_t{0}) id = known;
    });
    // Counted after the duplicates are joined, so that the references fall to the text that is
    // kept.
    found_ = CountReferences();
    for (Pool pool : kPools) {
        RecordPool& texts = tree.Texts(pool);
        std::vector<uint16_t>& stored = stored_[static_cast<size_t>(pool)];
        for (uint16_t id : texts.Ids()) {
            stored.resize(std::max(stored.size(), id + size_t{1}));
            // The stored count must be saved before it is overwritten, because Of and the
            // destructor need it.
            stored[id] = texts.Uses(id);
            texts.SetUses(id, kCountless);
        }
    }
}

TextUses::~TextUses() {
    Counts used;
    try {
        used = CountReferences();
    } catch (const std::bad_alloc&) {
        // The texts are still countless from the constructor, so leaving here loses none, and no
        // exception leaves the destructor.
        return;  // all texts stay
    }
    for (Pool pool : kPools) {
        for (uint16_t id : tree_.Texts(pool).Ids()) {
            // A text that was countless before remains so. Others get the number of references
            // found now, which is 0 for a text that nothing refers to any more.
            const bool isCountless = At(stored_[static_cast<size_t>(pool)], id) == kCountless;
            tree_.Texts(pool).SetUses(id, isCountless ? kCountless : At(used[static_cast<size_t>(pool)], id));
        }
    }
}

TextUses::Count TextUses::Of(Pool pool, uint16_t id) const {
    const size_t index = static_cast<size_t>(pool);
    const uint16_t stored = At(stored_[index], id);
    // A countless text answers the same on both sides, so it does not look like a wrong count.
    return {stored, stored == kCountless ? kCountless : At(found_[index], id)};
}

TextUses::Counts TextUses::CountReferences() {
    Counts counts;
    VisitTexts(static_cast<Tables&>(tree_),
               [&](Pool pool, const uint16_t& id) { Raise(counts[static_cast<size_t>(pool)], id); });
    return counts;
}

}  // namespace weft::treestore
