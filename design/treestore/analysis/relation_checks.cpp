// Types that stand in two places of one group's data, and ranges of components that contradict each other.

#include <algorithm>
#include <array>

#include "design/treestore/analysis/checks.h"
#include "design/treestore/tree/names.h"

namespace weft::treestore {

namespace {

// The messages about pairs have no names here: CheckGroup hands over a base number and CheckPair
// adds the relation to it.
enum Message : uint32_t {
    kRelationTask = 1303,
    kStandsForNothing = 2149,
    kCommentsItself = 3103,
    kRangeIsEmpty = 3126,
    kMinimumBelowParents = 3127,
    kMaximumAboveParents = 3128,
};

// ---- Comments

/// The comments of a type can have comments of their own, but not without an end.
bool HasEndlessComments(const Tree& tree, uint16_t type) {
    // Follows the comment from type to type and remembers the way. With type 5 commented by 7 and
    // 7 by 5, the chain grows to 5, 7, and meeting 5 again gives true. A type outside the circle
    // whose comments lead into it gets true as well. A comment that is a text, or a type that is
    // gone, ends the way with false.
    std::vector<uint16_t> chain;
    while (tree.Type(type) && tree.types[type].marks.Has(TypeMark::CommentIsType)) {
        if (std::find(chain.begin(), chain.end(), type) != chain.end()) return true;
        chain.push_back(type);
        const GroupRecord* group = tree.GroupOf(type);
        if (!group) break;
        type = group->comment;
    }
    return false;
}

// ---- Ranges

void CheckRange(Analysis& analysis, uint16_t group, const ComponentRecord& component) {
    const Tree& tree = analysis.tree;
    // A component by text keeps a text id in its type field, which must not be taken for a type
    // number.
    const uint16_t type = component.IsText() ? uint16_t{0} : component.type;
    const std::string name =
        component.IsText() ? std::string(tree.Text(Pool::Texts, component.type)) : RelativeName(tree, group, type);
    const Subject subject(group, type);
    // A maximum of 0 means no upper limit: 3 to 0 is a valid range, 3 to 2 is empty.
    if (component.maximum != 0 && component.maximum < component.minimum) {
        analysis.Error(kRangeIsEmpty, subject, component.minimum, component.maximum, name);
    }
    if (!component.flags.Has(ComponentFlag::OfParent)) return;
    // Looks for the nearest type above that has components; those between are skipped.
    uint16_t around = tree.ParentOf(group);
    while (around != 0 && !tree.types[around].HasComponents()) around = tree.ParentOf(around);
    const std::vector<uint16_t> components = tree.ComponentsOf(around);
    // Positions count from 1, so 0 and anything past the end are turned away before the list is
    // read at the position less one.
    if (component.parentPosition == 0 || component.parentPosition > components.size()) {
        return analysis.Error(kStandsForNothing, subject, name);
    }
    const ComponentRecord& parent = tree.components[components[component.parentPosition - 1]];
    // The range has to lie within that of the parent's component. Against a parent of 1 to 5, a
    // component of 0 to 0 gets both errors: 0 is below 1, and no limit goes beyond 5.
    if (component.minimum < parent.minimum) {
        analysis.Error(kMinimumBelowParents, subject, parent.minimum, component.minimum, name);
    }
    if (parent.maximum != 0 && (component.maximum == 0 || component.maximum > parent.maximum)) {
        analysis.Error(kMaximumAboveParents, subject, parent.maximum, component.maximum, name);
    }
}

// ---- One type in two places

/// How two types relate, added to the number of the message that is about their places.
enum Relation : uint32_t { kUnrelated = 0, kSame = 1, kFirstInside = 2, kSecondInside = 3 };

Relation RelationOf(const Tree& tree, uint16_t first, uint16_t second) {
    if (first == second) return kSame;
    if (tree.IsInside(first, second)) return kFirstInside;
    return tree.IsInside(second, first) ? kSecondInside : kUnrelated;
}

/// The types that give a group its syntax; 0 for what is none or a text.
struct SyntaxTypes {
    uint16_t delimiter = 0, initiator = 0, terminator = 0, release = 0, comment = 0;
};

SyntaxTypes SyntaxTypesOf(const Tree& tree, uint16_t type) {
    // The value is a type number only under the type flag; without this test a text id would be
    // compared as if it were a type.
    const auto typeOf = [](const SyntaxObject& object) { return object.flags.IsType() ? object.value : uint16_t{0}; };
    SyntaxTypes types;
    if (const GroupRecord* group = tree.GroupOf(type)) {
        types.delimiter = typeOf(group->delimiter);
        if (tree.types[type].marks.Has(TypeMark::CommentIsType)) types.comment = group->comment;
    }
    if (const SyntaxRecord* syntax = tree.SyntaxOf(type)) {
        types.initiator = typeOf(syntax->initiator);
        types.terminator = typeOf(syntax->terminator);
        types.release = typeOf(syntax->release);
    }
    return types;
}

void CheckPair(Analysis& analysis, uint16_t group, uint16_t first, uint16_t second, uint32_t message) {
    const Tree& tree = analysis.tree;
    // 0 marks an empty place here although it is also the root's number, so it needs a test of its
    // own.
    if (!tree.Type(first) || !tree.Type(second) || first == 0 || second == 0) return;
    const Relation relation = RelationOf(tree, first, second);
    if (relation == kUnrelated) return;
    // With the base 3137, the same type in both places gives 3138, the first below the second
    // 3139, and the second below the first 3140. Bases therefore have to stand at least three
    // apart.
    analysis.Error(message + relation, {group, first}, RelativeName(tree, group, first));
}

void CheckGroup(Analysis& analysis, uint16_t group) {
    const Tree& tree = analysis.tree;
    const SyntaxTypes types = SyntaxTypesOf(tree, group);
    for (uint16_t number : tree.ComponentsOf(group)) {
        const ComponentRecord& component = tree.components[number];
        CheckRange(analysis, group, component);
        if (component.IsText()) continue;
        CheckPair(analysis, group, component.type, types.delimiter, 3137);
        CheckPair(analysis, group, component.type, types.terminator, 3143);
        CheckPair(analysis, group, component.type, types.comment, 3146);
        CheckPair(analysis, group, component.type, types.release, 3149);
    }
    struct Pair {
        uint16_t first, second;
        uint32_t message;
    };
    for (const Pair& pair : std::array<Pair, 9>{{{types.delimiter, types.initiator, 3152},
                                                 {types.delimiter, types.terminator, 3155},
                                                 {types.delimiter, types.release, 3158},
                                                 {types.delimiter, types.comment, 3161},
                                                 {types.initiator, types.release, 3167},
                                                 {types.initiator, types.comment, 3170},
                                                 {types.terminator, types.release, 3173},
                                                 {types.terminator, types.comment, 3176},
                                                 {types.release, types.comment, 3179}}}) {
        CheckPair(analysis, group, pair.first, pair.second, pair.message);
    }
}

}  // namespace

void CheckRelations(Analysis& analysis) {
    const Tree& tree = analysis.tree;
    const size_t size = tree.types.Size();
    // Two passes share one task: the first covers the progress up to size, the second gets size as
    // its offset.
    analysis.BeginTask(kRelationTask, 2 * size);
    // This pass goes by table index, not along the tree, so it takes in the root too. A free slot
    // does no harm, as HasEndlessComments stops at once where there is no type.
    for (size_t i = 0; i < size; ++i) {
        if (i % Analysis::kProgressStep == 0) analysis.ReachItem(i);
        const uint16_t type = static_cast<uint16_t>(i);
        if (HasEndlessComments(tree, type)) analysis.Error(kCommentsItself, type);
    }
    analysis.ForEachType(
        [&](uint16_t type) {
            if (HasOwnData(tree, type) && tree.GroupOf(type)) CheckGroup(analysis, type);
        },
        size);
}

}  // namespace weft::treestore
