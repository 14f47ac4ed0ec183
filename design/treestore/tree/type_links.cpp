/*
 * Places types among their siblings and ties them to their names when they are added, renamed or
 * moved, or when a parent changes its order. Siblings form a doubly linked list of type numbers in
 * the shared records, with 0 as its end; types of one name form a separate chain. An edit first
 * checks for a twin among the children, then takes a predecessor from the parent's order or from
 * the target, and links the type behind it. A type that already has a place must be unlinked
 * before its new predecessor is looked up.
 */
#include "design/treestore/tree/type_links.h"

#include <unicode/coll.h>

#include <algorithm>
#include <memory>

#include "design/treestore/tree/removal.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

// Anything but the two add orders counts as sorted, even a value that FindPredecessor knows no
// comparison for and answers with 0.
bool IsSorted(uint8_t order) {
    return order != kOrderAddFirst && order != kOrderAddLast;
}

/// A subtype of the parent bears the name.
bool HasChildNamed(const Tree& tree, uint16_t parent, uint16_t name) {
    const std::vector<uint16_t> types = tree.TypesNamed(name);
    // Type 0 has no siblings, so it never counts as a child, whatever its parent field holds.
    return std::any_of(types.begin(), types.end(),
                       [&](uint16_t type) { return type != 0 && tree.types[type].parent == parent; });
}

/// The last subtype that goes before the name; 0 when the name comes first.
uint16_t FindPredecessor(const Tree& tree, uint16_t parent, std::string_view name, uint16_t self) {
    const uint8_t order = tree.types[parent].order;
    if (order == kOrderAddLast) return tree.types[parent].lastChild;
    if (order != kOrderAscending && order != kOrderDescending) return 0;
    // Bounds the walk by the number of records, so that links running in a circle cannot hold it
    // forever.
    size_t steps = tree.types.Size();
    // Walks from the back: with A, C, E ascending and the name D, E is passed over and C is the
    // answer. A child with an equal name does not go before, so the new one lands in front of it.
    for (uint16_t child = tree.types[parent].lastChild; child != 0 && tree.Type(child) && steps > 0; --steps) {
        const int difference = CompareNames(tree.Name(child), name);
        const bool goesBefore = order == kOrderAscending ? difference < 0 : difference > 0;
        if (goesBefore && child != self) return child;
        child = tree.types[child].previous;
    }
    return 0;
}

void InsertBehind(Tree& tree, uint16_t parent, uint16_t predecessor, uint16_t type) {
    TypeRecord& record = tree.types[type];
    TypeRecord& around = tree.types[parent];
    // A predecessor that is no type turns into 0, which means the first place.
    if (!tree.Type(predecessor)) predecessor = 0;
    record.parent = parent;
    record.previous = predecessor;
    uint16_t& link = predecessor ? tree.types[predecessor].next : around.firstChild;
    // The old successor has to be read before the link is overwritten, or the rest of the list is
    // lost. Putting 7 behind 3 in 3, 5 gives 3, 7, 5, and 5 then points back to 7.
    record.next = link;
    link = type;
    (record.next && tree.Type(record.next) ? tree.types[record.next].previous : around.lastChild) = type;
    ++around.childCount;
}

// Needs at least one child. Parent fields and the child count stay as they are, so the list must
// hold the same children as before.
void SetChildren(Tree& tree, uint16_t parent, const std::vector<uint16_t>& children) {
    tree.types[parent].firstChild = children.front();
    tree.types[parent].lastChild = children.back();
    for (size_t i = 0; i < children.size(); ++i) {
        tree.types[children[i]].previous = i > 0 ? children[i - 1] : 0;
        tree.types[children[i]].next = i + 1 < children.size() ? children[i + 1] : 0;
    }
}

/// The order of names for people, the same on every machine. Cases tell names apart only when nothing else does.
class Collation {
  public:
    Collation() : anyCase_(Make(icu::Collator::SECONDARY)), exact_(Make(icu::Collator::TERTIARY)) {}

    int AnyCase(std::string_view a, std::string_view b) const { return Compare(anyCase_, a, b); }
    int Exact(std::string_view a, std::string_view b) const { return Compare(exact_, a, b); }

  private:
    using Collator = std::unique_ptr<icu::Collator>;

    static Collator Make(icu::Collator::ECollationStrength strength) {
        UErrorCode status = U_ZERO_ERROR;
        Collator collator(icu::Collator::createInstance(icu::Locale::getRoot(), status));
        if (U_FAILURE(status)) return nullptr;
        collator->setStrength(strength);
        return collator;
    }
    static int Compare(const Collator& collator, std::string_view a, std::string_view b) {
        UErrorCode status = U_ZERO_ERROR;
        // Without a collator from ICU, names still get an order, by plain folded bytes.
        if (!collator) return CompareNames(a, b);
        return collator->compareUTF8({a.data(), static_cast<int32_t>(a.size())},
                                     {b.data(), static_cast<int32_t>(b.size())}, status);
    }

    Collator anyCase_, exact_;
};

void SortChildren(Tree& tree, uint16_t parent, bool ascending) {
    static const Collation collation;
    std::vector<uint16_t> children = tree.ChildrenOf(parent);
    std::stable_sort(children.begin(), children.end(), [&](uint16_t a, uint16_t b) {
        const std::string_view first = tree.Name(ascending ? a : b), second = tree.Name(ascending ? b : a);
        // Only the ascending sort asks CompareNames first; the collation then settles names that
        // differ in nothing but ASCII case. For descending, the two names are swapped above
        // instead.
        if (ascending) {
            if (const int difference = CompareNames(first, second)) return difference < 0;
        }
        if (const int difference = collation.AnyCase(first, second)) return difference < 0;
        // The swapped arguments make both directions put capitals first among names that differ
        // only in case: "AB" stands before "ab" either way.
        return ascending ? collation.Exact(second, first) < 0 : collation.Exact(first, second) < 0;
    });
    SetChildren(tree, parent, children);
}

}  // namespace

int CompareNames(std::string_view a, std::string_view b) {
    // Unsigned bytes put the parts of UTF-8 sequences behind all ASCII characters.
    auto fold = [](char c) { return static_cast<uint8_t>(LowerAscii(c)); };
    const auto [x, y] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(),
                                      [&](char first, char second) { return fold(first) == fold(second); });
    if (x != a.end() && y != b.end()) return fold(*x) - fold(*y);
    // One name is the start of the other or equals it; the shorter goes first, so "Item" against
    // "items" gives -1.
    return (x != a.end()) - (y != b.end());
}

void SetName(Tree& tree, uint16_t type, uint16_t name) {
    RecordPool& names = tree.Texts(Pool::TypeNames);
    tree.types[type].name = name;
    // The chain holds type numbers plus one, so type 0 is stored as 1. If type 4 heads the chain
    // as 5, adding type 6 stores 5 in its record and makes 7 the head. An old name must be removed
    // first, as its link is overwritten here.
    tree.types[type].nextSameName = names.Chain(name);
    names.SetChain(name, type + 1);
}

bool LinkNewType(Tree& tree, uint16_t type, std::string_view name, const Destination& place) {
    // Type 0 can be a parent but has no siblings to stand next to.
    if (!place.byOrder && place.target == 0) return false;
    const uint16_t id = tree.AddText(Pool::TypeNames, name);
    if (id == 0) return false;
    const uint16_t parent = place.byOrder ? place.target : tree.ParentOf(place.target);
    if (place.byOrder && HasChildNamed(tree, parent, id)) {
        // Gives back the use that AddText took, since no type will hold it.
        tree.Texts(Pool::TypeNames).Release(id);
        tree.lastError = kTreeErrorDuplicate;
        return false;
    }
    uint16_t predecessor = FindPredecessor(tree, parent, name, type);
    // Below a parent that adds first or last, that rule wins over the wished place next to the
    // target.
    if (!place.byOrder && IsSorted(tree.types[parent].order)) {
        predecessor = place.before ? tree.types[place.target].previous : place.target;
    }
    InsertBehind(tree, parent, predecessor, type);
    SetName(tree, type, id);
    return true;
}

bool RenameType(Tree& tree, uint16_t type, std::string_view name) {
    const uint16_t id = tree.AddText(Pool::TypeNames, name);
    if (id == 0) return false;
    const uint16_t parent = tree.ParentOf(type);
    // The type itself is still among the children, so a name whose id it already bears is refused
    // as a duplicate too.
    if (type != 0 && HasChildNamed(tree, parent, id)) {
        tree.Texts(Pool::TypeNames).Release(id);
        tree.lastError = kTreeErrorDuplicate;
        return false;
    }
    if (type != 0 && IsSorted(tree.types[parent].order)) {
        UnlinkFromSiblings(tree, type);
        // The new name is passed along because the record still holds the old one.
        InsertBehind(tree, parent, FindPredecessor(tree, parent, name, type), type);
    }
    // Has to come before SetName, which overwrites the name and the chain link that lead to the
    // old entry.
    RemoveName(tree, type);
    SetName(tree, type, id);
    return true;
}

bool MoveType(Tree& tree, uint16_t type, const Destination& place) {
    // A type put below itself would cut its branch off from the root and close a circle.
    if (tree.IsInside(place.target, type) || (!place.byOrder && place.target == 0)) {
        tree.lastError = kTreeErrorArgument;
        return false;
    }
    const uint16_t parent = place.byOrder ? place.target : tree.ParentOf(place.target);
    // The moved type still counts here, so a move by order into its present parent is refused as
    // well.
    if (place.byOrder && HasChildNamed(tree, parent, tree.types[type].name)) {
        tree.lastError = kTreeErrorDuplicate;
        return false;
    }
    // Comes before the target's previous link is read. Moving B before C in A, B, C then finds A
    // as predecessor; otherwise B would be linked behind itself.
    UnlinkFromSiblings(tree, type);
    const uint16_t predecessor = place.byOrder  ? FindPredecessor(tree, parent, tree.Name(type), type)
                                 : place.before ? tree.types[place.target].previous
                                                : place.target;
    InsertBehind(tree, parent, predecessor, type);
    return true;
}

void ReorderChildren(Tree& tree, uint16_t parent, uint8_t newOrder) {
    std::vector<uint16_t> children = tree.ChildrenOf(parent);
    if (children.size() < 2 || (newOrder != kOrderAscending && newOrder != kOrderDescending)) return;
    // The parent must still have its old order here. A sorted list is only turned round, without
    // comparing names, so call this just for a real change: ascending asked of an ascending list
    // would reverse it.
    if (!IsSorted(tree.types[parent].order)) return SortChildren(tree, parent, newOrder == kOrderAscending);
    std::reverse(children.begin(), children.end());
    SetChildren(tree, parent, children);
}

}  // namespace weft::treestore
